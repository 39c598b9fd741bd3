/*
 * Renders the whole signed-in app against a test host and checks what the user sees, at narrow and
 * wide window widths. Each test calls mount, which puts session s1 into the host's store before
 * rendering. The test then changes the store, delivers events or navigates, and reads the result
 * from the screen or from the notification and read marker stores. The router, the drawer and the
 * app's active state are shared by the tests, so they are reset before each one.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { setTestHost, type TestHostOptions } from "@zanvo/zoda/host/testing/testHost";
import {
  closeMobileDrawerSheet,
  openMobileDrawerSheet,
} from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import "@zanvo/zoda/liveActivity/pipeline/liveBridge";
import { currentReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { getNotificationCenterSnapshot } from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { deliverSessionNotificationEvent } from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { setAppActive } from "@zanvo/zoda/notifications/testing/appState";
import { router } from "@zanvo/zoda/platform/router";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import type { SessionRow } from "@zanvo/zoda/records/session";
import { getSessionReadMarkers } from "@zanvo/zoda/sessionMarks/readMarkers";
import { openCanonicalAppDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import { beforeEach, expect, test, vi } from "vitest";
import { openSession, openSessionList } from "./navigation";
import { SignedInApp } from "./signedInApp";

// Vitest lifts this call above the imports, so the factory imports the replacement itself. It is
// the same module from which setAppActive comes, so the app sees what the tests set.
vi.mock(
  "@zanvo/zoda/platform/appState",
  () => import("@zanvo/zoda/notifications/testing/appState"),
);
// The rest of the module stays real. Only the hook is replaced, so that mount can choose the
// width.
vi.mock(import("@zanvo/zoda/platform/windowSize"), async (original) => ({
  ...(await original()),
  useWindowSize: vi.fn(),
}));
// With the transcript and the composer empty, the texts and roles that the tests look up come from
// the interface around them.
vi.mock("./transcript/sessionTranscript", () => ({ SessionTranscript: () => null }));
vi.mock("./composer/sessionComposer", () => ({ SessionComposer: () => null }));

/**
 * The promise never settles, so a request through authorizedFetch neither answers nor fails during
 * a test.
 */
const noResponse = () => new Promise<Response>(() => {});
/**
 * Gives each mount an account of its own, and each test's notification events ids that no earlier
 * test has used.
 */
let accounts = 0;

beforeEach(() => {
  router.replace("/");
  closeMobileDrawerSheet();
  setAppActive(true);
});

async function mount(width: number, options: TestHostOptions = {}) {
  vi.mocked(useWindowSize).mockReturnValue({ width, height: 800 });
  accounts += 1;
  const host = setTestHost({ accountId: `account-${accounts}`, ...options });
  const state = () => host.store.getSnapshot();
  // The given fields come last, so they replace the defaults whole: an id addresses another
  // session, and metadata without a title would leave none.
  const updateSession = (fields: Partial<SessionRow>) =>
    act(() =>
      state().applySessions([
        { id: "s1", updatedAt: 1, metadata: { title: "Fix login" }, ...fields },
      ]),
    );
  updateSession({ lastMessageAt: 1 });
  await act(async () => render(<SignedInApp host={host} authorizedFetch={noResponse} />));
  return { host, state, updateSession };
}

const askForApproval = () =>
  act(() =>
    deliverSessionNotificationEvent("s1", {
      id: `event-${accounts}`,
      category: "session.awaitingApproval",
      title: "Run the tests?",
    }),
  );

// The approval belongs to s1, the session that is open. With the pane open too, it counts as read
// at 1440 only.
test.each([
  [390, 1],
  [1000, 1],
  [1440, 0],
])(
  "at width %i with the activity pane open, the open session's approval leaves %i unread",
  async (width, unreadCount) => {
    await mount(width);
    await act(async () => openSession("s1"));
    act(() => openMobileDrawerSheet());
    await askForApproval();
    expect(getNotificationCenterSnapshot().unreadCount).toBe(unreadCount);
  },
);

// Both events are delivered at either width, the approval first. In the narrow window the later
// "Finished" gets no toast beside it.
test.each([
  [390, ["Run the tests?"]],
  [1440, ["Run the tests?", "Finished"]],
])("at width %i, the toasts are %j", async (width, titles) => {
  const { updateSession } = await mount(width);
  updateSession({ id: "s2" });
  await askForApproval();
  const news = { id: `news-${accounts}`, category: "session.completed", title: "Finished" };
  await act(() => deliverSessionNotificationEvent("s2", news));
  const toasts = screen.getAllByRole("status").map(({ textContent }) => textContent);
  expect(toasts).toEqual(titles.map((title) => expect.stringContaining(title)));
});

// Decoded, the ids are a space before two dots and a dot before a tab, which come close to the dot
// segments of a path.
test.each(["%20..", ".%09"])("a link to the session %s does not stop the heartbeat", async (id) => {
  const heartbeats: unknown[] = [];
  await mount(390, {
    answer(path, { body }) {
      if (path.endsWith("/heartbeat")) heartbeats.push(JSON.parse(String(body)).sessionId);
      return Response.json({});
    },
  });
  await act(() => openCanonicalAppDeepLink(`zanvocode://sessions/${id}`, router.push));
  await act(async () => openSession("s1"));
  // Heartbeats are sent in their own time, and earlier ones may name another session, so this
  // waits until the latest names s1.
  await vi.waitFor(() => expect(heartbeats.at(-1)).toBe("s1"));
});

test("a link to a page that this client lacks opens the activity pane beside the session", async () => {
  await mount(1440);
  await act(async () => openSession("s1"));
  await act(() => openCanonicalAppDeepLink("zanvocode://projects/p1/overview", router.push));
  screen.getByRole("complementary", { name: "Activity" });
  // This text would show if the link had taken the place of the open session.
  expect(screen.queryByText("No session is open")).toBeNull();
});

test.each([
  [390, "main"],
  [1440, "navigation"],
])("at width %i, the keyboard begins in the list, with the role %s", async (width, role) => {
  await mount(width);
  // The list is the main landmark where it has the window to itself, and navigation where it
  // stands beside a session.
  expect(document.activeElement).toBe(screen.getByRole(role, { name: "Sessions" }));
});

test("no session is listed by its id while it waits for its key", async () => {
  const { updateSession } = await mount(390);
  updateSession({ id: "locked", metadata: null });
  expect(screen.queryByText("locked")).toBeNull();
  updateSession({ id: "locked", agentState: {}, metadata: { title: "Unlocked" } });
  screen.getByText("Unlocked");
});

test("the arrow keys lead through the sessions, and Tab past them", async () => {
  const { state } = await mount(1440);
  const session = (id: string, lastMessageAt: number) => ({
    id,
    metadata: { title: `Row ${id}` },
    lastMessageAt,
  });
  // With s1's message time of 1, the rows stand in the order a, b, c, "Fix login".
  act(() => state().applySessions([session("a", 9), session("b", 8), session("c", 7)]));
  await act(async () => openSession("b"));
  const rows = [/Row a/, /Row b/, /Row c/, /Fix login/].map((name) =>
    screen.getByRole("button", { name }),
  );
  // Tab stops at the first row and at the open session b. The other two can be reached by arrow
  // keys only.
  expect(rows.map(({ tabIndex }) => tabIndex)).toEqual([0, 0, -1, -1]);
  rows[1]?.focus();
  const press = (key: string) => fireEvent.keyDown(document.activeElement ?? document, { key });
  // From b the keys lead to c and to "Fix login". The third press down finds no further row and
  // stays there, so the press up ends on c. Wrapping round to the first row would end elsewhere.
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown", "ArrowUp"]) press(key);
  expect(document.activeElement).toBe(rows[2]);
});

test("on a narrow window the list comes back where the user left it", async () => {
  const { state } = await mount(390);
  const rows = Array.from({ length: 60 }, (_, index) => ({
    id: `row${index}`,
    metadata: { title: `Row ${index}` },
    lastMessageAt: 100 - index,
  }));
  act(() => state().applySessions(rows));
  // Climbs from the first row to the nearest ancestor that scrolls. It is looked up anew each
  // time, because the list is gone while a session is open and comes back as new elements.
  const scroller = () => {
    let node = screen.getByText("Row 0").parentElement;
    while (node && getComputedStyle(node).overflowY !== "auto") node = node.parentElement;
    return node ?? document.body;
  };
  scroller().scrollTop = 1600;
  fireEvent.scroll(scroller());
  await act(async () => openSession("s1"));
  expect(screen.queryByText("Row 0")).toBeNull();
  await act(async () => openSessionList());
  expect(scroller().scrollTop).toBe(1600);
  // The rows at the restored position must be there too, not just the offset.
  screen.getByText("Row 32");
});

test("the list marks new messages and a waiting request", async () => {
  const { updateSession } = await mount(390);
  // The message that mount gave s1, at time 1, counts as read from the start.
  screen.getByRole("img", { name: "Read" });
  updateSession({ lastMessageAt: 2 });
  screen.getByRole("img", { name: "Unread" });
  // The session is also thinking, so the waiting request has to win over the sign of work.
  updateSession({ lastMessageAt: 2, thinking: true, agentState: { requests: { r1: {} } } });
  screen.getByText("Needs you");
});

test("the header says in which folder, and on which of several computers, a session runs", async () => {
  const { state, updateSession } = await mount(390);
  act(() =>
    state().applyWorkspaces([
      { id: "w1", title: "shop", cwd: "/south/shop", executionEnvironmentId: "e1" },
    ]),
  );
  const place = { workspaceId: "w1", executionEnvironmentId: "e1" };
  // No machine is in the store yet, so the header shows the folder alone, although the session
  // already names m1.
  updateSession({ ...place, executionTarget: { kind: "registered-machine", machineId: "m1" } });
  await act(async () => openSession("s1"));
  screen.getByText("/south/shop");
  act(() =>
    state().applyMachines(["m1", "m2"].map((id) => ({ id, metadata: { displayName: id } }))),
  );
  screen.getByText("m1 · /south/shop");
  // The session's own path replaces the folder of its workspace.
  updateSession({ metadata: { title: "Fix login", path: "/south/shop/web" } });
  screen.getByText("m1 · /south/shop/web");
});

test("an open session counts as read only while the app is in front", async () => {
  const { updateSession } = await mount(390);
  await act(async () => openSession("s1"));
  act(() => setAppActive(false));
  updateSession({ lastMessageAt: 2 });
  // The message at time 2 came while the app was in the background, so the marker stays at 1 until
  // the app is in front again.
  expect(getSessionReadMarkers()).toEqual({ s1: 1 });
  await act(async () => setAppActive(true));
  expect(getSessionReadMarkers()).toEqual({ s1: 2 });
});

test("a session that could not be loaded stays unread", async () => {
  const { host, state, updateSession } = await mount(390);
  updateSession({ lastMessageAt: 2 });
  act(() => {
    // The failure has to be reported with the value that began the load. It happens before s1 is
    // opened, so opening finds the failed state even though the store holds a row for s1.
    const load = state().beginResourceLoad("sessions", currentReadOwnerScope(host));
    state().failResourceLoad("sessions", new Error("Offline."), load);
  });
  await act(async () => openSession("s1"));
  screen.getByText("This session could not be loaded");
  expect(getSessionReadMarkers()).toEqual({ s1: 1 });
});
