/** The activity queue: what waits, runs or is queued now, then what finished. */
import { lookUp } from "@zanvo/zoda/lib/records";
import {
  type ActivityCiRun,
  type ActivityFact,
  type ActivityLiveRow,
  type ActivityProgress,
  type ActivityTask,
  type ActivityWorkflowRun,
  type LiveRowKind,
  liveRowKind,
  type RunEndStatus,
  runStatus,
  withoutRunMirrors,
} from "./feedSources";

/**
 * The cap applies to finished runs, tasks and CI runs together, after sorting; active rows are not
 * limited.
 */
export const FINISHED_RUNS_LISTED = 50;

export type ActivityQueueStatus = "needs-you" | "running" | "queued" | RunEndStatus;

/**
 * Which ids are filled depends on the source: a finished run gives only a project, a CI run only a
 * workspace, a finished task both.
 */
export interface ActivityScope {
  readonly projectId?: string | null;
  readonly workspaceId?: string | null;
}

export interface ActivityQueueRow {
  readonly id: string;
  /**
   * Sessions are excluded because `liveRow` drops them.
   */
  readonly kind: Exclude<LiveRowKind, "session"> | "ci";
  readonly label: string;
  readonly plainLabel?: string;
  readonly status: ActivityQueueStatus;
  /** The finish time; null while the row is active. */
  readonly at: number | null;
  readonly scope: ActivityScope;
  readonly progress: ActivityProgress | null;
  readonly estimate?: ActivityFact["estimate"];
  readonly attentionLabel?: string | null;
  /**
   * The record the row was built from, tagged so that a reader can narrow it by `type`.
   */
  readonly source:
    | { readonly type: "live"; readonly row: ActivityLiveRow }
    | { readonly type: "ci"; readonly run: ActivityCiRun }
    | { readonly type: "run"; readonly run: ActivityWorkflowRun }
    | { readonly type: "task"; readonly task: ActivityTask };
}

export interface ActivityQueueInput {
  readonly live: readonly ActivityLiveRow[];
  readonly runs: readonly ActivityWorkflowRun[];
  readonly tasks: readonly ActivityTask[];
  readonly ci?: readonly ActivityCiRun[];
  /** By workflow run id. */
  readonly steps?: ReadonlyMap<string, ActivityProgress>;
  /** By live row id. */
  readonly facts?: ReadonlyMap<string, ActivityFact>;
}

export const queueStatusLabel: Readonly<Record<ActivityQueueStatus, string>> = {
  "needs-you": "Needs you",
  running: "Running",
  queued: "Queued",
  succeeded: "Succeeded",
  failed: "Failed",
  cancelled: "Cancelled",
};

/**
 * This is both the display order of the active groups and, through `hasCiFinished`, the definition
 * of which CI statuses are still active.
 */
const ACTIVE_ORDER: readonly ActivityQueueStatus[] = ["needs-you", "running", "queued"];

/**
 * A skipped run is shown as cancelled. A status not listed here becomes "queued" in `ciStatus`, so
 * it counts as active.
 */
const CI_STATUSES: Readonly<Record<string, ActivityQueueStatus>> = {
  running: "running",
  waiting: "needs-you",
  succeeded: "succeeded",
  failed: "failed",
  cancelled: "cancelled",
  skipped: "cancelled",
};

export function queueRows(input: ActivityQueueInput): ActivityQueueRow[] {
  // The builders return null for a record that gets no row, and `?? []` makes `flatMap` drop it.
  const rows = [
    ...input.live.flatMap((row) => liveRow(row, input) ?? []),
    ...input.runs.flatMap((run) => finishedRunRow(run) ?? []),
    ...withoutRunMirrors(input.tasks).flatMap((task) => finishedTaskRow(task) ?? []),
    ...(input.ci ?? []).map(ciRow),
  ];
  // Active rows are picked by status but finished ones by `at`, so the two must agree: an active
  // status with a finish time would be listed twice. Within one status the input order stays, live
  // rows before CI runs.
  const active = ACTIVE_ORDER.flatMap((status) => rows.filter((row) => row.status === status));
  const finished = rows.filter(isFinished).sort((left, right) => (right.at ?? 0) - (left.at ?? 0));
  return [...active, ...finished.slice(0, FINISHED_RUNS_LISTED)];
}

/**
 * The comparison is with null, not truthiness, because a finished CI run without a readable date
 * has the time 0.
 */
export function isFinished(row: ActivityQueueRow): boolean {
  return row.at !== null;
}

/** How many of the rows hidden behind the first `shown` are newer than `seenAt`. */
export function unseenBeyond(
  rows: readonly { readonly at?: number | null }[],
  shown: number,
  seenAt: number,
): number {
  // A missing time counts as 0, so active rows do not add to the count. With times null, 150, 120
  // and 90, `shown` 2 and `seenAt` 100, only 120 counts and the result is 1.
  return rows.slice(shown).filter((row) => (row.at ?? 0) > seenAt).length;
}

export function projectForScope<
  Workspace extends { readonly id: string; readonly projectId?: string | null },
>(scope: ActivityScope, workspaces: readonly Workspace[]): Workspace | null {
  const own = workspaces.find(({ id }) => id === scope.workspaceId);
  // The scope's own workspace wins. If it is absent or unknown, the first listed workspace of the
  // same project stands in; without a project id the result is null.
  if (own || !scope.projectId) return own ?? null;
  return workspaces.find(({ projectId }) => projectId === scope.projectId) ?? null;
}

function liveRow(row: ActivityLiveRow, input: ActivityQueueInput): ActivityQueueRow | null {
  const kind = liveRowKind(row);
  const status = liveStatus(row);
  if (kind === "session" || !status) return null;
  const fact = input.facts?.get(row.id);
  // A task with a fact takes its progress from the fact alone, even if that is null. Other rows
  // prefer their own progress and use the fact's to fill a gap.
  const ownProgress = kind === "task" && fact ? null : sourceProgress(row, input);
  // The prefix in each builder's id keeps rows apart when a live row, run, task and CI run share
  // an id.
  return {
    id: `live:${row.id}`,
    kind,
    label: row.label,
    ...(fact?.title && { plainLabel: fact.title }),
    status,
    at: null,
    scope: liveScope(row),
    progress: ownProgress ?? fact?.progress ?? null,
    estimate: fact?.estimate ?? null,
    attentionLabel: fact?.attentionLabel ?? null,
    source: { type: "live", row },
  };
}

function liveStatus({ bucket, sourceLabel }: ActivityLiveRow): ActivityQueueStatus | null {
  if (bucket === "Needs you") return "needs-you";
  if (bucket === "Running") return "running";
  // A "PI task" that is next gets no status, and neither does a row in any other bucket, so
  // `liveRow` leaves both out.
  return bucket === "Next" && sourceLabel !== "PI task" ? "queued" : null;
}

function liveScope({ source }: ActivityLiveRow): ActivityScope {
  // A workflow run holds its project in a nested scope and yields no workspace; other sources hold
  // both ids directly.
  return source?.kind === "workflow-run"
    ? { projectId: source.scope?.projectId ?? null }
    : { projectId: source?.projectId ?? null, workspaceId: source?.workspaceId ?? null };
}

function sourceProgress(
  { source }: ActivityLiveRow,
  { steps, tasks }: ActivityQueueInput,
): ActivityProgress | null {
  // A row with a run id relies on `steps` alone: if the map has no entry, the tasks are not
  // searched.
  if (source?.runId) return steps?.get(source.runId) ?? null;
  const task = source?.jobId ? tasks.find(({ id }) => id === source.jobId) : undefined;
  // A missing or zero total gives no progress, which avoids showing 0 of 0. A total of 8 without a
  // current value gives 0 of 8.
  if (!task?.progressTotal) return null;
  return { done: task.progressCurrent ?? 0, total: task.progressTotal };
}

function finishedRunRow(run: ActivityWorkflowRun): ActivityQueueRow | null {
  // A run without a numeric finish time gets no row here; while it is active it can appear only
  // through the live rows.
  if (typeof run.finishedAt !== "number") return null;
  return {
    id: `run:${run.runId}`,
    kind: "flow",
    label: run.name,
    status: runStatus(run),
    at: run.finishedAt,
    scope: { projectId: run.projectId ?? null },
    progress: null,
    source: { type: "run", run },
  };
}

function finishedTaskRow(task: ActivityTask): ActivityQueueRow | null {
  if (typeof task.finishedAt !== "number") return null;
  return {
    id: `task:${task.id}`,
    kind: "job",
    label: task.title,
    status: runStatus(task),
    at: task.finishedAt,
    scope: { projectId: task.projectId ?? null, workspaceId: task.workspaceId ?? null },
    progress: null,
    source: { type: "task", task },
  };
}

/**
 * Unlike runs and tasks, CI runs have no live row builder, so this one makes both active and
 * finished rows. Jobs that failed or were skipped count as done: two succeeded, one skipped and
 * two running give 3 of 5.
 */
function ciRow(run: ActivityCiRun): ActivityQueueRow {
  const finished = hasCiFinished(run);
  const { jobs } = run;
  return {
    id: `ci:${run.id}`,
    kind: "ci",
    label: run.name,
    status: ciStatus(run),
    at: finished ? ciFinishTime(run) : null,
    scope: { workspaceId: run.workspaceId ?? null },
    progress:
      finished || jobs.length === 0
        ? null
        : { done: jobs.filter(hasCiFinished).length, total: jobs.length },
    source: { type: "ci", run },
  };
}

function ciStatus({ status }: { readonly status: string }): ActivityQueueStatus {
  return lookUp(CI_STATUSES, status) ?? "queued";
}

function hasCiFinished(runOrJob: { readonly status: string }): boolean {
  return !ACTIVE_ORDER.includes(ciStatus(runOrJob));
}

/** CI services write dates in several forms, so this is not limited to full ISO times. */
function ciFinishTime({ completedAt, startedAt, createdAt }: ActivityCiRun): number {
  // A missing date becomes NaN, as an unreadable one does, so the search moves on from completion
  // to start to creation.
  const times = [completedAt, startedAt, createdAt].map((text) => Date.parse(text ?? ""));
  // The fallback is 0 rather than null so that the row still counts as finished; it then sorts
  // below the dated ones.
  return times.find(Number.isFinite) ?? 0;
}
