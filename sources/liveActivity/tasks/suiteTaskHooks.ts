/** Reads the enclosing `SuiteTasksProvider`. Without one, these hooks report no work. */
import type {
  ProjectProgressItem,
  ProjectProgressSnapshot,
} from "@zanvo/zoda/sync/apiProjectIntelligence";
import type { ExecutionProgressOverview } from "@zanvo/zoda/sync/apiProjectIntelligenceExecutionProgress";
import { type TaskExecutionProjection, taskExecution } from "@zanvo/zoda/sync/executionProjection";
import { useMemo } from "react";
import type { QueueSourceObservation } from "../pipeline/liveQueueTypes";
import { isTaskKind } from "./liveWorkTree";
import type { SuiteProjectWork } from "./suiteProjectReads";
import { type ProjectFocus, type SuiteTasks, useFocusedSuiteTasks } from "./suiteTasksContext";

export interface SuiteTaskQueueItem extends ProjectProgressItem, TaskExecutionProjection {
  readonly projectId: string;
  readonly projectTitle: string;
}

interface SuiteTasksStatus {
  readonly enabled: boolean;
  readonly loaded: boolean;
  readonly error: boolean;
  /**
   * Undefined without a provider, so callers need `reload?.()`.
   */
  readonly reload: (() => Promise<void>) | undefined;
}

export interface SuiteTaskQueue extends SuiteTasksStatus {
  readonly observations: readonly QueueSourceObservation[];
  readonly items: readonly SuiteTaskQueueItem[];
}

export interface SuiteProjectProgress extends SuiteTasksStatus {
  readonly accountId: string | null;
  readonly snapshot: ProjectProgressSnapshot | null;
  readonly execution: ExecutionProgressOverview | null;
}

/**
 * The tasks and bugs of one project, or of all loaded ones. Null loads every project; an empty or
 * absent id, `pending` and `observeOnly` load none.
 */
export function useSuiteTaskQueue(
  projectId?: ProjectFocus,
  pending = false,
  { observeOnly = false }: { readonly observeOnly?: boolean } = {},
): SuiteTaskQueue {
  // The flags only withhold the focus. Items and observations are still picked by `projectId`, so
  // an observing reader shows what others have loaded.
  const tasks = useFocusedSuiteTasks(pending || observeOnly ? undefined : projectId);
  // The result keeps its identity until the tasks, the project or the pending flag change.
  // `observeOnly` is no dependency because it only affects the focus above.
  return useMemo(
    () => ({
      ...statusOf(tasks, pending),
      error: hasProjectError(tasks, projectId),
      items: workOfProject(tasks, projectId).flatMap(queueItems),
      observations: (tasks?.observations ?? []).filter(
        ({ coverage }) =>
          !projectId || coverage.kind !== "projects" || coverage.projectIds.includes(projectId),
      ),
    }),
    [tasks, projectId, pending],
  );
}

export function useSuiteProjectProgress(
  projectId: string | null | undefined,
  pending = false,
): SuiteProjectProgress {
  // Null would load every project, so a missing, null or empty id becomes undefined: this hook
  // loads one project or none.
  const tasks = useFocusedSuiteTasks(projectId && !pending ? projectId : undefined);
  const entry = tasks?.work.find(({ project }) => project.id === projectId);
  // Without an id, `hasProjectError` answers for all projects, so the error is held at false here.
  // `error` and `snapshot` can both be set, as a snapshot may outlive a failed reload.
  return {
    ...statusOf(tasks, pending),
    error: Boolean(projectId) && hasProjectError(tasks, projectId),
    accountId: tasks?.accountId ?? null,
    snapshot: entry?.snapshot ?? null,
    execution: entry?.execution ?? null,
  };
}

/** Without a project id, the work of every project. */
export function workOfProject(
  tasks: SuiteTasks | null,
  projectId: ProjectFocus,
): SuiteProjectWork[] {
  // An empty id filters nothing, just like null, although as a focus it loads nothing.
  return (tasks?.work ?? []).filter(({ project }) => !projectId || project.id === projectId);
}

/** Without a project id, whether any project failed. */
export function hasProjectError(tasks: SuiteTasks | null, projectId: ProjectFocus): boolean {
  return (tasks?.errors ?? []).some((id) => !projectId || id === projectId);
}

/**
 * `pending` holds `loaded` at false even when the provider has data, so a reader with an unsettled
 * focus does not take an empty list as final.
 */
function statusOf(tasks: SuiteTasks | null, pending: boolean): Omit<SuiteTasksStatus, "error"> {
  return {
    enabled: tasks?.enabled ?? false,
    loaded: !pending && (tasks?.loaded ?? false),
    reload: tasks?.reload,
  };
}

/**
 * The order of the spreads matters: fields of the execution projection replace the item's fields
 * of the same name, and the project's id and title come last.
 */
function queueItems({ project, snapshot, execution }: SuiteProjectWork): SuiteTaskQueueItem[] {
  return snapshot.workItems
    .filter(({ archived, kind }) => !archived && isTaskKind(kind))
    .map((item) => ({
      ...item,
      ...taskExecution(execution, item),
      projectId: project.id,
      projectTitle: project.title,
    }));
}
