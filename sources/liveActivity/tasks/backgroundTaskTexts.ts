/** The labels, sentences and figures of a background task's row. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { lookUp } from "@zanvo/zoda/lib/records";
import {
  type BackgroundTask,
  type BackgroundTaskState,
  isBackgroundTaskActive,
} from "@zanvo/zoda/sync/backgroundTaskRecord";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** How long the server keeps a finished record. */
export const BACKGROUND_TASK_RETENTION_MS = 7 * DAY_MS;

/**
 * Typed as a full record, so a new state does not compile until it has a label.
 */
const STATE_LABELS: Readonly<Record<BackgroundTaskState, string>> = {
  waiting_for_user: "Waiting for you",
  queued: "Queued",
  running: "Running",
  cancelling: "Stopping",
  succeeded: "Succeeded",
  failed: "Failed",
  cancelled: "Stopped",
  interrupted: "Interrupted",
};

/**
 * Takes plain strings, so it also accepts states outside the known set. The error value counts
 * only together with the interrupted state.
 */
export function isInterruptedByRestart(state: string, errorZoda?: string | null): boolean {
  return state === "interrupted" && errorZoda === "daemon_restarted";
}

export function backgroundTaskStateLabel(state: string, errorZoda?: string | null): string {
  if (isInterruptedByRestart(state, errorZoda)) return "Interrupted by restart";
  // An unknown state is shown under its raw name.
  return lookUp(STATE_LABELS, state) ?? state;
}

/**
 * A summary of the task's own takes precedence over the standard sentences. Without one, only
 * waiting for the user, a restart and a queued task that has not started are explained.
 */
export function backgroundTaskDetail(task: BackgroundTask): string | null {
  if (task.summary) return task.summary;
  if (task.state === "waiting_for_user") {
    return task.deepLink
      ? "Waiting for your input. Open this task to continue."
      : "Waiting for your input before work can continue.";
  }
  if (isInterruptedByRestart(task.state, task.errorZoda)) {
    return "The daemon restarted before this work finished.";
  }
  const isUnstarted = task.state === "queued" && task.startedAt == null;
  return isUnstarted ? "Waiting for the producer to start." : null;
}

export function formatBackgroundTaskRetention(
  task: BackgroundTask,
  now = Date.now(),
): string | null {
  // An active task has no retention text even if it carries a finishing time.
  if (isBackgroundTaskActive(task) || task.finishedAt == null) return null;
  const remaining = task.finishedAt + BACKGROUND_TASK_RETENTION_MS - now;
  if (remaining <= 0) return "Eligible for automatic cleanup";
  // Rounding up never understates the time left. With 25 hours remaining this gives 2 days; with
  // exactly 24 it gives 1, and the text changes to "24 more hours".
  const days = Math.ceil(remaining / DAY_MS);
  if (days > 1) return `Retained for ${days} more days`;
  const hours = Math.ceil(remaining / HOUR_MS);
  return hours === 1 ? "Retained for 1 more hour" : `Retained for ${hours} more hours`;
}

/**
 * Ages are rounded down, so 90 seconds read "1m" and 47 hours "1d". An updatedAt ahead of the
 * local clock gives a negative age and reads "now".
 */
export function formatBackgroundTaskAge({ updatedAt }: BackgroundTask, now = Date.now()): string {
  const age = now - updatedAt;
  if (age < MINUTE_MS) return "now";
  if (age < HOUR_MS) return `${Math.floor(age / MINUTE_MS)}m`;
  if (age < DAY_MS) return `${Math.floor(age / HOUR_MS)}h`;
  return `${Math.floor(age / DAY_MS)}d`;
}

export interface BackgroundTaskProgress {
  /** How far the bar is filled, from 0 to 100. */
  readonly percent: number;
  /**
   * Not clamped as the bar is: 120 of 100 percent fills the bar to 100 but reads "120%".
   */
  readonly text: string;
}

export function backgroundTaskProgress(task: BackgroundTask): BackgroundTaskProgress | null {
  const { progressCurrent: current, progressTotal: total, progressUnit: unit } = task;
  // The loose comparison catches undefined as well as null. A current value of 0 still counts as
  // progress.
  if (current == null || total == null) return null;
  // 0 of 0 would be NaN.
  const fraction = current === 0 ? 0 : clamp(current / total, 0, 1);
  const count = `${current} / ${total}${unit ? ` ${unit}` : ""}`;
  return {
    percent: Math.round(fraction * 100),
    text: unit === "percent" ? `${Math.round(current)}%` : count,
  };
}
