/*
 * Renders the notification panel and the center in a simulated host and checks what the user reads
 * and can press, then tests the selection, availability and route functions directly. Most tests
 * call load, which gives the shared center a transport and waits for a first refresh, then render
 * and look up texts or buttons. The center, the local history and the router live outside React,
 * so state passes from one test to the next unless it is reset. To simulate news from the server,
 * a test changes the array it gave to load, or the mocked list, and refreshes again.
 */
import { act, render, screen, waitFor } from "@testing-library/react";
import { currentReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { router } from "@zanvo/zoda/platform/router";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { aimAt } from "@zanvo/zoda/testing/aimAt";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { press } from "@zanvo/zoda/testing/press";
import { requireAimedPresses } from "@zanvo/zoda/ui/controls/aimedPress";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import {
  type ActionableNotification,
  type ActionableNotificationTransport,
  configureActionableNotificationCenter,
  getActionableNotificationCenterSnapshot,
  type NotificationActionResult,
  refreshActionableNotifications,
  resetActionableNotificationCenter,
} from "../actionable/actionableCenter";
import { approval, notice } from "../actionable/testing/sampleNotifications";
import {
  clearNotificationHistory,
  getNotificationCenterSnapshot,
  recordNotification,
} from "../delivery/inAppNotifications";
import {
  isSourceAvailable,
  type NotificationSelection,
  selectNotifications,
} from "./centerSelection";
import { ActionableNotificationCenter } from "./notificationCenter";
import { NotificationPanel } from "./notificationPanel";
import { notificationNeedsYou } from "./rowText";
import { notificationOpenRoute, resolveNotificationRoute } from "./targetRoutes";

// Runs before the first render. Tests that expect a press to count therefore go through press or
// aimAt first, not through a bare click() alone.
requireAimedPresses();

// Vitest hoists this call above the imports. The rest of the module stays real; only clientTarget
// is replaced, so that a test can choose another target.
vi.mock("@zanvo/zoda/platform/target", async (original) => ({
  ...(await original<object>()),
  clientTarget: vi.fn(() => "browser"),
}));

/**
 * A button's accessible name is the answer's label followed by the notification's title, which
 * tells equal answers in different rows apart.
 */
const APPROVE = "Yes, approve Approval needed";
/**
 * getByRole throws on no match and on several, so a bare call to button(...) is an assertion too.
 */
const button = (name: string) => screen.getByRole("button", { name });

// Both stores outlive a test. act lets a panel that is still mounted take in the change before the
// next test begins.
afterEach(() =>
  act(() => {
    resetActionableNotificationCenter();
    clearNotificationHistory();
  }),
);

/**
 * Each refresh hands out the same items array, so a test can change the next listing by writing to
 * it. The spread comes last, so a list passed in transport replaces the default one.
 */
async function load(
  items: ActionableNotification[],
  transport: ActionableNotificationTransport = {},
) {
  configureActionableNotificationCenter({ transport: { list: async () => items, ...transport } });
  await refreshActionableNotifications();
}

test("a row sends one answer at a time and then shows the choice", async () => {
  // A placeholder until respond is called. The promise then stores its resolve function here,
  // which lets the test decide when the server answers.
  let finish = (_result: NotificationActionResult) => {};
  const respond = vi.fn(
    () =>
      new Promise<NotificationActionResult>((resolve) => {
        finish = resolve;
      }),
  );
  await load([approval("a")], { respond });
  render(<NotificationPanel />);
  await aimAt(button(APPROVE));
  // Both clicks happen in one synchronous callback, before the first answer can settle. The second
  // one must be turned down because an answer is already on its way.
  act(() => {
    button(APPROVE).click();
    button("No, reject Approval needed").click();
  });
  expect(button(APPROVE).textContent).toBe("Sending…");

  await act(async () => finish({ ok: true, reused: false, reason: "ok" }));
  screen.getByText("Chose approve");
  // The other answer is tried again after the first was accepted; the count of calls has to stay
  // at one.
  await press("No, reject Approval needed");
  expect(respond).toHaveBeenCalledTimes(1);
});

test("a question says which answer was given, in its words", async () => {
  const choice = (choiceId: string, label: string) => ({
    ...approval("a").actions[0],
    id: choiceId,
    choiceId,
    label,
  });
  // The ids say nothing to a reader, so the row must find the label by the chosen id. Item "b" has
  // the same resolvedChoiceId but no actions to look it up in, and falls back to "Answered".
  const actions = [choice("choice_7f3a2b", "Keep both columns"), choice("choice_81", "Drop one")];
  const answered = { state: "resolved", resolvedChoiceId: "choice_7f3a2b" };
  await load([
    approval("a", { actions, ...answered }),
    approval("b", { actions: [], ...answered }),
  ]);
  render(<NotificationPanel />);
  screen.getByText("Chose “Keep both columns”");
  screen.getByText("Answered");
});

test("a text that stands nowhere else is not cut", async () => {
  const session = { resourceKind: "session", resourceId: "sess_1" };
  await load([
    notice("a", { body: "In the transcript", ...session }),
    notice("b", { body: "From the agent", category: "execution.checkpoint", ...session }),
    notice("c", { body: "Of no session" }),
  ]);
  render(<NotificationPanel />);
  // A row limits its text with numberOfLines, and a limit of one line shows up in the computed
  // style as nowrap. Only the text that the session's transcript also holds may be cut.
  const isCut = (text: string) => getComputedStyle(screen.getByText(text)).whiteSpace === "nowrap";
  expect(["In the transcript", "From the agent", "Of no session"].map(isCut)).toEqual([
    true,
    false,
    false,
  ]);
});

// respond resolves here with ok false: the server was reached and said no. That gives an error on
// the row, while a rejected call, as in the offline test, queues the answer.
test("a refused answer is reported", async () => {
  await load([approval("a")], {
    respond: async () => ({ ok: false, reused: false, reason: "stale_version" }),
  });
  render(<NotificationPanel />);
  await press(APPROVE);
  screen.getByText("Could not send this response. Try again.");
});

test("an answer that came second is not to be sent again", async () => {
  const listing = [approval("a")];
  const refusal = deferred<NotificationActionResult>();
  await load(listing, { respond: () => refusal.promise });
  render(<NotificationPanel />);
  await press(APPROVE);
  // Another answer won in the meantime. The refresh brings that result first and the refusal
  // arrives only afterwards, when the row already shows the outcome and an alert would invite a
  // pointless retry.
  listing[0] = approval("a", { state: "resolved", resolvedChoiceId: "reject" });
  await act(refreshActionableNotifications);
  await act(async () => refusal.resolve({ ok: false, reused: false, reason: "already_resolved" }));
  screen.getByText("Chose reject");
  expect(screen.queryByRole("alert")).toBeNull();
});

// U+202E makes the text after it run from right to left, so "nur yrd" would read as "dry run" on
// the screen. The row has to print the character's code and keep the real order of the letters.
test("a request shows characters that would hide or reorder its text", async () => {
  await load([approval("a", { body: "Publish \u202Enur yrd" })]);
  render(<NotificationPanel />);
  screen.getByText("Publish <U+202E>nur yrd");
});

test("a press does not answer a request that has just come to the place of another", async () => {
  // Only the timeout functions are faked. Time then stands still between the arrival of the new
  // request and the click, while promises go on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const respond = vi.fn(async () => ({ ok: true, reused: false, reason: "ok" }));
  const listing = [approval("a", { title: "Tidy up?", occurredAt: 1 })];
  await load(listing, { respond });
  render(<NotificationPanel />);
  listing.push(approval("b", { title: "Delete it all?", occurredAt: 2 }));
  await act(refreshActionableNotifications);
  // A bare click straight after the refresh, with no aiming. The press below does count, so it is
  // the timing that holds this click back, not a disabled button.
  await act(async () => button("Yes, approve Delete it all?").click());
  expect(respond).not.toHaveBeenCalled();
  await press("Yes, approve Delete it all?");
  expect(respond).toHaveBeenCalledTimes(1);
});

test.each([
  ["phone", 1],
  ["browser", 0],
] as const)("the %s refers %i times to the computer for other answers", async (target, count) => {
  // This value stays after the test unless mocks are reset. As "browser" is the last row of the
  // table, it also puts the default back for the tests below.
  vi.mocked(clientTarget).mockReturnValue(target);
  const { actions } = approval("a");
  // slice(1) takes away the approving answer and leaves the rejecting one, so the row has an
  // answer to offer but not the full choice.
  await load([approval("a", { actions: actions.slice(1) })]);
  render(<NotificationPanel />);
  button("No, reject Approval needed");
  expect(screen.queryAllByText("For another answer, use your computer.")).toHaveLength(count);
});

// The sample is an open approval that would otherwise need the user, so the visibility alone
// decides the result.
test("a request does not need the user who raised it", () => {
  expect(notificationNeedsYou({ ...approval("a"), visibility: "producer" })).toBe(false);
});

// Both sources share one applicationId, so a match by application instead of consumerId would make
// both items available.
test("in a partial listing, only the items of a ready source are available", () => {
  const coverage = [
    { consumerId: "up", applicationId: "app", status: "ready" },
    { consumerId: "down", applicationId: "app", status: "error" },
  ] as const;
  const center = {
    ...getActionableNotificationCenterSnapshot(),
    loadStatus: "partial" as const,
    coverage,
  };
  expect(
    coverage.map(({ consumerId }) => isSourceAvailable({ ...approval("a"), consumerId }, center)),
  ).toEqual([true, false]);
});

test("an offline answer is shown as queued until a refresh gets it through", async () => {
  // The first call fails the way fetch does without a network, the second succeeds. Nobody presses
  // the answer again: the refresh itself has to send the queued one.
  const respond = vi
    .fn()
    .mockRejectedValueOnce(new TypeError("Failed to fetch"))
    .mockResolvedValue({ ok: true });
  await load([approval("a")], { respond });
  render(<NotificationPanel />);
  await press(APPROVE);
  screen.getByText("You are offline. This response is queued.");
  screen.getByText("Saved notification. Responses are unavailable until this source refreshes.");
  expect(screen.queryByText("Needs your input")).toBeNull();

  await press("Refresh");
  screen.getByText("Chose approve");
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a row stops calling an answer queued once the task has changed under it", async () => {
  const listing = [approval("a")];
  const respond = vi
    .fn()
    .mockRejectedValueOnce(new TypeError("Failed to fetch"))
    .mockResolvedValue({ ok: false, reason: "stale_version" });
  await load(listing, { respond });
  render(<NotificationPanel />);
  await press(APPROVE);
  // The queued answer belonged to the earlier version of the task, so the retry is refused as
  // stale. Unlike a refusal straight after a press, this shows no alert; the row simply asks
  // again.
  listing[0] = approval("a", { taskVersion: 2 });
  await press("Refresh");
  screen.getByText("Needs your input");
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a row names its session once, as soon as the store has it", async () => {
  const refreshSession = vi.fn();
  // The store has no sessions at first, so the row must ask for this one by its id.
  const host = setTestHost({ sessions: { refreshSession } });
  const target = { resourceKind: "session", resourceId: "sess_1" };
  await load([notice("Finished", { ...target, body: "Fork: Fix login" })]);
  render(<NotificationPanel />);
  expect(refreshSession).toHaveBeenCalledWith("sess_1");
  // "Fix login (fork)" and the body "Fork: Fix login" name the same session in two ways. The exact
  // button name below would not match if the row added the title a second time.
  const rows = [{ id: "sess_1", metadata: { title: "Fix login (fork)" } }];
  act(() => void host.store.getSnapshot().applyScopedSessions(rows, currentReadOwnerScope(host)));
  button("Open Finished · Fork: Fix login");
  screen.getByText("Fork: Fix login");
});

test("a row names its project once the server has returned it", async () => {
  const counts = { notesCount: 0, filesCount: 0, sessionsCount: 0, tasksCount: 0 };
  const project = { id: "p1", title: "Checkout", createdAt: 1, updatedAt: 1, ...counts };
  // Only the project's own path gets a document, any other gets null. The title arrives after the
  // first render, which is why the button is awaited with findByRole.
  setTestHost({ answer: (path) => Response.json(path === "/v1/projects/p1" ? project : null) });
  await load([notice("Budget reached", { resourceKind: "project", resourceId: "p1" })]);
  render(<NotificationPanel />);
  await screen.findByRole("button", { name: "Open Budget reached · Checkout" });
});

test("a row's failure is shown, and forgotten with its session", async () => {
  // The transport offers only list, so the deletion below cannot succeed.
  await load([approval("a")]);
  render(<NotificationPanel />);
  await press("Delete notification · Approval needed");
  expect(screen.getByRole("alert").textContent).toBe(
    "Could not delete this notification. Try again.",
  );
  // The item comes back with the same id, so the error must be tied to the session of the center
  // as well, not to the id alone.
  await act(() => load([approval("a")]));
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a failed run is titled with its workflow and opens its own page, unless it is another account's", async () => {
  // The title takes three lookups in a row: the run gives winst_1, the instance gives wdef_1 and
  // the definition gives the name. The route checked below needs wdef_1 as well.
  const documents = new Map<string, object>([
    ["/vnext/workflow/runs/wrun_1", { instanceId: "winst_1" }],
    ["/vnext/workflow/instances/winst_1", { definitionId: "wdef_1" }],
    ["/vnext/workflow/definitions/wdef_1", { name: " Nightly build " }],
  ]);
  setTestHost({ answer: (path) => Response.json(documents.get(path)) });
  const run = { resourceKind: "workflow-run", deepLink: "zanvo:/workflow/runs/wrun_1" };
  await load([
    notice("Run failed: own", { ...run, body: "Reason: step_timeout." }),
    notice("Foreign failed", { ...run, accountId: "someone-else" }),
  ]);
  const onClose = vi.fn();
  render(<NotificationPanel onClose={onClose} />);
  await screen.findByText("Nightly build");
  screen.getByText("Step timeout.");
  screen.getByText("Foreign");

  await press("Open Nightly build");
  // Opening is asynchronous because the route depends on the lookups, so onClose may come later
  // than the press.
  await waitFor(() => expect(onClose).toHaveBeenCalled());
  expect(router.getSnapshot()).toBe("/flow/runs/wdef_1/wrun_1");
  // Both notices start unread. Opening the first marks it as read, which leaves the other
  // account's one.
  expect(getActionableNotificationCenterSnapshot().unreadCount).toBe(1);
});

test("a row that is gone before its run is found opens nothing", async () => {
  const response = deferred<Response>();
  // A Response body can be read only once, and two lookups share this answer, so each gets a
  // clone.
  setTestHost({ answer: async () => (await response.promise).clone() });
  // The router keeps its path between tests; without this, the last assertion could see the path
  // of an earlier one.
  router.replace("/");
  await load([notice("Nightly", { resourceKind: "workflow-run", resourceId: "wrun_1" })]);
  const { unmount } = render(<NotificationPanel />);
  await press("Open Nightly");
  unmount();
  response.resolve(new Response(null, { status: 404 }));
  // This lookup starts later than the row's, so it also ends later.
  await resolveNotificationRoute({ resourceKind: "workflow-run", resourceId: "wrun_1" }, null);
  expect(router.getSnapshot()).toBe("/");
});

test("chips filter server and local entries, and a local entry works without a server", async () => {
  await load([approval("a")]);
  // Without a transport the loaded approval stays in the list, but its answers can no longer be
  // sent.
  configureActionableNotificationCenter({ transport: null });
  recordNotification({ id: "local", title: "Agent finished", kind: "success" });
  render(<ActionableNotificationCenter singleLine />);
  await press("Show notifications from this application");
  expect(screen.queryByText("Approval needed")).toBeNull();
  await press("Mark as read · Agent finished");
  expect(getNotificationCenterSnapshot().unreadCount).toBe(0);

  await press("Show notifications from app.zanvo-workflow-runtime");
  expect(screen.queryByText("Agent finished")).toBeNull();
  // The one-line row leaves out answers that cannot be given. Pressing it expands the full row,
  // where the button is present but disabled.
  await press("Approval needed");
  expect(button(APPROVE).getAttribute("aria-disabled")).toBe("true");
});

test("a failed refresh keeps the saved items and explains why they cannot be answered", async () => {
  const list = vi.fn(async () => [approval("a")]);
  const respond = vi.fn();
  // The empty array is never listed, since the list in the second argument replaces the default.
  await load([], { list, respond });
  render(<NotificationPanel />);
  list.mockRejectedValueOnce(new Error("Server error."));
  // The refresh is expected to reject, so the expectation runs inside act: the rejection is caught
  // and the panel has taken in the failure before the next line.
  await act(() => expect(refreshActionableNotifications()).rejects.toThrow("Server error."));
  screen.getByText("Notifications could not be refreshed. Saved items are shown.");
  await press(APPROVE);
  expect(respond).not.toHaveBeenCalled();

  // A 403 differs from the ordinary failure above: the saved items disappear together with their
  // buttons.
  list.mockRejectedValueOnce({ status: 403 });
  await act(() => expect(refreshActionableNotifications()).rejects.toEqual({ status: 403 }));
  screen.getByText("Access to account notifications was denied.");
  expect(screen.queryByRole("button", { name: APPROVE })).toBeNull();
});

test.each<[NotificationSelection, string]>([
  [{ attention: "needs-you" }, "ask"],
  [{ attention: "important" }, "ask run"],
  [{ unreadOnly: true, hideRunResults: true }, "ask"],
  [{ attention: "updates" }, "r1 r10 r2 r3 r4 r5 r6 r7 r8 r9 run"],
  [{ applicationFilter: { kind: "apps", applicationIds: ["app.zanvo-code"] }, limit: 2 }, "r0 r1"],
])("%j lists %s", async (selection, ids) => {
  // Gives r0 to r10 with readAt from 1 to 11. "updates" keeps ten read ones, so r0, read first,
  // drops out, while the unread "run" stays on top of the ten. "ask" is read too, yet passes
  // unreadOnly because it still needs the user.
  const read = Array.from({ length: 11 }, (_, index) =>
    notice(`r${index}`, { state: "read", readAt: index + 1 }),
  );
  await load([
    approval("ask", { state: "read" }),
    notice("run", { resourceKind: "workflow-run" }),
    ...read,
  ]);
  expect(
    selectNotifications([], getActionableNotificationCenterSnapshot(), selection).map(
      ({ id }) => id,
    ),
  ).toEqual(ids.split(" "));
});

// "constructor" is a name that plain objects inherit, so a careless table lookup by kind would
// find a function instead of nothing. The link "zanvo:/focus" names no page: a run falls back to
// the list of runs, a session opens nothing.
test.each([
  ["project", null, "/projects/p1/overview"],
  ["workspace", null, "/workspaces/p1/overview"],
  ["session", "zanvo:/focus", null],
  ["workflow-run", "zanvo:/focus", "/flow/runs"],
  ["constructor", null, null],
  ["human-task", "zanvocode:///flow/runs/wdef_1/wrun_1", "zanvocode:///flow/runs/wdef_1/wrun_1"],
])("a %s with the link %s opens %s", (resourceKind, link, route) => {
  expect(notificationOpenRoute({ resourceKind, resourceId: "p1" }, link)).toBe(route);
});

// Two ids lead to one request. Encoding turns the slashes into %2F and keeps the longer id within
// one path segment, but it leaves ".." as it is, and a URL would resolve that to the parent path,
// so no request may be made for it.
test("a run id cannot lead the lookup to another endpoint", async () => {
  const answer = vi.fn((_path: string) => Response.json({}));
  setTestHost({ answer });
  for (const resourceId of ["..", "../../../v1/kv"]) {
    await resolveNotificationRoute({ resourceKind: "workflow-run", resourceId }, null);
  }
  expect(answer.mock.calls.map(([path]) => path)).toEqual([
    "/vnext/workflow/runs/..%2F..%2F..%2Fv1%2Fkv",
  ]);
});
