/*
 * Tests what the drawer derives from workflow runs: step status, toast state and size, the choice
 * of the run to announce, and the progress hook. The first tests call pure functions with small
 * literal runs. The last one renders the hook inside a context provider and drives it with emitted
 * invalidations.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { useShiftDrawerRunProgress } from "./runProgress";
import { stepsOfRun } from "./runSteps";
import { runToAnnounce, toastHeight, toastState, toastSteps } from "./runToast";
import { ShiftDrawerFlowContext, type ShiftDrawerRun } from "./shiftDrawerFlow";

/**
 * By default a run is unfinished, since it has no `finishedAt`, and was not started by the user.
 */
function run(runId: string, changes: Partial<ShiftDrawerRun> = {}): ShiftDrawerRun {
  return { runId, name: runId, state: "running", createdAt: 10, startedByUser: false, ...changes };
}

test.each([
  ["running", "active"],
  ["starting", "active"],
  ["retry-scheduled", "active"],
  ["interrupted", "failed"],
  ["timed_out", "failed"],
  ["cancelled", "failed"],
  ["completed", "done"],
])("a step whose latest attempt is %s is %s", (state, status) => {
  // The newer attempt comes first, so the result cannot depend on list order. The blank name makes
  // the label fall back to the id.
  const attempts = [
    { nodeId: "a", attemptNumber: 2, state },
    { nodeId: "a", attemptNumber: 1, state: "queued", outcome: "error" },
  ];
  expect(stepsOfRun([{ id: "a", name: " " }], attempts)).toEqual([{ id: "a", label: "a", status }]);
});

// A `finishedAt` of 0 still counts as finished, because any number does.
test.each<[Partial<ShiftDrawerRun>, string]>([
  [{}, "running"],
  [{ state: "awaiting-human-approval" }, "needs-you"],
  [{ state: "completed", finishedAt: 0 }, "done"],
  [{ state: "completed", outcome: "cancelled", finishedAt: 20 }, "failed"],
  [{ state: "interrupted", finishedAt: 20 }, "failed"],
])("the toast of a run %j is %s", (changes, state) => {
  expect(toastState(run("r", changes))).toBe(state);
});

// With step 8 of 10 active, the start is held back to 10 - 6 = 4, which shows steps 4 to 9. The
// height is 58 + 6 * 24 + 20 = 222. Three steps without an active one start at 0 and need no line
// for hidden steps: 58 + 3 * 24 = 130.
test.each([
  [10, "8", "456789", 222],
  [10, "2", "234567", 222],
  [3, "none", "012", 130],
])("of %i steps with step %s active, the toast shows %s", (count, nodeId, shown, height) => {
  const nodes = Array.from({ length: count }, (_, index) => ({ id: String(index) }));
  const toast = toastSteps(nodes, [{ nodeId, attemptNumber: 1, state: "running" }]);
  expect([toast.steps.map(({ id }) => id).join(""), toastHeight(toast)]).toEqual([shown, height]);
});

test("only the newest run that the user did not start is announced, and only once", () => {
  const runs = [
    run("old", { createdAt: 1 }),
    run("first"),
    run("tied"),
    run("mine", { createdAt: 20, startedByUser: true }),
  ];
  const seen = new Set<string>();
  // "old" was created before 5 and "mine" is the user's own. "first" and "tied" share the time 10,
  // and the earlier entry wins a tie.
  expect(runToAnnounce(runs, seen, 5)?.runId).toBe("first");
  // Even "old", which the lower limit would now admit, was marked as seen by the first call.
  expect(runToAnnounce(runs, seen, 0)).toBeNull();
});

test("step progress follows six unfinished runs and reloads on workflow changes", async () => {
  let state = "running";
  const runSteps = vi.fn(async ({ runId }: ShiftDrawerRun) => {
    if (runId === "a") throw new Error("Unavailable.");
    return {
      nodes: runId === "b" ? [] : [{ id: "n" }],
      attempts: [{ nodeId: "n", attemptNumber: 1, state }],
    };
  });
  // "finished" is left out, so the six followed runs are a to f. Loading a fails and b has no
  // nodes, which leaves c to f.
  const runs = [run("finished", { finishedAt: 20 }), ...[..."abcdefgh"].map((id) => run(id))];
  const wrapper = ({ children }: { children: ReactNode }) => (
    <ShiftDrawerFlowContext.Provider value={{ runs, queue: [], runSteps }}>
      {children}
    </ShiftDrawerFlowContext.Provider>
  );
  const { result } = renderHook(() => useShiftDrawerRunProgress(runs), { wrapper });
  await waitFor(() => expect([...result.current.keys()]).toEqual([..."cdef"]));

  state = "completed";
  act(() => emitControlInvalidation({ topic: "entities", entityType: "note" }));
  act(() => emitControlInvalidation({ topic: "entities", entityType: "workflow-vnext" }));
  await waitFor(() => expect(result.current.get("c")).toEqual({ done: 1, total: 1 }));
  // Six calls for the first load and six for the workflow change. The "note" change adds none.
  expect(runSteps).toHaveBeenCalledTimes(12);
});
