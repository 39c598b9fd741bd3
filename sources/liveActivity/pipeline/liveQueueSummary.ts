/** Counts the live queue, and declines to when a row may be a duplicate or a source is incomplete. */
import type { LiveQueueBucket, LiveQueueRow, QueueSourceObservation } from "./liveQueueTypes";

type SourceState = Pick<QueueSourceObservation, "enabled" | "state" | "complete" | "coverage">;

export function liveQueueAggregateComplete(
  rows: readonly LiveQueueRow[],
  sources: readonly SourceState[] = [],
): boolean {
  // Both checks pass on empty lists, so no rows and no sources count as complete.
  return rows.every((row) => !row.sourceIntegrity) && sources.every(isSound);
}

export function liveQueueRunningCount(
  rows: readonly LiveQueueRow[],
  sources: readonly SourceState[] = [],
): number | null {
  // Null means the number is unknown, which callers must keep apart from a true 0.
  return liveQueueAggregateComplete(rows, sources) ? inBucket(rows, "Running").length : null;
}

export function liveQueueSummary(rows: readonly LiveQueueRow[], partial: boolean): string {
  // No sources are passed here, so an incomplete source can change the text through `partial`
  // alone.
  return !partial && liveQueueAggregateComplete(rows) ? countedSummary(rows) : vagueSummary(rows);
}

function countedSummary(rows: readonly LiveQueueRow[]): string {
  const count = (bucket: LiveQueueBucket): number => inBucket(rows, bucket).length;
  const [running] = inBucket(rows, "Running");
  // The first bucket with rows wins: 2 Running and 3 Needs you rows give "2 running" and the first
  // running label, without the 3.
  if (running) return `${count("Running")} running · ${running.label}`;
  if (count("Needs you")) return `Needs you · ${count("Needs you")} waiting`;
  if (count("Next")) return `Queue · ${count("Next")} next`;
  if (count("Other")) return `Queue · ${count("Other")} other`;
  // An empty queue ends here too, as "Idle · 0 planned".
  return `Idle · ${count("Planned")} planned`;
}

function vagueSummary(rows: readonly LiveQueueRow[]): string {
  const urgent = inBucket(rows, "Running")[0] ?? inBucket(rows, "Needs you")[0];
  const lead = urgent ?? rows[0];
  if (!lead) return "Queue · no known work";
  return `${urgent?.bucket ?? "Queue"} · count unknown · ${lead.label}`;
}

function isSound({ enabled, state, complete, coverage }: SourceState): boolean {
  // A disabled source cannot spoil the count. An enabled one must cover the whole account: a
  // complete read of some projects still fails.
  return !enabled || (state === "ready" && complete && coverage?.kind === "account");
}

function inBucket(rows: readonly LiveQueueRow[], bucket: LiveQueueBucket): LiveQueueRow[] {
  return rows.filter((row) => row.bucket === bucket);
}
