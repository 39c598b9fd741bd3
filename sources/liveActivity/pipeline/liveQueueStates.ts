/** Tells unfinished work from finished work across the live queue's sources. */
import type { Session } from "@zanvo/zoda/records/session";

/**
 * Matching is exact, case included, so a state that is missing here counts as unfinished work.
 */
const TERMINAL_STATES: ReadonlySet<string> = new Set([
  "completed",
  "succeeded",
  "success",
  "failed",
  "canceled",
  "cancelled",
  "timedout",
  "timed-out",
  "skipped",
  "interrupted",
  "achieved",
  "verified",
  "done",
  "superseded",
]);

export function isUnfinished(work: {
  readonly state?: string | null;
  readonly finishedAt?: number | null;
}): boolean {
  // A numeric finishedAt, even 0, ends the work whatever its state says. An absent state is looked
  // up as "", which the set lacks, so that work stays unfinished.
  return typeof work.finishedAt !== "number" && !TERMINAL_STATES.has(work.state ?? "");
}

export function isSessionTurnRunning(session: Pick<Session, "turnInFlight" | "thinking">): boolean {
  return session.turnInFlight === true || session.thinking === true;
}

export function isQueueEligibleSession({ kind, archived }: Session): boolean {
  return kind !== "imported" && kind !== "workflow-run" && !archived;
}
