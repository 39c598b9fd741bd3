/*
 * Turns a flat list of tasks into rows ready for display, each with its depth and its number of
 * children. Tasks are first indexed by id, then grouped under their parents, and the groups are
 * finally walked from the undefined key, which holds the roots. A task whose parent is not in the
 * list is a root too.
 */
import type { BackgroundTask } from "@zanvo/zoda/sync/backgroundTaskRecord";

export interface BackgroundTaskHierarchyRow {
  readonly task: BackgroundTask;
  /** 0 for a root. */
  readonly depth: number;
  /** The number of direct children in the same list. */
  readonly childCount: number;
}

/** Lists each task once, parents before their children. Tasks that form a cycle become roots. */
export function buildBackgroundTaskHierarchy(
  tasks: readonly BackgroundTask[],
): BackgroundTaskHierarchyRow[] {
  // When an id occurs twice, the later task wins but keeps the earlier one's place.
  const byId = new Map(tasks.map((task) => [task.id, task]));
  const parentOf = ({ parentTaskId }: BackgroundTask) =>
    parentTaskId === null ? undefined : byId.get(parentTaskId);

  // Stops at the first repeated ancestor, so it ends on a cycle as well. With X<Y, Y<X and Z<X, it
  // holds for X and Y but not for Z, which stays a child of X.
  function isOwnAncestor(task: BackgroundTask): boolean {
    const ancestors = new Set<BackgroundTask>();
    for (let next = parentOf(task); next && !ancestors.has(next); next = parentOf(next)) {
      ancestors.add(next);
    }
    return ancestors.has(task);
  }

  const childrenOf = new Map<BackgroundTask | undefined, BackgroundTask[]>();
  for (const task of byId.values()) {
    // Cutting the members of a cycle loose from their parents is what lets the recursion in
    // rowsBelow end and keeps them reachable from the roots.
    const parent = isOwnAncestor(task) ? undefined : parentOf(task);
    childrenOf.set(parent, [...(childrenOf.get(parent) ?? []), task]);
  }

  const rowsBelow = (
    parent: BackgroundTask | undefined,
    depth: number,
  ): BackgroundTaskHierarchyRow[] =>
    (childrenOf.get(parent) ?? []).flatMap((task) => [
      { task, depth, childCount: childrenOf.get(task)?.length ?? 0 },
      ...rowsBelow(task, depth + 1),
    ]);
  return rowsBelow(undefined, 0);
}
