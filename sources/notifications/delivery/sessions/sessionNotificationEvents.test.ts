/*
 * Drives session events through delivery and dismissal against an in-memory phone, and compares
 * three places: the shade, the in-app toasts and the history with its unread count. An event
 * starts as a request, may take the form of the session's single ongoing alert when the app is in
 * the background, and leaves again when it is answered. Streamed progress competes for that same
 * alert, so several tests fix which of the two wins. App state, account and clock are shared by
 * all modules involved, which is why each test starts with a fresh account.
 */
import { currentReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { memoryNotifications as phone } from "@zanvo/zoda/platform/notifications/index.memory";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { updateLiveSessionNotification } from "../../live/liveSessionNotifications";
import { getRecordedZanvoLiveActivity } from "../../live/liveSources";
import { setZanvoLiveSummaryActive, setZanvoLiveSummaryTaskIds } from "../../live/liveSummaryState";
import { setAppActive } from "../../testing/appState";
import { openFreshAccount } from "../../testing/freshNotifications";
import {
  getNotificationCenterSnapshot as center,
  removeNotificationFromHistory,
  setNotificationCenterScope,
} from "../inAppNotifications";
import { saveNotificationPolicy } from "../notificationPolicy";
import {
  accountNotificationToRequest,
  type NotificationEvent,
  sessionNotificationToRequest,
} from "./eventRequests";
import {
  deliverSessionNotificationEvent as deliver,
  deliverAccountNotificationEvent,
  dismissSessionNotificationEvent as dismiss,
  shouldDemoteToLiveActivity,
} from "./sessionNotificationEvents";

// Vitest hoists this call above the imports, so the modules under test already load the
// replacement app state.
vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);

/**
 * The one shade entry of session "abc": approvals and streamed progress both appear under this id
 * and replace each other.
 */
const LIVE_ID = "zanvo-live-YWJj";
/**
 * Event id and request id both carry the number, so a test can answer one request while others of
 * the same session still wait.
 */
const approval = (n: number) => ({
  id: `evt-${n}`,
  category: "session.awaitingApproval",
  title: "Approval needed",
  body: `Command ${n}`,
  requestId: `r${n}`,
});
const completed = { id: "done", category: "session.completed", title: "Done" };
const shownBody = () => phone.shown.get(LIVE_ID)?.body;

/**
 * Lets time pass first, then sends the update. The final advance by 0 ms lets pending promises and
 * due timers run, so the shade can be checked right afterwards. A null text ends the stream.
 */
async function stream(text: string | null, afterMs = 0): Promise<void> {
  await vi.advanceTimersByTimeAsync(afterMs);
  updateLiveSessionNotification("abc", text === null ? null : { text, thinking: true });
  await vi.advanceTimersByTimeAsync(0);
}

// The account is opened on the real clock; from then on time moves only when a test advances it.
beforeEach(async () => {
  await openFreshAccount();
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

// A blank category is treated as "agent.contact". "high" is no known urgency, so the category
// decides, and of the systems only one "ios" is left.
test.each([
  [" ", "zanvo-agent", "info", "normal", "latest"],
  ["plan.ready", "zanvo-approval", "success", "normal", "approval"],
  ["workflow.gateWaiting", "zanvo-workflow", "warning", "timeSensitive", "approval"],
  ["schedule.failed", "zanvo-system", "error", "timeSensitive", "latest"],
])("category %j is mapped", (category, id, kind, urgency, focus) => {
  expect(
    sessionNotificationToRequest("abc", {
      category,
      urgency: "high",
      targetOs: ["ios", "watch", "ios"],
    }),
  ).toMatchObject({
    title: "Zanvo Zoda",
    kind,
    urgency,
    native: { channel: { id } },
    target: { os: ["ios"] },
    deepLink: `zanvocode:///sessions/abc/notifications/${focus}`,
  });
});

// Searches the whole serialised request, because the link is also copied into data.
test("an event cannot bring a link that is not allowed", () => {
  const event = { deepLink: "https://evil.example" };
  const requests = [
    accountNotificationToRequest(event),
    sessionNotificationToRequest("abc", event),
  ];
  expect(JSON.stringify(requests)).not.toContain("evil");
});

// On screen, a contact is recorded as already read and ordinary news not at all. Mode "always"
// brings back entry and toast, except for an agent's wait, which is dropped even then.
test.each<[string, NotificationEvent, { entries: number; unread: number; toasts: number }]>([
  ["ordinary news", completed, { entries: 0, unread: 0, toasts: 0 }],
  ["a contact", { category: "agent.contact" }, { entries: 1, unread: 0, toasts: 0 }],
  ["history", { ...completed, historyOnly: true }, { entries: 1, unread: 1, toasts: 0 }],
  ["mode always", { ...completed, nativeMode: "always" }, { entries: 1, unread: 1, toasts: 1 }],
  [
    "an agent's wait",
    { id: "background-command:1", body: "sleep 30\nExit code: 0", nativeMode: "always" },
    { entries: 0, unread: 0, toasts: 0 },
  ],
])("%s of the session on screen", async (_name, event, outcome) => {
  await deliver("abc", event, { activeSessionId: "abc" });
  const { history, unreadCount, notifications } = center();
  expect({ entries: history.length, unread: unreadCount, toasts: notifications.length }).toEqual(
    outcome,
  );
});

// An approval is held back only if its session is open and the app is in front; either condition
// alone is not enough.
test.each([
  ["another session is open", "other", true],
  ["its session is open in the background", "abc", false],
])("an approval is announced while %s", async (_name, activeSessionId, foreground) => {
  setAppActive(foreground);
  await deliver("abc", approval(1), { activeSessionId });
  const shown = { id: "evt-1", title: "Approval needed" };
  expect(center()).toMatchObject({ unreadCount: 1, history: [shown], notifications: [shown] });
});

// The secret stands on the second line, yet the whole text is replaced, for alerts and streamed
// text alike.
test.each([
  ["an alert", (body: string) => deliver("abc", { ...approval(1), body })],
  ["progress", (text: string) => stream(text)],
])("%s hides a password on a later line, and stays off the lock screen", async (_name, show) => {
  setAppActive(false);
  await show("The file holds:\nDB_PASSWORD=correct-horse");
  expect(shownBody()).toBe("[Sensitive value hidden]");
  expect(phone.channels.get(phone.shown.get(LIVE_ID)?.channelId ?? "")).toMatchObject({
    lockScreenVisibility: "secret",
  });
});

// Each of the three settings is sufficient by itself; the others keep their defaults.
test.each([{ liveActivity: false }, { enabled: false }, { native: "never" }])(
  "the policy %j keeps streamed text out of the shade",
  async (policy) => {
    saveNotificationPolicy(policy);
    setAppActive(false);
    await stream("Thinking");
    expect(phone.presented).toEqual([]);
  },
);

// All three events count as unread, but only the approval and the failure show toasts. The
// completed turn becomes a line of the live activity, which names the session after the event's
// title.
test("while the summary shows other work, good news goes into it and the rest still alerts", async () => {
  const host = await openFreshAccount();
  const rows = [{ id: "abc", metadata: { title: "Fix login" } }];
  host.store.getSnapshot().applyScopedSessions(rows, currentReadOwnerScope(host));
  setZanvoLiveSummaryActive(true);
  setZanvoLiveSummaryTaskIds(["abc", "other"]);
  await deliver("abc", completed);
  await deliver("abc", approval(1));
  expect(shouldDemoteToLiveActivity("session.failed", "abc")).toBe(true);
  await deliver("abc", { id: "failed", category: "session.failed", title: "Task failed" });
  expect(center()).toMatchObject({
    unreadCount: 3,
    notifications: [{ id: "evt-1" }, { id: "failed" }],
  });
  expect(getRecordedZanvoLiveActivity()).toMatchObject([
    { id: "notice-done", kind: "taskFinished", text: "Done · Fix login" },
  ]);
  // Opening another account empties the recorded activity, so no line from the previous account is
  // carried over.
  await openFreshAccount();
  expect(getRecordedZanvoLiveActivity()).toEqual([]);
});

test("the shade names the session, but not twice", async () => {
  const host = await openFreshAccount();
  const rows = [{ id: "abc", metadata: { title: "Fix login" } }];
  host.store.getSnapshot().applyScopedSessions(rows, currentReadOwnerScope(host));
  setAppActive(false);
  await deliver("abc", approval(1));
  // This body holds only the command, so the notice puts the session's title there and the
  // subtitle stays undefined.
  await deliver("abc", { ...completed, id: "background-command:1", body: "npm test" });
  const named = phone.presented.map(({ subtitle, body }) => [subtitle, body]);
  expect(named).toEqual([
    ["Fix login", "Command 1"],
    [undefined, "Fix login"],
  ]);
  // The mapping alone adds no subtitle; it is delivery that does.
  expect(sessionNotificationToRequest("abc", completed).native).not.toHaveProperty("subtitle");
});

// History entries and toasts keep the event ids, while the shade uses the session's id. Removing
// "evt-1" therefore must not mark the shared id as dealt with, or the two later approvals would
// stay silent.
test("removing one approval from the history does not silence the next", async () => {
  setAppActive(false);
  expect(sessionNotificationToRequest("abc", approval(1)).id).toBe(LIVE_ID);
  await deliver("abc", approval(1));
  removeNotificationFromHistory(center().history[0]?.id ?? "");
  await deliver("abc", approval(2));
  await deliver("abc", approval(3));
  expect(center()).toMatchObject({
    unreadCount: 2,
    notifications: [{ id: "evt-2" }, { id: "evt-3" }],
  });
  expect([...phone.shown.values()]).toMatchObject([
    { identifier: LIVE_ID, sticky: true, channelId: "zanvo-live-attention" },
  ]);
});

test("an alert shown in the background goes when its request is answered in front", async () => {
  setAppActive(false);
  await deliver("abc", approval(1));
  await deliver("abc", approval(2));
  setAppActive(true);
  // The end of a stream must not clear an alert that still stands for a request.
  await stream(null);
  await dismiss("abc", approval(1));
  // The newer request took over the alert, so answering the older one leaves "Command 2" in place.
  expect(shownBody()).toBe("Command 2");
  await dismiss("abc", approval(2));
  expect(phone.shown.size).toBe(0);
  expect(center()).toMatchObject({ unreadCount: 0, notifications: [] });
});

// With 2 and 3 answered, the alert returns to "Command 1", without sound because it was announced
// before. The contact carries no request to answer, so it does not come back once the last
// approval is gone.
test("answering the newest request brings back the alert of one that still waits", async () => {
  setAppActive(false);
  await deliver("abc", { id: "hello", category: "agent.contact", title: "Hello" });
  for (const n of [1, 2, 3]) await deliver("abc", approval(n));
  await dismiss("abc", approval(2));
  await dismiss("abc", approval(3));
  expect(phone.shown.get(LIVE_ID)).toMatchObject({ body: "Command 1", sticky: true, sound: false });
  await dismiss("abc", approval(1));
  expect(phone.shown.size).toBe(0);
});

// The end of a workflow clears the alert only if the session's record no longer waits for the
// user. The end of the session's own turn clears it regardless of the record.
test.each<[string, "awaiting" | null, string | undefined]>([
  ["workflow.completed", "awaiting", "Command 1"],
  ["workflow.completed", null, undefined],
  // The session's record can be read later than the news that its turn has ended.
  ["session.completed", "awaiting", undefined],
])(
  "after a %s, a session with the attention %j shows the alert %j",
  async (category, attention, body) => {
    const host = await openFreshAccount();
    host.store.getSnapshot().applySessions([{ id: "abc", attention }]);
    setAppActive(false);
    await deliver("abc", approval(1));
    await deliver("abc", { ...completed, category });
    expect(shownBody()).toBe(body);
    // Answering the request afterwards leaves nothing in the shade, whether or not the alert had
    // already gone.
    await dismiss("abc", approval(1));
    expect(shownBody()).toBeUndefined();
  },
);

// A request holds the alert until it is answered or the turn ends; an alert without one gives way
// as soon as the app comes to the front.
test.each([
  ["a request", "a terminal event", approval(1), () => deliver("abc", completed)],
  [
    "an alert without a request",
    "the app coming to the front",
    { ...approval(1), category: "agent.contact", requestId: undefined },
    async () => setAppActive(true),
  ],
])("streaming leaves %s alone until %s", async (_name, _end, event, release) => {
  setAppActive(false);
  updateLiveSessionNotification("abc", { text: "Thinking", thinking: true });
  updateLiveSessionNotification("abc", null);
  await deliver("abc", event);
  // Five seconds are past the rate limit, so it is the alert and not the limit that keeps this
  // text out.
  await stream("More thinking", 5000);
  await stream(null);
  expect(shownBody()).toBe("Command 1");
  await release();
  // Only now may the end of the stream clear the entry, since nothing holds it any longer.
  await stream(null);
  expect(shownBody()).toBeUndefined();
});

// A refused attempt does not start the interval, so "one" appears at once. "two" comes 500 ms
// later and is held back, "three" 1300 ms after "one" and is shown. Its repetition after five more
// seconds presents nothing, because the text is unchanged.
test("progress is rate limited, retried after a failure, and gives way to the summary", async () => {
  setAppActive(false);
  phone.permission = "denied";
  await stream("refused");
  phone.permission = "granted";
  await stream("one");
  await stream("two", 500);
  await stream("three", 800);
  await stream("three", 5000);
  expect(phone.presented.map(({ body }) => body)).toEqual(["one", "three"]);
  // Once the summary is active, the next update removes the session's own entry instead of
  // renewing it.
  setZanvoLiveSummaryActive(true);
  await stream("four");
  expect(phone.shown.size).toBe(0);
});

test.each([
  ["a session's", () => deliver("abc", approval(1))],
  ["an account's", () => deliverAccountNotificationEvent(completed)],
])("%s event that outlasts its account shows no toast in the next one", async (_name, start) => {
  setAppActive(false);
  // The delivery is deliberately not awaited before the account changes, so it finishes in a scope
  // that is no longer its own.
  const delivery = start();
  setNotificationCenterScope({ accountId: "next" });
  await delivery;
  expect(center()).toMatchObject({ history: [], notifications: [] });
});

// The first category becomes the session's alert and the second keeps its ordinary form, so both
// ways into the shade are covered.
test.each(["session.awaitingApproval", "execution.needs-input"])(
  "a %s that is answered while it is being presented leaves nothing behind",
  async (category) => {
    setAppActive(false);
    const event = { ...approval(1), category };
    // Both calls start before either has finished, so the dismissal arrives while the presentation
    // is still under way.
    await Promise.all([deliver("abc", event), dismiss("abc", event)]);
    expect(phone.shown.size).toBe(0);
    expect(center()).toMatchObject({ unreadCount: 0, notifications: [] });
  },
);
