/*
 * Drives the session and the center against a mocked server, from the first listing through
 * answering, queueing, replaying and detaching. `attach` routes the session's requests to three
 * mocks, one each for listings, answers and marks, while `register` adds a consumer whose
 * transport is called directly instead of through that fetch. The center, the session and the
 * consumers are module-level state, so both helpers schedule their own cleanup and a test that
 * skips it would affect the next one. Time is faked: a test must let the clock or the pending
 * promises advance before it looks at the center.
 */
import {
  emitControlInvalidation,
  setControlRealtimeConnected,
} from "@zanvo/zoda/realtime/controlInvalidation";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import {
  clearNotificationHistory,
  getNotificationCenterSnapshot,
  recordNotification,
} from "../delivery/inAppNotifications";
import {
  combinedNotificationUnreadCount,
  composeNotificationDrawerItems,
  configureActionableNotificationCenter,
  hydrateActionableNotifications,
  invokeActionableNotificationAction as invoke,
  markActionableNotificationRead,
  markAllActionableNotificationsRead,
  refreshActionableNotifications as refresh,
  removeActionableNotification,
  replayActionableNotificationActions,
  resetActionableNotificationCenter,
  getActionableNotificationCenterSnapshot as snapshot,
} from "./actionableCenter";
import {
  attachActionableNotificationSession,
  getScopedActionableNotificationTransport,
  registerActionableNotificationConsumer,
} from "./actionableSession";
import { approval, approvalEnvelope } from "./testing/sampleNotifications";
import type { ActionableNotificationTransport } from "./transport/transportTypes";

const scope = { accountId: "acct", serverUrl: "https://server.test/" };
/**
 * Advancing by zero still runs timers that are due and lets pending promise callbacks finish.
 * Without it an assertion would run before a listing has reached the center.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const states = () => snapshot().allItems.map(({ id, state }) => `${id} ${state}`);
/**
 * `fetch` reports a network failure by rejecting with a TypeError. A Response, whatever its
 * status, means that the server was reached, and that is not queued.
 */
const offline = () => Promise.reject(new TypeError("Load failed"));
/**
 * The body must be null, because Response throws when a 204 is given one.
 */
const status = (code: number) => async () => new Response(null, { status: code });
/**
 * Overrides `json` on an empty response with status 200, so a refusal built with it arrives as a
 * successful HTTP response. The status alone does not tell whether the answer was accepted.
 */
const json = (body: unknown) => async () =>
  Object.assign(new Response(), { json: async () => body });

beforeEach(() => void vi.useFakeTimers());
// The connection flag and the in-app history outlive a session. `reconnect` leaves the flag at
// true, which would otherwise carry over into the next test.
afterEach(() => {
  setControlRealtimeConnected(false);
  clearNotificationHistory();
  vi.useRealTimers();
});

/**
 * Resolves once the first listing has been handled. The mocks are returned so that a test can
 * change the server's behaviour afterwards, which affects later requests only.
 */
async function attach(...envelopes: object[]) {
  const server = {
    list: vi.fn<() => Promise<Response>>(json(envelopes)),
    answer: vi.fn<(command: unknown) => Promise<Response>>(json({ ok: true })),
    mark: vi.fn<(url: string) => Promise<Response>>(status(204)),
  };
  const detach = attachActionableNotificationSession({
    ...scope,
    // Any GET counts as a listing. Of the rest, a URL that ends in "/actions" is an answer and is
    // recorded as its parsed body; reading and removing both end up in `mark`, recorded by URL.
    authorizedFetch(url, { method, body } = {}) {
      if (method === "GET") return server.list();
      return url.endsWith("/actions") ? server.answer(JSON.parse(String(body))) : server.mark(url);
    },
  });
  // Harmless after the test has detached or attached again, because a detach function ends only
  // the session it was made for.
  onTestFinished(detach);
  await settle();
  return { ...server, detach };
}

/**
 * The URL is deliberately spelled unlike the one in `scope`: upper-case host, explicit default
 * port, no trailing slash. It must still count as the same server, or the registration would be
 * ignored. Without an `id` in `fields`, each call uses the same default id and so replaces the
 * previous consumer.
 */
function register(transport: ActionableNotificationTransport, fields = {}) {
  const unregister = registerActionableNotificationConsumer({
    ...scope,
    serverUrl: "https://SERVER.test:443",
    transport,
    ...fields,
  });
  onTestFinished(unregister);
  return unregister;
}

/**
 * Disconnects first, so that connecting is a change even if the flag was already true.
 */
async function reconnect(): Promise<void> {
  setControlRealtimeConnected(false);
  setControlRealtimeConnected(true);
  await settle();
}

// The second "reject" has the same key, ntact:a:reject, and gets the recorded result. "approve"
// has a key of its own, finds the item resolved and gets "replay". Neither reaches the server,
// hence the single call.
test("an answer is sent once, with nothing but its token, version and key", async () => {
  const server = await attach(approvalEnvelope("a", { taskVersion: 3 }));
  expect(await invoke("a", "reject")).toMatchObject({
    ok: true,
    notification: { state: "resolved", resolvedChoiceId: "reject" },
  });
  expect(await invoke("a", "reject")).toMatchObject({
    ok: true,
    reused: true,
    reason: "already-resolved",
  });
  expect((await invoke("a", "approve")).reason).toBe("replay");
  expect(server.answer.mock.calls).toEqual([
    [{ commandToken: "ntcmd_areject3", expectedVersion: 3, idempotencyKey: "ntact:a:reject" }],
  ]);
});

// Each row gives the response, the expected reason and the item's state afterwards. In the third,
// "yes" does not count as true and "<b>" is not passed on as a reason. In the last, the item
// becomes resolved although this answer failed, because the server's copy says so.
test.each([
  ["a stale version", json({ reason: "stale-version" }), "stale-version", "unread"],
  ["a server error", status(500), "unavailable", "unread"],
  ["an unreadable result", json({ ok: "yes", reason: "<b>" }), "unknown_command", "unread"],
  [
    "another device's answer",
    json({ reason: "replay", notification: approvalEnvelope("a", { state: "resolved" }) }),
    "replay",
    "resolved",
  ],
])("%s is not reported as success", async (_name, response, reason, state) => {
  const server = await attach(approvalEnvelope("a"));
  server.answer.mockImplementation(response);
  expect(await invoke("a", "approve")).toMatchObject({ ok: false, reason });
  expect(states()).toEqual([`a ${state}`]);
});

test("an answer that is not the user's to give is refused without a request", async () => {
  const respond = vi.fn();
  // Registered before there is a session, so the consumer is only retained here and gets bound by
  // `attach`, whose first listing then includes "watched".
  register({ list: async () => [approval("watched", { visibility: "producer" })], respond });
  const server = await attach(approvalEnvelope("a"));
  expect((await invoke("gone", "approve")).reason).toBe("notification_not_found");
  expect((await invoke("a", "postpone")).reason).toBe("unknown_command");
  expect((await invoke("watched", "approve")).reason).toBe("wrong-user");
  expect(respond).not.toHaveBeenCalled();
  expect(server.answer).not.toHaveBeenCalled();
});

test("an item past its time is refused without a request", async () => {
  const server = await attach(approvalEnvelope("a", { expiresAt: Date.now() + 10 }));
  // The clock now equals `expiresAt` exactly, which already counts as expired. No listing happens
  // in between: the expiry is worked out when the user answers.
  await vi.advanceTimersByTimeAsync(10);
  expect((await invoke("a", "approve")).reason).toBe("expired");
  expect(server.answer).not.toHaveBeenCalled();
});

test("a new listing replaces an open item's request and keeps its read state", async () => {
  const server = await attach(approvalEnvelope("a", { expiresAt: Date.now() + 10, body: "Old" }));
  await markActionableNotificationRead("a");
  // Lets the first request expire. If the new listing did not replace the old expiry as well, the
  // answer below would be refused.
  await vi.advanceTimersByTimeAsync(10);
  server.list.mockImplementation(json([approvalEnvelope("a", { taskVersion: 2, body: "New" })]));
  await refresh();
  expect(snapshot().items).toMatchObject([{ state: "read", body: "New" }]);
  expect((await invoke("a", "approve")).ok).toBe(true);
  expect(server.answer).toHaveBeenCalledWith(
    expect.objectContaining({ commandToken: "ntcmd_aapprove2", expectedVersion: 2 }),
  );
});

test.each([
  ["a reconnect", reconnect],
  ["the user's refresh", refresh],
])(
  "a queued answer is sent after %s although a failed listing dropped its route",
  async (_name, recover) => {
    const server = await attach(approvalEnvelope("a"));
    server.answer.mockImplementationOnce(offline);
    // `attach` has already done its listing, so this failure hits the `refresh` below. The item
    // stays on display, but its answer can be sent only after a later listing succeeds.
    server.list.mockImplementationOnce(offline);
    expect(await invoke("a", "approve")).toMatchObject({ reason: "offline", queued: true });
    await refresh();
    expect(snapshot()).toMatchObject({ offline: true, loadStatus: "error", items: [{ id: "a" }] });

    await recover();
    expect(states()).toEqual(["a resolved"]);
    await reconnect();
    // One call is the failed attempt and one the replay. The last reconnect finds nothing left to
    // send.
    expect(server.answer).toHaveBeenCalledTimes(2);
  },
);

test("a queued answer that the server always refuses does not block the next", async () => {
  const server = await attach(approvalEnvelope("a"), approvalEnvelope("b"));
  server.answer.mockImplementation(offline);
  await invoke("a", "approve");
  await invoke("b", "approve");
  // The body that reaches the server has no notification id, so the idempotency key is what tells
  // the two answers apart. The 400 for "a" must not end the replay, or "b" would stay queued.
  server.answer.mockImplementation((command) =>
    JSON.stringify(command).includes("ntact:a:") ? status(400)() : json({ ok: true })(),
  );
  await reconnect();
  expect(states()).toEqual(["a unread", "b resolved"]);
});

test("a queued answer is never applied to a changed task, but answering again replaces it", async () => {
  const server = await attach(approvalEnvelope("a"));
  server.answer.mockImplementation(offline);
  await invoke("a", "approve");
  server.list.mockImplementation(json([approvalEnvelope("a", { taskVersion: 2 })]));
  await refresh();
  expect(server.answer).toHaveBeenCalledTimes(1);

  // This answer has the same key as the first, ntact:a:approve, since the key leaves out the
  // version. What goes out on reconnecting must be the one made for version 2.
  await invoke("a", "approve");
  server.answer.mockImplementation(json({ ok: true }));
  await reconnect();
  expect(server.answer).toHaveBeenLastCalledWith(expect.objectContaining({ expectedVersion: 2 }));
  expect(states()).toEqual(["a resolved"]);
});

test("nothing of a replaced session reaches the next one", async () => {
  const first = await attach(approvalEnvelope("a"), approvalEnvelope("b"));
  first.answer.mockImplementationOnce(offline);
  await invoke("b", "approve");
  // Not awaited: `attach` replaces the session synchronously, before the response to this answer
  // can be handled. The answer to "b" is in the first session's queue by then.
  const inFlight = invoke("a", "approve");
  const second = await attach(approvalEnvelope("a"), approvalEnvelope("b"));
  // The first session is no longer the active one, so this must do nothing. If it ended the second
  // session, the items checked below would be gone.
  first.detach();
  await reconnect();

  expect((await inFlight).reason).toBe("session_changed");
  expect(second.answer).not.toHaveBeenCalled();
  expect(first.list).toHaveBeenCalledTimes(1);
  expect(states()).toEqual(["a unread", "b unread"]);
  second.detach();
  expect(snapshot()).toMatchObject({ allItems: [], loadStatus: "unavailable" });
});

// The listing at 0 fails and is repeated after waits of 1, 3, 10 and 30 seconds, which gives 1000,
// 4000, 14,000 and 44,000. The "kv" event at 100,000 causes no listing; the workflow event at
// 200,000 does.
test("failed listings are retried four times, then only on a relevant event", async () => {
  const server = await attach();
  const start = Date.now();
  const times: number[] = [];
  server.list.mockImplementation(() => {
    times.push(Date.now() - start);
    return status(500)();
  });
  emitControlInvalidation({ topic: "notifications" });
  await vi.advanceTimersByTimeAsync(100_000);
  emitControlInvalidation({ topic: "entities", entityType: "kv" });
  await vi.advanceTimersByTimeAsync(100_000);
  emitControlInvalidation({ topic: "entities", entityType: "workflow-vnext" });
  await settle();
  expect(times).toEqual([0, 1000, 4000, 14_000, 44_000, 200_000]);
});

test("consumers are merged, answered through their own transport and dropped when denied", async () => {
  const designer = {
    list: vi.fn(async () => [approval("a", { taskVersion: 2 }), approval("b")]),
    respond: vi.fn(async () => ({ ok: true, reused: false, reason: "ok" })),
  };
  register(designer);
  // With no session active yet, a consumer of another account is retained too. It is the session's
  // transport that refuses it later, so "foreign" must not show up.
  register({ list: async () => [approval("foreign")] }, { id: "other", accountId: "other" });
  const server = await attach(approvalEnvelope("a"), approvalEnvelope("c"));
  await invoke("a", "approve");
  expect(states()).toEqual(["a resolved", "b unread", "c unread"]);
  expect(server.answer).not.toHaveBeenCalled();

  // Being denied removes what the consumer listed: "b" disappears, while "a" remains because the
  // server lists it as well. Once the server denies access too, nothing is left.
  designer.list.mockRejectedValue({ status: 403 });
  await refresh();
  expect(snapshot()).toMatchObject({ loadStatus: "partial", allItems: [{ id: "a" }, { id: "c" }] });
  server.list.mockImplementation(status(401));
  await refresh();
  expect(snapshot()).toMatchObject({ loadStatus: "denied", allItems: [] });
});

test("only a consumer's latest registration removes its items", async () => {
  await attach();
  const replaced = register({ list: async () => [] });
  const unregister = register({ list: async () => [approval("a")] });
  await settle();
  // Both registrations have the default id, so the second took the place of the first. The first
  // one's function must notice this and leave the newer items alone.
  replaced();
  expect(states()).toEqual(["a unread"]);
  unregister();
  expect(states()).toEqual([]);
});

test("a consumer that is registered again does not inherit the recorded answers", async () => {
  await attach();
  const designer = {
    list: async () => [approval("a")],
    respond: vi.fn(async () => ({ ok: true, reused: false, reason: "ok" })),
  };
  // The mock's count runs across both rounds. If the answer recorded under ntact:a:approve
  // survived unregistering, the second round would reuse it and the count would stay at 1.
  for (const calls of [1, 2]) {
    const unregister = register(designer);
    await settle();
    await invoke("a", "approve");
    expect(designer.respond).toHaveBeenCalledTimes(calls);
    unregister();
  }
});

test("reading and removing fail on a server error, but reading works offline", async () => {
  // The slash in the id shows that it is encoded in the URL; left as it is, it would split into
  // two path segments.
  const server = await attach(approvalEnvelope("a/b"));
  server.mark.mockImplementation(status(500));
  await expect(markActionableNotificationRead("a/b")).rejects.toThrow("suite_notification_500");
  await expect(removeActionableNotification("a/b")).rejects.toThrow("suite_notification_500");
  expect(server.mark).toHaveBeenCalledWith(
    "https://server.test/v1/suite/notifications/a%2Fb/ack?scope=all",
  );
  expect(states()).toEqual(["a/b unread"]);

  // Unlike a server error, a network failure does not undo the reading: the item counts as read
  // locally.
  server.mark.mockImplementation(offline);
  await markActionableNotificationRead("a/b");
  expect(snapshot()).toMatchObject({ offline: true, unreadCount: 0 });
});

test("a notification that the in-app history has too is listed, counted and removed as one", async () => {
  await attach(approvalEnvelope("both"));
  for (const id of ["both", "local"]) recordNotification({ id, title: id, kind: "info" });
  const listed = () =>
    composeNotificationDrawerItems(getNotificationCenterSnapshot().history).map(({ id }) => id);
  const unread = () => combinedNotificationUnreadCount(getNotificationCenterSnapshot(), snapshot());
  // Three records exist, but "both" is in the center and in the history, so two entries are listed
  // and two are counted.
  expect([listed(), unread()]).toEqual([["local", "both"], 2]);
  await markAllActionableNotificationsRead();
  await removeActionableNotification("both");
  // The server still lists "both" here. It must stay away nevertheless, and its copy in the
  // history must be gone too.
  await refresh();
  expect([listed(), unread()]).toEqual([["local"], 0]);
});

// In the second row nothing may be sent at all: the approval was withdrawn before the rejection
// went out, and a 500 does not queue the rejection. An empty expected array matches only an empty
// list of calls.
test.each([
  ["is queued too", offline, [[{ commandToken: "ntcmd_areject1" }]]],
  ["fails", status(500), []],
])("a queued approval is withdrawn by a later rejection that %s", async (_name, failure, sent) => {
  const server = await attach(approvalEnvelope("a"));
  server.answer.mockImplementationOnce(offline).mockImplementationOnce(failure);
  await invoke("a", "approve");
  await invoke("a", "reject");
  server.answer.mockClear();
  await reconnect();
  expect(server.answer.mock.calls).toMatchObject(sent);
});

test("an answer that is withdrawn while a replay is under way is not sent", async () => {
  const server = await attach(approvalEnvelope("a"), approvalEnvelope("b"));
  server.answer.mockImplementation(offline);
  await invoke("a", "approve");
  await invoke("b", "approve");
  const first = deferred<Response>();
  // The first call, the replay of "a", hangs until `first` is resolved; later calls get a 500. The
  // rejection of "b" therefore fails without being queued, but its approval is withdrawn while the
  // replay waits.
  server.answer.mockClear().mockImplementation(status(500)).mockReturnValueOnce(first.promise);
  await reconnect();
  await invoke("b", "reject");
  first.resolve(await json({ ok: true })());
  await settle();
  expect(server.answer.mock.calls).toMatchObject([
    [{ commandToken: "ntcmd_aapprove1" }],
    [{ commandToken: "ntcmd_breject1" }],
  ]);
});

// "1" is the id of the rejection and the choice id of the approval. Looking up choice ids first
// would approve what the user rejected.
test("a button sends its own token although its id is another action's choice id", async () => {
  const [approve, reject] = approvalEnvelope("a").actions;
  const actions = [
    { ...approve, id: "0", choiceId: "1" },
    { ...reject, id: "1", choiceId: "2" },
  ];
  const server = await attach(approvalEnvelope("a", { actions }));
  await invoke("a", "1");
  expect(server.answer.mock.calls).toMatchObject([[{ commandToken: "ntcmd_areject1" }]]);
});

// These cases configure the center directly, without a session, to control exactly when each
// transport call finishes.
describe("after the center's transport was replaced", () => {
  const OK = { ok: true, reused: false, reason: "ok" };

  test.each<[string, () => Promise<unknown>, "resolves" | "rejects"]>([
    ["a confirmation", () => invoke("c", "approve"), "resolves"],
    ["a network failure", () => invoke("c", "approve"), "rejects"],
    ["a replay", replayActionableNotificationActions, "resolves"],
    ["an acknowledgement", () => markActionableNotificationRead("a"), "resolves"],
    ["a removal", () => removeActionableNotification("a"), "resolves"],
    ["a listing", refresh, "resolves"],
  ])("%s that arrives late changes nothing and sends nothing more", async (_name, start, end) => {
    onTestFinished(resetActionableNotificationCenter);
    const items = ["a", "b", "c"].map((id) => approval(id));
    const network = deferred();
    // Makes a transport method that waits for `network` and then, depending on the row, returns
    // its value or fails as if offline.
    const late =
      <Value>(value: Value) =>
      () =>
        network.promise.then(() => (end === "rejects" ? offline() : value));
    // The first two calls fail at once. They serve the answers to "a" and "b" below, which leaves
    // two queued answers for the replay row.
    const respond = vi.fn(late(OK)).mockImplementationOnce(offline).mockImplementationOnce(offline);
    configureActionableNotificationCenter({
      transport: {
        respond,
        list: late([approval("old")]),
        ack: late(undefined),
        dismiss: late(undefined),
      },
    });
    hydrateActionableNotifications(items);
    await invoke("a", "approve");
    await invoke("b", "approve");
    const started = start();
    const sent = respond.mock.calls.length;

    resetActionableNotificationCenter();
    // The same ids are put back on purpose. In an empty center a late result would find no item to
    // change, and the test would pass without proving anything.
    hydrateActionableNotifications(items);
    const before = snapshot();
    network.resolve();
    await started;
    // Compares identity, so even publishing an equal snapshot would fail.
    expect(snapshot()).toBe(before);
    expect(respond).toHaveBeenCalledTimes(sent);
  });
});

test("a queued answer is dropped once a listing shows its task as ended", async () => {
  const server = await attach(approvalEnvelope("a"));
  server.answer.mockImplementationOnce(offline);
  await invoke("a", "approve");
  // Refreshing after the failure would normally send the queued answer. The listed state "expired"
  // must discard it, so the one call is the failed attempt.
  server.list.mockImplementation(json([approvalEnvelope("a", { state: "expired" })]));
  await refresh();
  expect(server.answer).toHaveBeenCalledOnce();
});

test("a queued answer does not outlive its consumer", async () => {
  await attach();
  const designer = { list: async () => [approval("a")], respond: vi.fn(offline) };
  const unregister = register(designer);
  await settle();
  await invoke("a", "approve");
  unregister();
  // The same item can be answered again through the same transport, so only clearing the queue on
  // `unregister` keeps the old answer from being sent.
  register(designer);
  await settle();
  expect(designer.respond).toHaveBeenCalledOnce();
});

test("a consumer that another account's session refused stays out after a switch", async () => {
  await attach();
  const list = vi.fn(async () => []);
  // Refused because a session of another account is active, and not retained either. Attaching the
  // matching account afterwards therefore finds no consumer to bind.
  register({ list }, { accountId: "other" });
  const authorizedFetch = json([]);
  onTestFinished(
    attachActionableNotificationSession({ ...scope, accountId: "other", authorizedFetch }),
  );
  await settle();
  expect(list).not.toHaveBeenCalled();
});

test("an invalid scope leaves the session alone, and a detached session's transport sends nothing", async () => {
  const server = await attach(approvalEnvelope("a"));
  // The scope is checked before the active session is ended, so the throw leaves "a" in place.
  expect(() =>
    attachActionableNotificationSession({ ...scope, accountId: " ", authorizedFetch: json([]) }),
  ).toThrow("An actionable notification session requires");
  expect(states()).toEqual(["a unread"]);
  // Fetched before detaching, since afterwards there is no active session to get it from.
  const transport = getScopedActionableNotificationTransport();
  server.detach();
  await transport?.dismiss("a");
  expect(server.mark).not.toHaveBeenCalled();
});
