/** Derives what the provider's readers see: nothing of another owner, and no outdated predictions. */
import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { unconfirmedExecution } from "@zanvo/zoda/sync/executionProjection";
import { readOwnerScopeForAccount, readScopeOwnsAccount } from "@zanvo/zoda/sync/readScopes";
import type { QueueSourceObservation } from "../pipeline/liveQueueTypes";
import type { SuiteProject, SuiteProjectWork } from "./suiteProjectReads";
import {
  projectPlaceholder,
  type SuiteTasksState,
  sourcePlaceholder,
  stateOwnedBy,
} from "./suiteTasksState";

export interface RealtimeConnection {
  readonly connected: boolean;
  /** Rises each time `connected` changes. */
  readonly generation: number;
}

export interface SuiteTasksConditions {
  readonly accountId: string | null;
  readonly enabled: boolean;
  readonly isDataReady: boolean;
  readonly projects: readonly SuiteProject[];
  readonly focused: readonly SuiteProject[];
  readonly hostScope: ReadOwnerScope;
  readonly connection: RealtimeConnection;
}

export interface SuiteTasksView {
  readonly work: readonly SuiteProjectWork[];
  /** Every focused project has been read at least once. */
  readonly loaded: boolean;
  readonly errors: readonly string[];
  /**
   * Holds at least one entry, because a placeholder stands in when there is no project to report.
   */
  readonly observations: readonly QueueSourceObservation[];
}

/**
 * Stores nothing and starts no load, so it can run again for any changed condition.
 */
export function viewSuiteTasks(
  stored: SuiteTasksState,
  conditions: SuiteTasksConditions,
): SuiteTasksView {
  const { accountId, enabled, focused, hostScope } = conditions;
  const ownerScope = readOwnerScopeForAccount(hostScope, accountId);
  const state = stateOwnedBy(stored, { accountId, ownerScope });

  // Work is withheld when the feature is off or the host's scope does not own the account. The
  // single placeholder tells the two apart: "disabled" coverage for the first, "unknown" for the
  // second.
  if (!enabled || !readScopeOwnsAccount(hostScope, accountId)) {
    const coverage = { kind: enabled ? "unknown" : "disabled" } as const;
    const observations = [{ ...sourcePlaceholder(ownerScope), enabled, coverage }];
    return { work: [], loaded: false, errors: state.errors, observations };
  }
  return {
    work: visibleWork(state, conditions),
    loaded: state.loaded && focused.every(({ id }) => hasWork(state, id)),
    errors: state.errors,
    observations: visibleObservations(state, conditions),
  };
}

function visibleWork(
  state: SuiteTasksState,
  { projects, connection }: SuiteTasksConditions,
): SuiteProjectWork[] {
  return state.work.flatMap((entry) => {
    // Stored work may outlive its project in the list. For a listed one the current project object
    // replaces the stored one, so a new title shows without waiting for a load.
    const project = projects.find(({ id }) => id === entry.project.id);
    if (!project) return [];
    // Being connected is not enough. Work read in generation 2 is unconfirmed after a drop (3) and
    // stays so after the reconnection (4), until a load in generation 4 replaces it.
    const isConfirmed =
      connection.connected && entry.connectionGeneration === connection.generation;
    const execution = isConfirmed ? entry.execution : unconfirmedExecution(entry.execution);
    return [{ ...entry, project, execution }];
  });
}

function visibleObservations(
  state: SuiteTasksState,
  { projects, focused, isDataReady }: SuiteTasksConditions,
): QueueSourceObservation[] {
  const observations = projects.flatMap(({ id }): QueueSourceObservation[] => {
    const isFocused = focused.some((project) => project.id === id);
    // An unfocused project is reported only if earlier work of it is still held.
    if (!isFocused && !hasWork(state, id)) return [];
    const observation = state.observations.get(id);
    if (!observation) return [projectPlaceholder(id, state.ownerScope)];
    // Unfocused projects are not reloaded, so even a "ready" observation is shown as stale and
    // incomplete once the focus moves away.
    const isKeptFresh = isFocused && isDataReady;
    return [isKeptFresh ? observation : { ...observation, state: "stale", complete: false }];
  });
  if (observations.length > 0) return observations;
  return [
    { ...sourcePlaceholder(state.ownerScope), state: isDataReady ? "unavailable" : "loading" },
  ];
}

/**
 * True also after a failed reload, because `finishLoad` keeps the earlier entry.
 */
function hasWork(state: SuiteTasksState, projectId: string): boolean {
  return state.work.some(({ project }) => project.id === projectId);
}
