/*
 * Loads how far a drawer's unfinished runs have got and keeps that up to date while a component is
 * mounted. The hook picks the runs to follow, and its effect loads their steps through the
 * `runSteps` function of the drawer's context, then again after a relevant invalidation. The ids
 * of the followed runs, joined into one string, decide when the effect starts over. `loadProgress`
 * asks for the runs side by side and drops those without a usable answer, so a missing map entry
 * means that nothing is known about that run.
 */
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { subscribeControlInvalidations } from "@zanvo/zoda/realtime/controlInvalidation";
import { useEffect, useState } from "react";
import { type StepProgress, stepProgress } from "./runSteps";
import {
  isRunGoingOn,
  type ShiftDrawerFlow,
  type ShiftDrawerRun,
  useShiftDrawerFlow,
} from "./shiftDrawerFlow";

export type RunProgress = ReadonlyMap<string, StepProgress>;

const MAX_TRACKED_RUNS = 6;
/**
 * One shared empty map, so that setting it again keeps the same reference and causes no further
 * render.
 */
const NO_PROGRESS: RunProgress = new Map();

/** The step progress of the first unfinished runs by run id, reloaded when the server reports a change. */
export function useShiftDrawerRunProgress(runs: readonly ShiftDrawerRun[]): RunProgress {
  const runSteps = useShiftDrawerFlow()?.runSteps;
  const tracked = runs.filter(isRunGoingOn).slice(0, MAX_TRACKED_RUNS);
  // The effect reads the runs and the loader through this ref, so a new `runs` array with the same
  // ids does not subscribe again.
  const latest = useLatest({ runSteps, tracked });
  // Without a loader the key is empty, which switches loading off just as having no unfinished
  // runs does.
  const trackedKey = runSteps ? tracked.map(({ runId }) => runId).join(" ") : "";
  const [progress, setProgress] = useState(NO_PROGRESS);

  useEffect(() => {
    if (!trackedKey) {
      setProgress(NO_PROGRESS);
      return;
    }
    let ended = false;
    const refresh = async (): Promise<void> => {
      const loaded = await loadProgress(latest.current.tracked, latest.current.runSteps);
      // A load that outlives its effect must not overwrite the progress of the runs followed next.
      if (!ended) setProgress(loaded);
    };
    void refresh();
    const unsubscribe = subscribeControlInvalidations(["entities"], ({ topic, entityType }) => {
      if (topic === "all" || entityType === "workflow-vnext") void refresh();
    });
    return () => {
      ended = true;
      unsubscribe();
    };
  }, [trackedKey, latest]);

  // The state is cleared only after the render, so an empty key hides the old progress at once.
  return trackedKey ? progress : NO_PROGRESS;
}

async function loadProgress(
  runs: readonly ShiftDrawerRun[],
  runSteps: ShiftDrawerFlow["runSteps"],
): Promise<RunProgress> {
  // The async wrapper turns a synchronous throw into a rejection too, and one rejected run leaves
  // the others' results intact.
  const results = await Promise.allSettled(runs.map(async (run) => runSteps?.(run)));
  const byRunId = new Map<string, StepProgress>();
  runs.forEach(({ runId }, index) => {
    const result = results[index];
    const steps = result?.status === "fulfilled" ? result.value : undefined;
    const progress = steps && stepProgress(steps.nodes, steps.attempts);
    if (progress) byRunId.set(runId, progress);
  });
  return byRunId;
}
