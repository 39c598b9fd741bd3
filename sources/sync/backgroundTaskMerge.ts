/** Decides which version of a background task holds, and what a new list changes. */
import { type BackgroundTask, isBackgroundTaskActive } from "./backgroundTaskRecord";

export type TaskMap = ReadonlyMap<string, BackgroundTask>;

const OBSERVED_FIELDS = [
  "kind",
  "state",
  "sourceId",
  "workspaceId",
  "projectId",
  "producerVersion",
  "updatedAt",
] as const;

/** At the same version, a change of state counts even with an earlier time. */
export function supersedes(task: BackgroundTask, held: BackgroundTask): boolean {
  const isSameVersion = task.producerVersion === held.producerVersion;
  return isNewer(task, held) || (isSameVersion && task.state !== held.state);
}

/** Any change since a list was requested is newer than that list. */
export interface ListBaseline {
  /** What was held when the list was requested. */
  readonly tasks: TaskMap;
  /** The tasks removed since then, whether or not they were held. */
  readonly removedIds: ReadonlySet<string>;
}

export function mergeTaskList(
  listed: readonly BackgroundTask[],
  held: TaskMap,
  baseline: ListBaseline = { tasks: held, removedIds: new Set() },
): TaskMap {
  const next = new Map<string, BackgroundTask>();
  for (const task of listed) {
    const current = held.get(task.id);
    const wasRemoved = !current && baseline.removedIds.has(task.id);
    if (!wasRemoved) next.set(task.id, current && isNewer(current, task) ? current : task);
  }
  for (const [id, current] of held) {
    const before = baseline.tasks.get(id);
    if (!next.has(id) && (!before || isNewer(current, before))) next.set(id, current);
  }
  return next;
}

export function sortTasks(tasks: TaskMap): BackgroundTask[] {
  return [...tasks.values()].sort(
    (left, right) =>
      Number(isBackgroundTaskActive(right)) - Number(isBackgroundTaskActive(left)) ||
      right.updatedAt - left.updatedAt ||
      left.id.localeCompare(right.id),
  );
}

export function isWorkflowRun(task: BackgroundTask | undefined): task is BackgroundTask {
  return task?.kind === "workflow.run";
}

/** One task for each run that changed: its new version, or its last one when it is gone. */
export function changedWorkflowRuns(previous: TaskMap, next: TaskMap): BackgroundTask[] {
  const runs = new Map<string, BackgroundTask>();
  for (const id of new Set([...previous.keys(), ...next.keys()])) {
    const before = previous.get(id);
    const after = next.get(id);
    if (OBSERVED_FIELDS.every((field) => before?.[field] === after?.[field])) continue;
    for (const task of [before, after].filter(isWorkflowRun)) {
      runs.set(JSON.stringify([task.workspaceId, task.projectId, task.sourceId]), task);
    }
  }
  return [...runs.values()];
}

function isNewer(task: BackgroundTask, other: BackgroundTask): boolean {
  return task.producerVersion === other.producerVersion
    ? task.updatedAt > other.updatedAt
    : task.producerVersion > other.producerVersion;
}
