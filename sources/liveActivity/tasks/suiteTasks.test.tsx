/*
 * Drives the provider through its readers with mocked reads, and checks which projects are read,
 * what is kept and what is dropped. `renderReader` mounts a hook inside a host and a provider and
 * lets the first load settle; the tests then send events, reload, or change the connection,
 * account or project list. Reads held open by `deferred` finish late on purpose, to show that
 * stale results do not land. Mocks and connection state live outside the components, so they are
 * set again before each test.
 */
import { act, fireEvent, renderHook, screen, waitFor } from "@testing-library/react";
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import {
  emitControlInvalidation,
  setControlRealtimeConnected,
} from "@zanvo/zoda/realtime/controlInvalidation";
import { fetchProjectProgressSnapshot } from "@zanvo/zoda/sync/apiProjectIntelligence";
import { fetchProjectIntelligenceExecutionProgress } from "@zanvo/zoda/sync/apiProjectIntelligenceExecutionProgress";
import { deferred } from "@zanvo/zoda/testing/deferred";
import type { ReactNode } from "react";
import { beforeEach, expect, test, vi } from "vitest";
import { useShiftDrawerPiFacts } from "../drawer/piFacts";
import { progressSnapshot, workItem } from "../testing/workFixtures";
import { IntelligenceLiveWorkSidebar } from "./liveWorkSidebar";
import { mapSidebarSources } from "./suiteProjectReads";
import { useSuiteProjectProgress, useSuiteTaskQueue } from "./suiteTaskHooks";
import { SuiteTasksProvider, type SuiteTasksProviderProps } from "./suiteTasksProvider";

vi.mock("@zanvo/zoda/sync/apiProjectIntelligence", () => ({
  fetchProjectProgressSnapshot: vi.fn(),
  fetchProjectIntelligenceCurrentRecords: async () => [],
}));
// Without a factory, the module's functions become mocks that return undefined; `beforeEach` gives
// the one used here its result.
vi.mock("@zanvo/zoda/sync/apiProjectIntelligenceExecutionProgress");

const readSnapshot = vi.mocked(fetchProjectProgressSnapshot);
const readExecution = vi.mocked(fetchProjectIntelligenceExecutionProgress);
const PROJECTS = [
  { id: "p1", title: "Site" },
  { id: "p2", title: "App" },
];

const overviewAt = (snapshotAtUtc: string) => ({
  projectId: "p1",
  snapshotAtUtc,
  attempts: [],
  truncated: false,
});
const readProjects = () => readSnapshot.mock.calls.map(([projectId]) => projectId);
/** The mocked reads resolve in microtasks, all of which run before this resolves. */
const settle = (action: () => unknown = () => undefined) => act(async () => void (await action()));

async function renderReader<Result>(
  useReader: () => Result,
  props: Partial<SuiteTasksProviderProps> = {},
) {
  const host = setTestHost();
  // `props` is read at every render of the wrapper, so a test may change a field of the object it
  // passed and call `rerender`. Inline children replace spread ones, which is why `props.children`
  // is placed again.
  const wrapper = ({ children }: { children: ReactNode }) => (
    <ZanvoZodaHostProvider host={host}>
      <SuiteTasksProvider projects={PROJECTS} accountId="account-1" enabled {...props}>
        {children}
        {props.children}
      </SuiteTasksProvider>
    </ZanvoZodaHostProvider>
  );
  const rendered = renderHook(useReader, { wrapper });
  await settle();
  return { ...rendered, host };
}

beforeEach(() => {
  setControlRealtimeConnected(true);
  // Each project holds one open task and one archived one, so `old` must not show up among the
  // items.
  readSnapshot.mockReset().mockImplementation(async (projectId) =>
    progressSnapshot({
      projectId,
      workItems: [workItem(`${projectId}-task`), workItem("old", { archived: true })],
    }),
  );
  readExecution.mockReset().mockResolvedValue(overviewAt("2025-05-01T10:00:00Z"));
});

test.each<[string, Parameters<typeof useSuiteTaskQueue>, string[]]>([
  ["null", [null], ["p1", "p2"]],
  ["one project", ["p2"], ["p2"]],
  ["an empty id", [""], []],
  ["no id", [], []],
  ["a pending focus", [null, true], []],
  ["observe-only", [null, false, { observeOnly: true }], []],
])("a reader with %s loads only what it focuses on", async (_title, args, projects) => {
  const { result } = await renderReader(() => useSuiteTaskQueue(...args));
  expect(readProjects()).toEqual(projects);
  expect(result.current.items.map(({ id }) => id)).toEqual(projects.map((id) => `${id}-task`));
});

test.each([
  [{ enabled: false }, { state: "unavailable", coverage: { kind: "disabled" } }],
  [{ accountId: "other" }, { state: "unavailable", coverage: { kind: "unknown" } }],
  [{ isDataReady: false }, { state: "loading", coverage: { kind: "projects" } }],
])("a provider with %j loads nothing", async (props, observation) => {
  const { result } = await renderReader(() => useSuiteTaskQueue("p1"), props);
  // An explicit reload must not get past the block either.
  await settle(result.current.reload);
  expect(readProjects()).toEqual([]);
  expect(result.current).toMatchObject({ loaded: false, observations: [observation] });
});

test("only events for the account and a focused project reload, and a burst reloads once more", async () => {
  await renderReader(() => useSuiteTaskQueue("p1"));
  const emit = (fields: object) =>
    settle(() => emitControlInvalidation({ topic: "project-progress", ...fields }));
  // Neither event matches: this one names a project without a reader, the next another account.
  // The count stays at the single read from mounting.
  await emit({ projectId: "p2" });
  await emit({ topic: "all", accountId: "other" });
  expect(readProjects()).toHaveLength(1);

  const slow = deferred<ReturnType<typeof progressSnapshot>>();
  readSnapshot.mockReturnValueOnce(slow.promise);
  // All three events match, but only one read runs while `slow` is open, and the rest fold into
  // one follow-up. The total ends at 3 reads, where a read per event would make 4.
  for (const fields of [{ topic: "all", projectId: "p2" }, { projectId: "p1" }, {}])
    await emit(fields);
  expect(readProjects()).toHaveLength(2);
  await settle(() => slow.resolve(progressSnapshot()));
  expect(readProjects()).toHaveLength(3);
});

test("an older snapshot or overview never replaces a newer one", async () => {
  const { result } = await renderReader(() => useSuiteProjectProgress("p1"));
  const { snapshot, execution } = result.current;
  readSnapshot.mockResolvedValue(progressSnapshot({ projectionRevision: 0 }));
  // With its offset this is 09:00 UTC, an hour before the overview already held, though as text it
  // sorts later. The times have to be compared as instants.
  readExecution.mockResolvedValue(overviewAt("2025-05-01T11:00:00+02:00"));
  await settle(result.current.reload);
  expect(result.current.snapshot).toBe(snapshot);
  expect(result.current.execution).toBe(execution);
});

// A 500 on the execution read becomes null, so the project still loads and only its execution is
// marked `unavailable`. A 403 is thrown on and fails the whole read: the project reports an error
// and loses its execution, while the snapshot from the first load stays.
test.each([
  [500, { error: false, execution: { taskSafetyCoverage: "unavailable" } }],
  [403, { error: true, execution: null }],
])("an execution read that fails with %i keeps the snapshot", async (status, expected) => {
  const { result } = await renderReader(() => useSuiteProjectProgress("p1"));
  readExecution.mockRejectedValue(Object.assign(new Error("Refused."), { status }));
  await settle(result.current.reload);
  expect(result.current).toMatchObject({ ...expected, snapshot: { projectId: "p1" } });
});

test("a lost connection drops the load in flight and leaves predictions unconfirmed until the next", async () => {
  const { result } = await renderReader(() => useSuiteProjectProgress("p1"));
  const late = deferred<ReturnType<typeof progressSnapshot>>();
  readSnapshot.mockReturnValueOnce(late.promise);
  // `void` keeps `settle` from waiting for a reload that cannot finish before `late` resolves.
  await settle(() => void result.current.reload?.());
  await settle(() => setControlRealtimeConnected(false));
  // Revision 9 is newer than the 1 already held, so comparing revisions would not reject it. It
  // has to be dropped because the connection was lost after the read began.
  await settle(() => late.resolve(progressSnapshot({ projectionRevision: 9 })));
  expect(result.current).toMatchObject({
    snapshot: { projectionRevision: 1 },
    execution: { taskSafetyCoverage: "unavailable" },
  });
  await settle(() => setControlRealtimeConnected(true));
  expect(result.current.execution).not.toHaveProperty("taskSafetyCoverage");
});

test("a new account epoch hides the work at once, drops the load in flight and loads again", async () => {
  const { result, host } = await renderReader(() => useSuiteTaskQueue("p1"));
  const [late, next] = [
    deferred<ReturnType<typeof progressSnapshot>>(),
    deferred<ReturnType<typeof progressSnapshot>>(),
  ];
  // The first promise goes to the reload, the second to the load that the new epoch starts.
  // Holding `next` open leaves time to see the empty state.
  readSnapshot.mockReturnValueOnce(late.promise).mockReturnValueOnce(next.promise);
  await settle(() => void result.current.reload?.());
  await settle(() => host.store.getSnapshot().clearAccountData());
  expect(result.current).toMatchObject({ items: [], loaded: false });
  await settle(() => next.resolve(progressSnapshot({ workItems: [workItem("new")] })));
  await settle(() => late.resolve(progressSnapshot({ workItems: [workItem("late")] })));
  expect(result.current.items).toMatchObject([{ id: "new" }]);
});

test("a removed project disappears at once, and its load in flight is dropped", async () => {
  const props = { projects: PROJECTS };
  const { result, rerender } = await renderReader(() => useSuiteTaskQueue(null), props);
  const late = deferred<ReturnType<typeof progressSnapshot>>();
  readSnapshot.mockReturnValueOnce(late.promise);
  await settle(() => void result.current.reload?.());
  props.projects = PROJECTS.slice(1);
  await settle(rerender);
  // If this failure still counted for `p1`, `error` would be true, because a null focus reports
  // any project's failure.
  await settle(() => late.reject(new Error("No such project.")));
  expect(result.current).toMatchObject({ error: false, items: [{ id: "p2-task" }] });
});

test("the sidebar offers a retry after a failure, and the drawer's facts follow what it loads", async () => {
  // This read succeeds but belongs to another account, which `readProjectWork` treats as a failed
  // read.
  readSnapshot.mockResolvedValueOnce(progressSnapshot({ accountId: "other" }));
  const children = <IntelligenceLiveWorkSidebar projectId="p1" onOpen={() => undefined} />;
  const { result } = await renderReader(useShiftDrawerPiFacts, { children });
  expect(result.current.size).toBe(0);

  fireEvent.click(screen.getByRole("button", { name: "Retry tasks" }));
  await screen.findByRole("button", { name: "Open p1-task" });
  expect(screen.queryByText("Retry tasks")).toBeNull();
  const facts = result.current;
  expect([...facts.keys()]).toEqual(["pi:p1:p1-task"]);
  await settle(() => emitControlInvalidation({ topic: "all" }));
  // The failed read, the retry and the event make three.
  expect(readProjects()).toHaveLength(3);
  // The event brought equal data, so the very same map must remain; an equal copy would look like
  // a change to readers that compare by reference.
  expect(result.current).toBe(facts);
});

test("four sources load at a time, and the results keep their order", async () => {
  const loads = Array.from({ length: 6 }, () => deferred<number>());
  const load = vi.fn((source: (typeof loads)[number]) => source.promise);
  const results = mapSidebarSources(loads, load);
  // Each of the four workers runs up to its first `await` at once, so the calls can be counted
  // without waiting.
  expect(load).toHaveBeenCalledTimes(4);
  loads[3]?.resolve(3);
  await waitFor(() => expect(load).toHaveBeenCalledTimes(5));
  // Source 3 finished first, yet its result must stay at index 3. Resolving it again here has no
  // effect, since a promise settles once.
  for (const [index, { resolve }] of loads.entries()) resolve(index);
  expect(await results).toEqual([0, 1, 2, 3, 4, 5]);
});
