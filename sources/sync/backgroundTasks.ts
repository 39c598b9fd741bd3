/** The signed-in account's background tasks, kept once per process and dropped when their owner changes. */
import {
  getOptionalDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { discardResponseBody, zanvoZodaFetch } from "@zanvo/zoda/host/http";
import {
  currentReadOwnerScope,
  type ReadOwnerScope,
  sameReadOwnerScope,
} from "@zanvo/zoda/host/readOwnerScope";
import { abortAfter } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asRecord } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { type AccountEpoch, sameAccountEpoch } from "@zanvo/zoda/records/ownerScope";
import {
  changedWorkflowRuns,
  isWorkflowRun,
  type ListBaseline,
  mergeTaskList,
  sortTasks,
  supersedes,
  type TaskMap,
} from "./backgroundTaskMerge";
import {
  type BackgroundTask,
  isBackgroundTaskActive,
  normalizeBackgroundTask,
} from "./backgroundTaskRecord";
import { readOwnerScopeForAccount, readScopeOwnsAccount } from "./readScopes";

/** How fresh and complete the list is. */
export interface BackgroundTaskObservation {
  /**
   * The read owner these tasks were stored under. It is compared with the owner derived from the
   * current host to notice that the tasks belong to someone else.
   */
  readonly ownerScope: ReadOwnerScope;
  /** "stale" while a previously loaded list is being refetched. */
  readonly state: "unavailable" | "loading" | "stale" | "ready" | "error";
  /** When the last list was applied, as an ISO timestamp. */
  readonly observedAt: string | null;
  /** True when the last list had no invalid rows. */
  readonly complete: boolean;
}

export interface BackgroundTaskSnapshot {
  /** The account that the tasks belong to. */
  readonly scope: AccountEpoch;
  /** Active tasks first, then the most recently changed. */
  readonly tasks: readonly BackgroundTask[];
  /**
   * Computed from the same sorted list as `tasks` in `publishTasks`, so the two change together.
   */
  readonly activeCount: number;
  /**
   * Falls back to false whenever the tasks are dropped, so the connection has to be reported again
   * for the new owner.
   */
  readonly realtimeConnected: boolean;
  /** True while the list is being fetched and no task is known yet. */
  readonly loading: boolean;
  /** Why the last list could not be read. */
  readonly error: string | null;
  readonly observation: BackgroundTaskObservation;
}

const LIST_PATH = "/v1/background-tasks?active=true&recent=true&limit=50";
/** All later reads, and the realtime connection, wait for one that is under way. */
const READ_LIMIT_MS = 30_000;

const listeners = createListeners<[]>({ throwListenerFailures: true });
let snapshot = emptySnapshot({ accountId: null, runtimeEpoch: 0 });
/**
 * Upserts and removals publish a copy instead of changing this map. A running refresh keeps the
 * old map as its baseline and relies on it staying as it was.
 */
let tasks: TaskMap = new Map();
/** A refresh discards its result unless it is still the one stored here. */
let runningRefresh: Promise<void> | null = null;
/**
 * The running refresh holds this same set in its baseline, so ids added here while it waits reach
 * the merge.
 */
let removedDuringRefresh = new Set<string>();
let unsubscribeFromHostStore: (() => void) | undefined;

// Has to come after the variables above: following the host reads `snapshot` at once and may
// reassign the others, which would throw before their declarations have run.
subscribeDefaultZanvoZodaHostChanges(followDefaultHost);
followDefaultHost();

export const subscribeBackgroundTasks = listeners.subscribe;

/** Runs during rendering, so it never notifies synchronously. */
export function getBackgroundTaskSnapshot(): BackgroundTaskSnapshot {
  // Returns the same object until something changes, as a store read during rendering must.
  ensureReadOwnerAndNotifyLater();
  return snapshot;
}

export function useBackgroundTaskSnapshot(): BackgroundTaskSnapshot {
  return useStore({ subscribe: subscribeBackgroundTasks, getSnapshot: getBackgroundTaskSnapshot });
}

/**
 * A change of the epoch alone also starts from an empty list. An equal scope keeps the tasks,
 * unless the host's owner has changed.
 */
export function setBackgroundTaskScope(scope: AccountEpoch): void {
  if (sameAccountEpoch(scope, snapshot.scope)) {
    ensureReadOwner();
    return;
  }
  dropTasks(scope);
  listeners.emit();
}

/** Keeps the scope on the host's account and epoch. Returns the function that stops following them. */
export function bindBackgroundTaskScope(host: ZanvoZodaHost): () => void {
  const bind = (): void => {
    const { accountId, runtimeEpoch } = currentReadOwnerScope(host);
    setBackgroundTaskScope({ accountId, runtimeEpoch });
  };
  // Applies the current account at once, since the subscription reports only later changes.
  bind();
  return host.store?.subscribe(bind) ?? (() => undefined);
}

export function setBackgroundTaskRealtimeConnected(realtimeConnected: boolean): void {
  // Must precede the comparison. If the flag was true for an earlier owner, a new true would look
  // unchanged, and the later drop would then reset it to false.
  ensureReadOwner();
  if (snapshot.realtimeConnected !== realtimeConnected) publish({ realtimeConnected });
}

/** A failed request lands in the snapshot instead of rejecting. Callers share a running refresh. */
export async function refreshBackgroundTasks(): Promise<void> {
  if (!scopeIsSignedIn()) return;
  // Also keeps `removedDuringRefresh` from being replaced while the running refresh still depends
  // on it.
  if (runningRefresh) return runningRefresh;

  removedDuringRefresh = new Set();
  // Taken synchronously, before the request goes out, so that the merge can tell tasks the list
  // should have known from those that arrived later.
  const baseline = { tasks, removedIds: removedDuringRefresh };
  // The owner check runs first because it may clear `runningRefresh`, which the second test then
  // sees. `refresh` is declared below, which works because this is called only from a later
  // microtask.
  const isCurrent = (): boolean => scopeIsSignedIn() && runningRefresh === refresh;
  // Starting in a microtask delays the read until `runningRefresh` is set; otherwise the first
  // `isCurrent` would fail.
  const refresh: Promise<void> = Promise.resolve()
    .then(() => readTasks(baseline, isCurrent))
    .finally(() => {
      // After a change of owner the slot may be empty or hold a newer refresh, which this one must
      // not clear.
      if (runningRefresh === refresh) runningRefresh = null;
    });
  // Set before publishing, so that a listener that asks for a refresh joins this one.
  runningRefresh = refresh;
  // `observedAt` survives failed reads, so a retry after a first failure is "loading" again, and
  // one after any applied list is "stale".
  const state = snapshot.observation.observedAt ? "stale" : "loading";
  publish({ loading: tasks.size === 0, error: null, observation: unconfirmed(state) });
  return refresh;
}

export function replaceBackgroundTasks(rows: readonly unknown[]): void {
  if (scopeIsSignedIn()) replaceBackgroundTasksFromSnapshot(rows);
}

/** Returns false when the control event is not about a background task. */
export function applyBackgroundTaskControlEvent(type: string, payload: unknown): boolean {
  const { id } = asRecord(payload);
  if (type === "task.upsert") upsertBackgroundTask(payload);
  else if (type !== "task.removed") return false;
  else if (typeof id === "string") removeBackgroundTask(id);
  // Also true for a task event that changed nothing, such as a removal without a string id or an
  // upsert with an invalid row.
  return true;
}

export function upsertBackgroundTask(row: unknown): void {
  // The sign-in check may replace `tasks`, so it has to run before the held task is looked up.
  const task = scopeIsSignedIn() ? normalizeBackgroundTask(row) : null;
  const held = task && tasks.get(task.id);
  if (!task || (held && !supersedes(task, held))) return;
  publishTasks(new Map(tasks).set(task.id, task));
  // Comes after publishing, so that whoever reacts to the invalidation reads the new task.
  if (isWorkflowRun(task)) emitWorkflowRunChange(task);
}

export function removeBackgroundTask(id: string): void {
  // Recorded even when the id is not held, because the list under way may still contain it.
  if (runningRefresh) removedDuringRefresh.add(id);
  const left = new Map(tasks);
  if (left.delete(id)) publishTasks(left);
}

async function readTasks(baseline: ListBaseline, isCurrent: () => boolean): Promise<void> {
  // The account can change between the call and this microtask, in which case no request is sent.
  if (!isCurrent()) return;
  try {
    const rows = await abortAfter(READ_LIMIT_MS, timedOut, fetchTaskRows);
    if (isCurrent()) replaceBackgroundTasksFromSnapshot(rows, baseline);
  } catch (error) {
    if (!isCurrent()) return;
    // The tasks and the time of the last applied list stay as they were; only the state and the
    // error change.
    publish({ loading: false, error: messageOf(error), observation: unconfirmed("error") });
  }
}

function timedOut(): Error {
  return new Error("The server did not list the background tasks in time.");
}

async function fetchTaskRows(signal: AbortSignal): Promise<readonly unknown[]> {
  const response = await zanvoZodaFetch(LIST_PATH, { signal });
  if (!response.ok) {
    await discardResponseBody(response);
    throw new Error(`Background tasks failed with HTTP ${response.status}.`);
  }
  const { tasks: rows } = asRecord(await response.json());
  // Reading a missing array as an empty list would remove the tasks held so far, so it counts as a
  // failure.
  if (!Array.isArray(rows)) {
    throw new Error("Background tasks response is missing its task snapshot.");
  }
  return rows;
}

function replaceBackgroundTasksFromSnapshot(
  rows: readonly unknown[],
  baseline?: ListBaseline,
): void {
  // Invalid rows are skipped one by one. With four valid rows out of five the list is applied, but
  // `complete` is false.
  const listed = rows.map(normalizeBackgroundTask).filter((task) => task !== null);
  // Kept because publishing replaces `tasks`, and the comparison of workflow runs needs both maps.
  const previous = tasks;
  const next = mergeTaskList(listed, previous, baseline);
  publishTasks(next, {
    loading: false,
    error: null,
    observation: {
      ownerScope: snapshot.observation.ownerScope,
      state: "ready",
      observedAt: new Date().toISOString(),
      complete: listed.length === rows.length,
    },
  });
  for (const run of changedWorkflowRuns(previous, next)) emitWorkflowRunChange(run);
}

function emitWorkflowRunChange(task: BackgroundTask): void {
  emitControlInvalidation({
    topic: "workflow-runs",
    accountId: snapshot.scope.accountId,
    workspaceId: task.workspaceId,
    projectId: task.projectId,
    entityId: task.sourceId,
    reason: `workflow-${task.state}`,
  });
}

/**
 * The list and the active count are spread last, so `changes` cannot override them.
 */
function publishTasks(next: TaskMap, changes: Partial<BackgroundTaskSnapshot> = {}): void {
  tasks = next;
  const sorted = sortTasks(next);
  publish({ ...changes, tasks: sorted, activeCount: sorted.filter(isBackgroundTaskActive).length });
}

function publish(changes: Partial<BackgroundTaskSnapshot>): void {
  snapshot = { ...snapshot, ...changes };
  listeners.emit();
}

/**
 * Keeps the owner and the time of the last list, but withdraws `complete` until another list is
 * applied.
 */
function unconfirmed(state: BackgroundTaskObservation["state"]): BackgroundTaskObservation {
  return { ...snapshot.observation, state, complete: false };
}

/** Whether the scope's account is the one that the default host is signed in to. */
function scopeIsSignedIn(): boolean {
  // A drop replaces the snapshot, so its owner scope may be read only after this check.
  ensureReadOwner();
  return readScopeOwnsAccount(snapshot.observation.ownerScope, snapshot.scope.accountId);
}

/**
 * Leaves the earlier host's store before joining the next. Without a default host it follows no
 * store but still checks the owner.
 */
function followDefaultHost(): void {
  unsubscribeFromHostStore?.();
  const store = getOptionalDefaultZanvoZodaHost()?.store;
  unsubscribeFromHostStore = store?.subscribe(ensureReadOwnerAndNotifyLater);
  ensureReadOwnerAndNotifyLater();
}

function ensureReadOwner(): void {
  if (dropTasksOfEarlierOwner()) listeners.emit();
}

function ensureReadOwnerAndNotifyLater(): void {
  if (dropTasksOfEarlierOwner()) queueMicrotask(listeners.emit);
}

/**
 * Dropping records the current owner in the new snapshot, so a second call finds no difference and
 * the change is notified once.
 */
function dropTasksOfEarlierOwner(): boolean {
  const { scope, observation } = snapshot;
  const hasChanged = !sameReadOwnerScope(taskReadScope(scope), observation.ownerScope);
  if (hasChanged) dropTasks(scope);
  return hasChanged;
}

/**
 * Leaves the notification to the caller, which emits now or in a microtask. A request under way is
 * not aborted, but clearing `runningRefresh` makes its result be discarded.
 */
function dropTasks(scope: AccountEpoch): void {
  runningRefresh = null;
  tasks = new Map();
  snapshot = emptySnapshot(scope);
}

function taskReadScope({ accountId }: AccountEpoch): ReadOwnerScope {
  const hostScope = currentReadOwnerScope(getOptionalDefaultZanvoZodaHost());
  return readOwnerScopeForAccount(hostScope, accountId);
}

function emptySnapshot(scope: AccountEpoch): BackgroundTaskSnapshot {
  return {
    scope,
    tasks: [],
    activeCount: 0,
    realtimeConnected: false,
    loading: false,
    error: null,
    observation: {
      ownerScope: taskReadScope(scope),
      state: "unavailable",
      observedAt: null,
      complete: false,
    },
  };
}
