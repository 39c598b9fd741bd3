/** Picks the workflow run to announce and derives what its toast shows. */
import { createStore } from "@zanvo/zoda/lib/store";
import { runStatus } from "@zanvo/zoda/sessionMarks/feed/feedSources";
import { type RunToastStep, stepsOfRun } from "./runSteps";
import {
  isRunGoingOn,
  type ShiftDrawerRun,
  type ShiftRunAttempt,
  type ShiftRunNode,
} from "./shiftDrawerFlow";

export const TOAST_CHANNEL = "zanvo-shift:toast";
export const TOAST_LINGER_MS = 4000;

const MAX_SHOWN_STEPS = 6;
const HEAD_HEIGHT = 58;
const STEP_HEIGHT = 24;
const MORE_STEPS_HEIGHT = 20;

export type RunToastState = "running" | "done" | "failed" | "needs-you";

export interface RunToastSteps {
  readonly steps: readonly RunToastStep[];
  /** How many steps are not shown, before and after. */
  readonly moreSteps: number;
}

export const toastTitle: Readonly<Record<RunToastState, (name: string) => string>> = {
  running: (name) => `${name} started`,
  done: (name) => `${name} finished`,
  failed: (name) => `${name} failed`,
  "needs-you": (name) => `${name} needs you`,
};

export function toastState(run: ShiftDrawerRun): RunToastState {
  if (isRunGoingOn(run)) return /human|approval|waiting/i.test(run.state) ? "needs-you" : "running";
  return runStatus(run) === "succeeded" ? "done" : "failed";
}

/** The shown steps begin at the first active or failed one, as far as the run's length allows. */
export function toastSteps(
  nodes: readonly ShiftRunNode[],
  attempts: readonly ShiftRunAttempt[],
): RunToastSteps {
  const all = stepsOfRun(nodes, attempts);
  const current = all.findIndex(({ status }) => status === "active" || status === "failed");
  const start = Math.max(0, Math.min(current, all.length - MAX_SHOWN_STEPS));
  const steps = all.slice(start, start + MAX_SHOWN_STEPS);
  return { steps, moreSteps: all.length - steps.length };
}

export function toastHeight({ steps, moreSteps }: RunToastSteps): number {
  return HEAD_HEIGHT + steps.length * STEP_HEIGHT + (moreSteps ? MORE_STEPS_HEIGHT : 0);
}

/** The newest unseen run that the user did not start. Adds every run to `seen`. */
export function runToAnnounce(
  runs: readonly ShiftDrawerRun[],
  seen: Set<string>,
  since: number,
): ShiftDrawerRun | null {
  let newest: ShiftDrawerRun | null = null;
  for (const run of runs.filter(({ runId }) => !seen.has(runId))) {
    seen.add(run.runId);
    if (run.startedByUser || run.createdAt < since) continue;
    if (!newest || run.createdAt > newest.createdAt) newest = run;
  }
  return newest;
}

const toastShown = createStore(false);

export const setRunToastShown = toastShown.set;
export const getRunToastShown = toastShown.getSnapshot;
export const subscribeRunToastShown = toastShown.subscribe;
