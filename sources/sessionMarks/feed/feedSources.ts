/** The records that the activity queue, the feed and the attention list are derived from. */
import { lookUp } from "@zanvo/zoda/lib/records";
import type { BackgroundTask } from "@zanvo/zoda/sync/backgroundTaskRecord";

export interface ActivityProgress {
  readonly done: number;
  readonly total: number;
}

/** Identifies what a live row stands for. Only a workflow run has a `scope`. */
export interface ActivityLiveSource {
  readonly kind?: string;
  readonly runId?: string | null;
  readonly jobId?: string | null;
  readonly sessionId?: string | null;
  readonly workItemId?: string | null;
  readonly projectId?: string | null;
  readonly workspaceId?: string | null;
  readonly scope?: { readonly projectId?: string | null } | null;
}

export interface ActivityLiveRow {
  readonly id: string;
  readonly label: string;
  /** "Zoda session", "Zoda job", "PI task" or "Workflow". */
  readonly sourceLabel: string;
  readonly bucket: "Running" | "Next" | "Needs you" | "Planned" | "Other";
  readonly source?: ActivityLiveSource | null;
  /** The queue's state text, such as "Needs you: approval". */
  readonly state?: string;
}

export interface ActivityWorkflowRun {
  readonly runId: string;
  readonly name: string;
  readonly state: string;
  readonly outcome?: string | null;
  readonly createdAt: number;
  readonly finishedAt?: number | null;
  readonly projectId?: string | null;
}

export type ActivityTask = Pick<BackgroundTask, "id" | "kind" | "title" | "state" | "createdAt"> &
  Partial<BackgroundTask>;

export interface ActivityCiRun {
  readonly id: string;
  readonly name: string;
  readonly status: string;
  readonly completedAt?: string | null;
  readonly startedAt?: string | null;
  readonly createdAt?: string | null;
  readonly workspaceId?: string | null;
  readonly jobs: readonly { readonly status: string }[];
}

/** What project intelligence knows about a live row. */
export interface ActivityFact {
  readonly title?: string | null;
  readonly progress?: ActivityProgress | null;
  readonly estimate?: { readonly etaMs: number | null; readonly costUsd: number | null } | null;
  readonly attentionLabel?: string | null;
}

export type RunEndStatus = "succeeded" | "failed" | "cancelled";
export type LiveRowKind = "flow" | "session" | "task" | "job";

const LIVE_ROW_KINDS: Readonly<Record<string, LiveRowKind>> = {
  Workflow: "flow",
  "Zoda session": "session",
  "PI task": "task",
};

export function liveRowKind(row: ActivityLiveRow): LiveRowKind {
  return lookUp(LIVE_ROW_KINDS, row.sourceLabel) ?? "job";
}

/** How a finished run or task ended. Producers word this freely; an unknown word is a success. */
export function runStatus(run: Pick<ActivityWorkflowRun, "state" | "outcome">): RunEndStatus {
  const words = `${run.outcome ?? ""} ${run.state}`;
  if (/cancel/i.test(words)) return "cancelled";
  return /fail|error|time|interrupt/i.test(words) ? "failed" : "succeeded";
}

/** Drops the tasks that mirror a workflow run: the run itself is listed. */
export function withoutRunMirrors(tasks: readonly ActivityTask[]): ActivityTask[] {
  return tasks.filter((task) => task.kind !== "workflow.run");
}
