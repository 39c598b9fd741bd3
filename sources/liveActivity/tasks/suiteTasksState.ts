/** What the suite tasks provider stores, and how a load changes it. Loads may finish in any order. */
import { type ReadOwnerScope, sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { unconfirmedExecution } from "@zanvo/zoda/sync/executionProjection";
import { instantOf } from "@zanvo/zoda/sync/projectIntelligence/valueSchemas";
import { queueSourceKey } from "@zanvo/zoda/sync/readScopes";
import type { QueueSourceObservation } from "../pipeline/liveQueueTypes";
import type { SuiteProject, SuiteProjectWork } from "./suiteProjectReads";

export interface SuiteTasksOwner {
  readonly accountId: string | null;
  readonly ownerScope: ReadOwnerScope;
}

export interface SuiteTasksState extends SuiteTasksOwner {
  /** In the order of the provider's projects. */
  readonly work: readonly SuiteProjectWork[];
  /**
   * Becomes true when the first load for this owner finishes, even if every read in it failed. The
   * view adds the stricter test for each focused project.
   */
  readonly loaded: boolean;
  /** The ids of the projects that the last load failed to read. */
  readonly errors: readonly string[];
  /** By project id. */
  readonly observations: ReadonlyMap<string, QueueSourceObservation>;
}

export interface SuiteTasksLoad extends SuiteTasksOwner {
  /**
   * Used only to order the stored work; the reads go by `focused`.
   */
  readonly projects: readonly SuiteProject[];
  /** The projects that this load reads. */
  readonly focused: readonly SuiteProject[];
}

type ReadStatus = Pick<QueueSourceObservation, "state" | "observedAt">;

export function emptySuiteTasks({ accountId, ownerScope }: SuiteTasksOwner): SuiteTasksState {
  return { accountId, ownerScope, work: [], loaded: false, errors: [], observations: new Map() };
}

/** The state if it belongs to `owner`, else an empty one. */
export function stateOwnedBy(state: SuiteTasksState, owner: SuiteTasksOwner): SuiteTasksState {
  // Both parts must match, since the same account under another scope counts as another owner.
  const isOwned =
    state.accountId === owner.accountId && sameReadOwnerScope(state.ownerScope, owner.ownerScope);
  return isOwned ? state : emptySuiteTasks(owner);
}

/**
 * Changes only the observations of the focused projects. Earlier work and errors stay, so readers
 * keep their content during a reload.
 */
export function beginLoad(stored: SuiteTasksState, load: SuiteTasksLoad): SuiteTasksState {
  const state = stateOwnedBy(stored, load);
  // A project never read before has no time and becomes "loading"; one read earlier becomes
  // "stale" and keeps its last time.
  const observations = observeFocused(state, load, (_id, observedAt) => ({
    state: observedAt ? "stale" : "loading",
    observedAt,
  }));
  return { ...state, observations };
}

/** `read` holds the projects that were read successfully; the other focused ones failed. */
export function finishLoad(
  stored: SuiteTasksState,
  load: SuiteTasksLoad,
  read: readonly SuiteProjectWork[],
  finishedAt: string,
): SuiteTasksState {
  // Checked again because the stored state may have passed to another owner since `beginLoad`.
  const state = stateOwnedBy(stored, load);
  // Replaces the earlier errors altogether. If p1 and p2 are focused and only p1 was read, the
  // result is p2, and an older error of an unfocused p3 disappears.
  const errors = load.focused
    .map(({ id }) => id)
    .filter((id) => !read.some(({ project }) => project.id === id));

  // Starts from all stored work, so projects outside this load keep their entries.
  const work = new Map(state.work.map((entry) => [entry.project.id, entry]));
  for (const id of errors) {
    const previous = work.get(id);
    // The last snapshot remains readable after a failed read, but its execution is dropped because
    // nothing has renewed it.
    if (previous) work.set(id, { ...previous, execution: null });
  }
  for (const entry of read) {
    work.set(entry.project.id, keepNewest(work.get(entry.project.id), entry));
  }

  const positions = new Map(load.projects.map(({ id }, index) => [id, index]));
  // Work whose project is no longer listed gets position 0. It needs no exact place, since the
  // view leaves it out.
  const positionOf = ({ project }: SuiteProjectWork): number => positions.get(project.id) ?? 0;
  return {
    ...state,
    loaded: true,
    errors,
    work: [...work.values()].sort((left, right) => positionOf(left) - positionOf(right)),
    observations: observeFocused(state, load, (id, observedAt) =>
      errors.includes(id)
        ? { state: "error", observedAt }
        : { state: "ready", observedAt: finishedAt },
    ),
  };
}

function keepNewest(
  previous: SuiteProjectWork | undefined,
  read: SuiteProjectWork,
): SuiteProjectWork {
  if (!previous) return read;
  // Loads can overlap, so a late result may be older: with revision 7 held and 6 read, the held
  // snapshot stays. Equal revisions take the new read. The execution is judged separately, by its
  // own time.
  const isSnapshotOlder = read.snapshot.projectionRevision < previous.snapshot.projectionRevision;
  return {
    ...read,
    snapshot: isSnapshotOlder ? previous.snapshot : read.snapshot,
    execution: newestExecution(previous, read),
  };
}

function newestExecution(
  previous: SuiteProjectWork,
  read: SuiteProjectWork,
): SuiteProjectWork["execution"] {
  const held = previous.execution;
  // The merged entry takes the generation of the new read, so a held execution must not pass as
  // confirmed by it.
  if (!read.execution) return unconfirmedExecution(held);
  const isHeldNewer =
    held && instantOf(held.snapshotAtUtc) > instantOf(read.execution.snapshotAtUtc);
  if (!isHeldNewer) return read.execution;
  // A newer held execution survives as it is only within one connection generation. Otherwise it
  // would be stored under the new read's generation, and `visibleWork` would take it for
  // confirmed.
  const isSameConnection = previous.connectionGeneration === read.connectionGeneration;
  return isSameConnection ? held : unconfirmedExecution(held);
}

function observeFocused(
  state: SuiteTasksState,
  load: SuiteTasksLoad,
  statusOf: (projectId: string, lastObservedAt: string | null) => ReadStatus,
): SuiteTasksState["observations"] {
  // Copied because the old map belongs to the previous state. Projects outside the load keep their
  // observations.
  const observations = new Map(state.observations);
  for (const { id, title } of load.focused) {
    const status = statusOf(id, observations.get(id)?.observedAt ?? null);
    // The status must follow the placeholder, whose "loading" state it overrides.
    observations.set(id, {
      ...projectPlaceholder(id, load.ownerScope),
      ...status,
      label: `Tasks · ${title}`,
      complete: status.state === "ready",
    });
  }
  return observations;
}

/** Stands for the whole task source while no single project can be reported. */
export function sourcePlaceholder(ownerScope: ReadOwnerScope): QueueSourceObservation {
  return {
    id: queueSourceKey("tasks"),
    kind: "tasks",
    label: "PI Tasks",
    ownerScope,
    enabled: true,
    state: "unavailable",
    observedAt: null,
    complete: false,
    coverage: { kind: "unknown" },
  };
}

/** Stands for a project that no load has reached yet. */
export function projectPlaceholder(
  projectId: string,
  ownerScope: ReadOwnerScope,
): QueueSourceObservation {
  // Keeps the general label; a title is added only once a load observes the project.
  return {
    ...sourcePlaceholder(ownerScope),
    id: queueSourceKey("tasks", projectId),
    state: "loading",
    coverage: { kind: "projects", projectIds: [projectId] },
  };
}
