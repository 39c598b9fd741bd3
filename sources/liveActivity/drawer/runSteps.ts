/** Derives the status of a workflow run's steps from their attempts. */
import { runStatus } from "@zanvo/zoda/sessionMarks/feed/feedSources";
import type { ShiftRunAttempt, ShiftRunNode } from "./shiftDrawerFlow";

export interface RunToastStep {
  readonly id: string;
  readonly label: string;
  readonly status: "pending" | "active" | "done" | "failed";
}

export interface StepProgress {
  readonly done: number;
  readonly total: number;
}

/**
 * Matches anywhere in the state, so "retry-scheduled" counts as active as well.
 */
const ACTIVE_WORDS = /running|active|started|starting|scheduled|pending|queued|waiting/i;

/** One step for each node, judged by the node's latest attempt. */
export function stepsOfRun(
  nodes: readonly ShiftRunNode[],
  attempts: readonly ShiftRunAttempt[],
): RunToastStep[] {
  const latest = new Map<string, ShiftRunAttempt>();
  for (const attempt of attempts) {
    const held = latest.get(attempt.nodeId);
    // The attempts may come in any order. On equal numbers the later entry wins.
    if (!held || attempt.attemptNumber >= held.attemptNumber) latest.set(attempt.nodeId, attempt);
  }
  return nodes.map(({ id, name }) => ({
    id,
    label: name?.trim() || id,
    status: stepStatus(latest.get(id)),
  }));
}

export function stepProgress(
  nodes: readonly ShiftRunNode[],
  attempts: readonly ShiftRunAttempt[],
): StepProgress | null {
  // A run without nodes has no progress, rather than 0 of 0, and `loadProgress` leaves it out.
  if (nodes.length === 0) return null;
  const done = stepsOfRun(nodes, attempts).filter(({ status }) => status === "done");
  return { done: done.length, total: nodes.length };
}

/**
 * The order of the checks matters: a step without an attempt is pending, an unsuccessful one is
 * failed whatever words its state contains, and only then do the active words tell "running" from
 * "completed".
 */
function stepStatus(attempt: ShiftRunAttempt | undefined): RunToastStep["status"] {
  if (!attempt) return "pending";
  if (runStatus(attempt) !== "succeeded") return "failed";
  return ACTIVE_WORDS.test(attempt.state) ? "active" : "done";
}
