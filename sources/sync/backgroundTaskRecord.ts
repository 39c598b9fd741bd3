/*
 * Turns untyped rows into background task records and answers simple questions about them. A row
 * passes through `normalizeBackgroundTask`, which either rejects it as a whole or returns a record
 * with each field present, using null or false where an optional value was unusable. The two state
 * lists are the single source for the state type, for the check on incoming rows and for the split
 * between active and terminal tasks. Nothing here holds state or changes its input.
 */
import { finiteNumberOrNull, isOneOf, isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";

const ACTIVE_STATES = ["queued", "running", "waiting_for_user", "cancelling"] as const;
const TERMINAL_STATES = ["succeeded", "failed", "cancelled", "interrupted"] as const;
/**
 * Built from both lists, so a state added to either one is accepted in rows and joins
 * `BackgroundTaskState` without further edits.
 */
const STATES = [...ACTIVE_STATES, ...TERMINAL_STATES];

export type BackgroundTaskState = (typeof STATES)[number];

/** Work that runs on the server or on the account's computers, independently of any screen. */
export interface BackgroundTask {
  readonly id: string;
  readonly kind: string;
  /** The id of the record behind the task, such as a workflow run. */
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
  /** Incremented by the task's producer on every change. */
  readonly producerVersion: number;
  readonly producerKind: string | null;
  readonly canRetry: boolean;
}

export function isBackgroundTaskActive({ state }: BackgroundTask): boolean {
  return isOneOf(ACTIVE_STATES, state);
}

/**
 * Defined as the opposite of active, so a task is exactly one of the two.
 */
export function isBackgroundTaskTerminal(task: BackgroundTask): boolean {
  return !isBackgroundTaskActive(task);
}

/**
 * Keeps the order of the given list. Tasks without a session have null here and match no id.
 */
export function backgroundTasksForSession(
  tasks: readonly BackgroundTask[],
  sessionId: string,
): BackgroundTask[] {
  return tasks.filter((task) => task.sessionId === sessionId);
}

/** Returns null if a required field is missing; an invalid optional field counts as absent. */
export function normalizeBackgroundTask(row: unknown): BackgroundTask | null {
  if (!isRecord(row)) return null;
  const { id, kind, title, createdAt, updatedAt, producerVersion } = row;
  // An unknown state gives undefined, which rejects the whole row below. Using the found value
  // also gives `state` its narrow type without a cast.
  const state = STATES.find((known) => known === row.state);
  // Tests types, not truthiness, so a `producerVersion` or time of 0 is valid.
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
  // Fields are picked by name, so extra ones in the row are left behind. The two permissions need
  // a literal true: a 1 or "true" counts as false.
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

/**
 * An empty string becomes null as well, so readers have one form of absence to test for.
 */
function text(row: UnknownRecord, field: string): string | null {
  const value = row[field];
  return typeof value === "string" && value ? value : null;
}
