import { activeAccountId, getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { discardResponseBody, zanvoZodaFetch } from "@zanvo/zoda/host/http";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { isRecord } from "@zanvo/zoda/lib/records";
import { createStore } from "@zanvo/zoda/lib/store";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import {
  type BackgroundTask,
  isBackgroundTaskActive,
  normalizeBackgroundTask,
} from "./backgroundTaskRecord";

/** Whose tasks are kept. Until an account is named, none are. */
export interface BackgroundTaskScope {
  readonly accountId: string | null;
  readonly runtimeEpoch: number;
}

export interface BackgroundTaskSnapshot {
  readonly scope: BackgroundTaskScope;
  /** Active ones first, then by their latest change. */
  readonly tasks: readonly BackgroundTask[];
  readonly activeCount: number;
  readonly realtimeConnected: boolean;
  /** The first list is on its way. */
  readonly loading: boolean;
  /** Why the last list could not be read. */
  readonly error: string | null;
}

type Tasks = ReadonlyMap<string, BackgroundTask>;

/** Where the tasks were read. Another account, server or host has none of them. */
interface Owner {
  readonly host: ZanvoZodaHost | null;
  readonly accountId: string | null;
  readonly serverUrl: string | null;
  readonly accountEpoch: number;
}

const LIST_PATH = "/v1/background-tasks?active=true&recent=true&limit=50";
const WORKFLOW_RUN = "workflow.run";

const store = createStore(emptySnapshot({ accountId: null, runtimeEpoch: 0 }), {
  throwListenerFailures: true,
});
const refreshes = createSharedOperations<Owner, void>();
let tasks: Tasks = new Map();
let owner = currentOwner();

export const subscribeBackgroundTasks = store.subscribe;

export function getBackgroundTaskSnapshot(): BackgroundTaskSnapshot {
  dropTasksOfEarlierOwner();
  return store.getSnapshot();
}

export function setBackgroundTaskScope(scope: BackgroundTaskScope): void {
  const { accountId, runtimeEpoch } = store.getSnapshot().scope;
  if (scope.accountId === accountId && scope.runtimeEpoch === runtimeEpoch) {
    dropTasksOfEarlierOwner();
  } else {
    startAnew(scope);
  }
}

export function setBackgroundTaskRealtimeConnected(realtimeConnected: boolean): void {
  dropTasksOfEarlierOwner();
  if (store.getSnapshot().realtimeConnected !== realtimeConnected) publish({ realtimeConnected });
}

/** Never fails: what went wrong stands in the snapshot. Callers share a running refresh. */
export async function refreshBackgroundTasks(): Promise<void> {
  if (scopeIsSignedIn()) await refreshes.run(owner, readTasks);
}

/** Takes a control event of the server. False when it concerns no background task. */
export function applyBackgroundTaskControlEvent(type: string, payload: unknown): boolean {
  if (type === "task.upsert") {
    upsertBackgroundTask(payload);
    return true;
  }
  if (type !== "task.removed") return false;
  if (isRecord(payload) && typeof payload.id === "string") removeBackgroundTask(payload.id);
  return true;
}

export function upsertBackgroundTask(row: unknown): void {
  const task = normalizeBackgroundTask(row);
  if (!task || !scopeIsSignedIn()) return;
  const held = tasks.get(task.id);
  if (held && held.producerVersion > task.producerVersion) return;
  // At the same version, a change of state counts even with an earlier time.
  if (held && held.state === task.state && !isNewer(task, held)) return;
  publishTasks(new Map(tasks).set(task.id, task));
  emitWorkflowRunChange(task);
}

export function removeBackgroundTask(id: string): void {
  if (!tasks.has(id)) return;
  const left = new Map(tasks);
  left.delete(id);
  publishTasks(left);
}

async function readTasks(): Promise<void> {
  const baseline = tasks;
  const readFor = owner;
  const isCurrent = (): boolean => scopeIsSignedIn() && owner === readFor;
  publish({ loading: baseline.size === 0, error: null });
  try {
    const rows = await fetchTaskRows();
    if (isCurrent()) replaceTasks(rows, baseline);
  } catch (failure) {
    if (isCurrent()) publish({ loading: false, error: messageOf(failure) });
  }
}

async function fetchTaskRows(): Promise<readonly unknown[]> {
  const response = await zanvoZodaFetch(LIST_PATH);
  if (!response.ok) {
    await discardResponseBody(response);
    throw new Error(`Background tasks failed with HTTP ${response.status}.`);
  }
  const answer: unknown = await response.json();
  if (!isRecord(answer) || !Array.isArray(answer.tasks)) {
    throw new Error("Background tasks response is missing its task snapshot.");
  }
  return answer.tasks;
}

/** `baseline` is what was held when the rows were asked for: whatever changed since is newer. */
function replaceTasks(rows: readonly unknown[], baseline: Tasks): void {
  const next = new Map<string, BackgroundTask>();
  for (const row of rows) {
    const task = normalizeBackgroundTask(row);
    if (!task) continue;
    const held = tasks.get(task.id);
    next.set(task.id, held && isNewer(held, task) ? held : task);
  }
  for (const [id, held] of tasks) {
    const before = baseline.get(id);
    if (!next.has(id) && (!before || isNewer(held, before))) next.set(id, held);
  }
  const previous = tasks;
  publishTasks(next, { loading: false, error: null });
  emitWorkflowRunChanges(previous, next);
}

/** One invalidation a run, with its new state, or its last one when it is gone. */
function emitWorkflowRunChanges(previous: Tasks, next: Tasks): void {
  const changedRuns = new Map<string, BackgroundTask>();
  for (const id of new Set([...previous.keys(), ...next.keys()])) {
    const before = previous.get(id);
    const after = next.get(id);
    if (before && after && !isNewer(after, before) && before.state === after.state) continue;
    for (const task of [before, after]) {
      if (task?.kind !== WORKFLOW_RUN) continue;
      changedRuns.set(JSON.stringify([task.workspaceId, task.projectId, task.sourceId]), task);
    }
  }
  changedRuns.forEach(emitWorkflowRunChange);
}

function emitWorkflowRunChange(task: BackgroundTask): void {
  if (task.kind !== WORKFLOW_RUN) return;
  emitControlInvalidation({
    topic: "workflow-runs",
    accountId: store.getSnapshot().scope.accountId,
    workspaceId: task.workspaceId,
    projectId: task.projectId,
    entityId: task.sourceId,
    reason: `workflow-${task.state}`,
  });
}

function isNewer(task: BackgroundTask, other: BackgroundTask): boolean {
  return task.producerVersion === other.producerVersion
    ? task.updatedAt > other.updatedAt
    : task.producerVersion > other.producerVersion;
}

function publishTasks(next: Tasks, changes: Partial<BackgroundTaskSnapshot> = {}): void {
  tasks = next;
  const sorted = [...next.values()].sort(
    (left, right) =>
      Number(isBackgroundTaskActive(right)) - Number(isBackgroundTaskActive(left)) ||
      right.updatedAt - left.updatedAt ||
      left.id.localeCompare(right.id),
  );
  const activeCount = sorted.filter(isBackgroundTaskActive).length;
  publish({ ...changes, tasks: sorted, activeCount });
}

function publish(changes: Partial<BackgroundTaskSnapshot>): void {
  store.update((snapshot) => ({ ...snapshot, ...changes }));
}

/** The account of the scope is the one that the default host is signed in to. */
function scopeIsSignedIn(): boolean {
  dropTasksOfEarlierOwner();
  const { accountId } = store.getSnapshot().scope;
  return accountId !== null && owner.accountId === accountId;
}

function dropTasksOfEarlierOwner(): void {
  const now = currentOwner();
  const isSame = (Object.keys(now) as (keyof Owner)[]).every((key) => now[key] === owner[key]);
  if (!isSame) startAnew(store.getSnapshot().scope);
}

/** Makes a new owner even for the same account, so that a refresh still under way is neither shared nor taken. */
function startAnew(scope: BackgroundTaskScope): void {
  owner = currentOwner();
  tasks = new Map();
  store.set(emptySnapshot(scope));
}

function currentOwner(): Owner {
  const host = getOptionalDefaultZanvoZodaHost();
  const session = host?.ui?.accountSession;
  return {
    host,
    accountId: host ? (session?.accountId ?? null) : activeAccountId(),
    serverUrl: session?.serverUrl ?? null,
    accountEpoch: host?.store?.getSnapshot().accountEpoch ?? 0,
  };
}

function emptySnapshot(scope: BackgroundTaskScope): BackgroundTaskSnapshot {
  return {
    scope,
    tasks: [],
    activeCount: 0,
    realtimeConnected: false,
    loading: false,
    error: null,
  };
}
