import { finiteNumberOrNull, isOneOf, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";

const ACTIVE_STATES = ["queued", "running", "waiting_for_user", "cancelling"] as const;
const TERMINAL_STATES = ["succeeded", "failed", "cancelled", "interrupted"] as const;
const STATES = [...ACTIVE_STATES, ...TERMINAL_STATES];

export type BackgroundTaskState = (typeof STATES)[number];

/** Work that runs on the server or on the account's computers apart from any screen. */
export interface BackgroundTask {
  readonly id: string;
  readonly kind: string;
  /** The record that the task works for: of a workflow run, the run. */
  readonly sourceId: string | null;
  readonly parentTaskId: string | null;
  readonly machineId: string | null;
  readonly projectId: string | null;
  readonly workspaceId: string | null;
  readonly sessionId: string | null;
  readonly state: BackgroundTaskState;
  readonly title: string;
  readonly summary: string | null;
  readonly progressCurrent: number | null;
  readonly progressTotal: number | null;
  readonly progressUnit: string | null;
  readonly deepLink: string | null;
  readonly canCancel: boolean;
  readonly warningZoda: string | null;
  readonly errorZoda: string | null;
  readonly createdAt: number;
  readonly startedAt: number | null;
  readonly updatedAt: number;
  readonly finishedAt: number | null;
  /** Rises with every change that the task's producer makes. */
  readonly producerVersion: number;
  readonly producerKind: string | null;
  readonly canRetry: boolean;
}

export function isBackgroundTaskActive({ state }: BackgroundTask): boolean {
  return isOneOf(ACTIVE_STATES, state);
}

export function isBackgroundTaskTerminal(task: BackgroundTask): boolean {
  return !isBackgroundTaskActive(task);
}

export function backgroundTasksForSession(
  tasks: readonly BackgroundTask[],
  sessionId: string,
): BackgroundTask[] {
  return tasks.filter((task) => task.sessionId === sessionId);
}

/** Null without the fields that every task has; a wrong value in any other counts as none. */
export function normalizeBackgroundTask(row: unknown): BackgroundTask | null {
  if (!isRecord(row)) return null;
  const { id, kind, title, createdAt, updatedAt, producerVersion } = row;
  const state = STATES.find((known) => known === row.state);
  if (
    typeof id !== "string" ||
    typeof kind !== "string" ||
    typeof title !== "string" ||
    !state ||
    typeof createdAt !== "number" ||
    typeof updatedAt !== "number" ||
    typeof producerVersion !== "number"
  ) {
    return null;
  }
  return {
    id,
    kind,
    sourceId: text(row, "sourceId"),
    parentTaskId: text(row, "parentTaskId"),
    machineId: text(row, "machineId"),
    projectId: text(row, "projectId"),
    workspaceId: text(row, "workspaceId"),
    sessionId: text(row, "sessionId"),
    state,
    title,
    summary: text(row, "summary"),
    progressCurrent: finiteNumberOrNull(row.progressCurrent),
    progressTotal: finiteNumberOrNull(row.progressTotal),
    progressUnit: text(row, "progressUnit"),
    deepLink: text(row, "deepLink"),
    canCancel: row.canCancel === true,
    warningZoda: text(row, "warningZoda"),
    errorZoda: text(row, "errorZoda"),
    createdAt,
    startedAt: finiteNumberOrNull(row.startedAt),
    updatedAt,
    finishedAt: finiteNumberOrNull(row.finishedAt),
    producerVersion,
    producerKind: text(row, "producerKind"),
    canRetry: row.canRetry === true,
  };
}

function text(row: UnknownRecord, field: string): string | null {
  const value = row[field];
  return typeof value === "string" && value ? value : null;
}
