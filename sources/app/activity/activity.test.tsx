/** How the user hears of what the agents do: toasts, the bell, the phone's shade and the activity pane. */
import { act, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { setTestHost, type TestHost } from "@zanvo/zoda/host/testing/testHost";
import {
  closeMobileDrawerSheet,
  openMobileDrawerSheet,
} from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import "@zanvo/zoda/liveActivity/pipeline/liveBridge";
import { approvalEnvelope } from "@zanvo/zoda/notifications/actionable/testing/sampleNotifications";
import { getNotificationCenterSnapshot } from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { deliverSessionNotificationEvent } from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { setAppActive } from "@zanvo/zoda/notifications/testing/appState";
import {
  memoryNotifications as phone,
  resetMemoryNotifications,
} from "@zanvo/zoda/platform/notifications/index.memory";
import type { SessionRow } from "@zanvo/zoda/records/session";
import { markSessionRead } from "@zanvo/zoda/sessionMarks/readMarkers";
import { press } from "@zanvo/zoda/testing/press";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { openSession, openSessionList } from "../navigation";
import { SignedInApp } from "../signedInApp";

// Replaces the app state with one that `setAppActive` controls, so the tests can send the app to
// the background.
vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);
vi.mock(import("@zanvo/zoda/platform/windowSize"), async (original) => ({
  ...(await original()),
  useWindowSize: () => ({ width: 1440, height: 800 }),
}));
// Transcript and composer render nothing, which keeps their text and buttons out of the queries
// below.
vi.mock("../transcript/sessionTranscript", () => ({ SessionTranscript: () => null }));
vi.mock("../composer/sessionComposer", () => ({ SessionComposer: () => null }));

/**
 * Gives each client a fresh account id, so nothing stored for one account reaches the next test.
 * Only a test that passes its own id shares an account between clients.
 */
let accounts = 0;

// Navigation, drawer, app state and the phone's shade live in modules and outlast a test, so they
// are put back before each one.
beforeEach(() => {
  openSessionList();
  closeMobileDrawerSheet();
  setAppActive(true);
  resetMemoryNotifications();
});

/** `items` are the server's notifications. */
async function openClient(items: object[] = [], accountId = `activity-${++accounts}`) {
  // Collects entries such as "GET" plus the path, from which tests tell whether a request was
  // sent.
  const requests: string[] = [];
  const host = setTestHost({ accountId });
  const updateSession = (fields: Partial<SessionRow>) =>
    act(() => host.store.getSnapshot().applySessions([{ id: "s1", ...fields }]));
  // Runs before the render, so the session already has its title and a last message when the app
  // first reads the store.
  updateSession({ metadata: { title: "Fix login" }, lastMessageAt: 1 });
  async function authorizedFetch(path: unknown, { method = "GET" }: RequestInit = {}) {
    requests.push(`${method} ${path}`);
    // Paths that contain "/notifications" are answered with the given items, the others with an
    // empty object.
    return Response.json(String(path).includes("/notifications") ? { items } : {});
  }
  // The async `act` lets effects and the first fetch settle, so tests can act on a loaded client.
  const { unmount } = await act(async () =>
    render(<SignedInApp host={host} authorizedFetch={authorizedFetch} />),
  );
  return { host, updateSession, requests, unmount };
}

/**
 * Events all go to session "s1". The id also starts the title, so a test can recognise a toast by
 * it.
 */
const deliver = (category: string, id: string, fields: object = {}) =>
  act(() =>
    deliverSessionNotificationEvent("s1", { id, category, title: `${id} of Fix login`, ...fields }),
  );
/**
 * The id doubles as request id, so different ids stand for different requests.
 */
const ask = (id: string) => deliver("session.awaitingApproval", id, { requestId: id });
const unread = () => getNotificationCenterSnapshot().unreadCount;
/**
 * Lists toasts by role, "status" before "alert", and not by their time or place on the screen.
 */
const toasts = () =>
  ["status", "alert"]
    .flatMap((role) => screen.queryAllByRole(role))
    .map(({ textContent }) => textContent);

/**
 * When a focused element is removed, focus falls back to the body, which lies outside the pane and
 * fails this check.
 */
function expectFocusInPane(): void {
  const pane = screen.getByRole("complementary", { name: "Activity" });
  expect(pane.contains(document.activeElement)).toBe(true);
}

test("a session shows one toast, which stays while it waits for the user, and until it is opened", async () => {
  vi.useFakeTimers();
  // Registered at once, so real timers return even when an assertion below fails.
  onTestFinished(() => void vi.useRealTimers());
  await openClient();
  await ask("First");
  await deliver("agent.contact", "Question");
  await deliver("session.completed", "News");
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  // Three events leave one toast. "Question" replaced "First", while the later "News" could not
  // push out something that waits for the user, not even after a minute.
  expect(toasts()).toEqual([expect.stringContaining("Question")]);
  await act(async () => openSession("s1"));
  // Going back to the list shows that opening the session removed the toast for good, and did not
  // just hide it.
  await act(async () => openSessionList());
  expect(toasts()).toEqual([]);
});

test("the end of a background command names its session once", async () => {
  await openClient();
  // The first line is the command and the second its exit code. The expected text runs title,
  // session name and button label together, because `textContent` puts nothing between elements.
  const body = "npm test\nExit code: 1";
  await deliver("task.failed", "background-command:1", { body });
  expect(toasts()).toEqual(["npm test failed (exit 1)Fix loginOpen"]);
});

test("a failed command stays in sight when its session has good news", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  await openClient();
  // The category says done, but the body has exit code 1. The toast has to stay like a failure, so
  // the exit code counts more than the category.
  await deliver("task.done", "background-command:1", { body: "npm test\nExit code: 1" });
  await deliver("session.completed", "News");
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(toasts()).toEqual([expect.stringContaining("npm test")]);
});

test("what was listed in the activity pane raises no toast afterwards", async () => {
  await openClient();
  // The pane is open when the request arrives, so it counts as listed. It stays unread, but
  // closing the pane must not bring up a toast for it.
  act(() => openMobileDrawerSheet());
  await ask("First");
  act(() => closeMobileDrawerSheet());
  expect(toasts()).toEqual([]);
  expect(unread()).toBe(1);
});

test("reading a session clears the bell and the shade, but a request stays until it is settled", async () => {
  const { updateSession } = await openClient();
  setAppActive(false);
  // Marks the session as waiting for the user. Setting this back to null below is what settles the
  // request.
  updateSession({ attention: "awaiting" });
  await ask("First");
  await deliver("execution.checkpoint", "News");
  await act(async () => openSession("s1"));
  // Opening the session while the app is in the background reads nothing: both notifications stay
  // in the bell and in the shade.
  expect([unread(), phone.shown.size]).toEqual([2, 2]);

  await act(async () => setAppActive(true));
  // The app is active now, so "News" has been read and the request is the one left. This event is
  // dated before that reading and goes to the history only, so the count stays at 1.
  await deliver("session.completed", "Old news", { historyOnly: true, createdAt: 1 });
  expect(unread()).toBe(1);
  // The shade is updated asynchronously, hence the wait. The entry left is the sticky one of the
  // request.
  await waitFor(() => expect([...phone.shown.values()]).toMatchObject([{ sticky: true }]));
  updateSession({ attention: null });
  expect(unread()).toBe(0);
  await waitFor(() => expect(phone.shown.size).toBe(0));
});

test("what arrives live is unread, even if the session was read at a later time by the server's clock", async () => {
  const { updateSession } = await openClient();
  // Puts the read mark a minute ahead of this clock. Comparing times alone would make both events
  // below count as read on arrival.
  markSessionRead("s1", Date.now() + 60_000);
  await ask("First");
  await deliver("session.failed", "News");
  // Two unread notifications but one toast, since both belong to the same session.
  expect([unread(), toasts().length]).toEqual([2, 1]);
  // A later mark reads the news and leaves the request, so 2 becomes 1.
  markSessionRead("s1", Date.now() + 120_000);
  expect(unread()).toBe(1);
  // Attention has to become "awaiting" first, so that the following null is a change that settles
  // the request.
  updateSession({ attention: "awaiting" });
  updateSession({ attention: null });
  await waitFor(() => expect([unread(), toasts().length]).toEqual([0, 0]));
});

// The number is how many history entries remain: archiving keeps both, deleting the session
// removes them. Unread count and toasts drop to zero either way.
test.each<[string, number, (host: TestHost) => void]>([
  ["archived", 2, (host) => host.store.getSnapshot().setSessionArchived("s1", true)],
  ["deleted", 0, (host) => host.store.getSnapshot().deleteSession("s1")],
])("nothing calls for a session that was %s on another device", async (_, kept, remove) => {
  const { host, updateSession } = await openClient();
  updateSession({ attention: "awaiting" });
  await ask("First");
  await deliver("session.failed", "News");
  act(() => remove(host));
  await waitFor(() => expect([unread(), toasts().length]).toEqual([0, 0]));
  expect(getNotificationCenterSnapshot().history).toHaveLength(kept);
});

test("closing the account empties the shade", async () => {
  const { unmount } = await openClient();
  setAppActive(false);
  await ask("First");
  // Put into the shade directly, as if it had not come through this client. Closing the account
  // has to remove it too. Only the number of entries is checked, so the empty value is enough.
  phone.shown.set("pushed", {} as never);
  unmount();
  await waitFor(() => expect(phone.shown.size).toBe(0));
});

test("a workflow's question is announced, and answered in the activity pane", async () => {
  await openClient([approvalEnvelope("announced", { title: "Publish it?" })]);
  const [toast] = await screen.findAllByRole("status");
  const open = within(toast as HTMLElement).getByRole("button", { name: "Open" });
  // `fireEvent.click` does not move the focus, so the button is focused by hand. It vanishes with
  // its toast, and the focus must then land in the pane.
  open.focus();
  fireEvent.click(open);
  // `getByRole` throws when nothing matches, so this line is an assertion in itself.
  screen.getByRole("button", { name: "Yes, approve Publish it?" });
  expect(toasts()).toEqual([]);
  expectFocusInPane();
});

test("a question that the user has seen is not announced again after a reload", async () => {
  const question = [approvalEnvelope("seen", { title: "Publish it?" })];
  // The fixed account id makes each opening a reload of the same account, with what it stored
  // still there.
  const open = () => openClient(question, "reloaded");
  const first = await open();
  first.unmount();
  const second = await open();
  // The first client was closed without a dismissal, and the question is still announced here.
  // Only after this click must the third client stay silent.
  fireEvent.click(await screen.findByRole("button", { name: "Dismiss Publish it?" }));
  second.unmount();
  await open();
  expect([unread(), toasts()]).toEqual([0, []]);
  // The question still waits, so the button counts it, although the in-app count checked above is
  // zero.
  screen.getByRole("button", { name: "Activity, 1 unread" });
});

test("the activity pane lists what waits before the latest news, with a way to the rest", async () => {
  const news = Array.from({ length: 12 }, (_, index) => ({
    id: `news-${index}`,
    sourceApplicationId: "app.one",
    title: `News ${index}`,
    occurredAt: 100 + index,
  }));
  // Older than all the news, whose times run from 100 to 111, yet expected first because it waits.
  // Without actions it cannot be answered here, and a hint takes the place of the buttons.
  const question = approvalEnvelope("old", { title: "Which name?", actions: [], occurredAt: 1 });
  const { requests } = await openClient([...news, question]);
  act(() => openMobileDrawerSheet());
  const center = await screen.findByRole("group", { name: "Notification center" });
  const listed = () => center.textContent?.match(/Which name\?|News \d+/g);
  expect(listed()?.slice(0, 2)).toEqual(["Which name?", "News 11"]);
  within(center).getByText("Answer this question on your computer.");
  // There are 13 entries: 12 news and the question. The limit of 10 is spent on news and the
  // question comes on top, so 11 are shown and 2 are left.
  fireEvent.click(screen.getByRole("button", { name: "Show 2 earlier" }));
  expect(listed()?.at(-1)).toBe("News 0");

  await press("Delete notification · Which name?");
  // The first press only opens the confirmation. The dismissal must not reach the server before
  // "Delete" is pressed.
  expect(requests).not.toContainEqual(expect.stringContaining("dismiss"));
  await press("Delete");
  expect(requests).toContainEqual(expect.stringMatching(/^POST .*old\/dismiss/));
});

test("an answer by keyboard leaves the focus in the activity pane", async () => {
  await openClient([
    approvalEnvelope("first", { title: "First?", occurredAt: 2 }),
    approvalEnvelope("second", { title: "Second?", occurredAt: 1 }),
  ]);
  act(() => openMobileDrawerSheet());
  const remove = "Delete notification · First?";
  // Focus sits on a button of the row about to be removed, as it would for a keyboard user.
  act(() => screen.getByRole("button", { name: remove }).focus());
  await press(remove);
  await press("Delete");
  expect(screen.queryByText("First?")).toBeNull();
  expectFocusInPane();
});

test("a request loses its buttons' effect when it expires in sight of the user", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The fake timers are already installed, so this time comes from the same clock that is advanced
  // below.
  await openClient([approvalEnvelope("short", { expiresAt: Date.now() + 60_000 })]);
  act(() => openMobileDrawerSheet());
  const approve = screen.getByRole("button", { name: /^Yes, approve/ });
  expect(approve.matches(":disabled")).toBe(false);
  // One millisecond past the expiry, with no reload or new event, so the pane has to notice the
  // time by itself.
  await act(() => vi.advanceTimersByTimeAsync(60_001));
  expect(approve.matches(":disabled")).toBe(true);
  screen.getByText("Expired");
});
