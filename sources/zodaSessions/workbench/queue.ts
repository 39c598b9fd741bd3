/** Walks the workbench's tree for what is left to do and what can run next. Links may form cycles. */
import {
  indexEntities,
  isActive,
  isGoalOrMilestone,
  kidKeys,
  type WorkbenchEntity,
  type WorkbenchEntityRef,
  workbenchKey,
  workItemKey,
} from "./entities";

const MAX_SUGGESTED_ENTRIES = 100;

type Entities = readonly WorkbenchEntity[];

/**
 * Held work still counts as unfinished; it just cannot be started.
 */
export function isHeld({ status }: WorkbenchEntity): boolean {
  return status === "paused" || status === "blocked";
}

/** A release neither needs nor takes a run slot. */
export function isRelease({ kind }: WorkbenchEntity): boolean {
  return kind === "release";
}

/**
 * Features, goals and milestones only group work, so they are not run themselves, even without
 * children.
 */
function isRunnable(entity: WorkbenchEntity): boolean {
  return (
    entity.ref.recordKind === "work_item" && entity.kind !== "feature" && !isGoalOrMilestone(entity)
  );
}

function isOpen(entity: WorkbenchEntity): boolean {
  return isRunnable(entity) && !entity.done && !entity.archived;
}

/**
 * Returns leaves in queue order, finished ones included. A leaf reached through several refs
 * appears once, at its first place, and refs to unknown entities yield nothing.
 */
export function workbenchLeaves(
  refs: readonly WorkbenchEntityRef[],
  entities: Entities,
): WorkbenchEntity[] {
  const unvisited = indexEntities(entities);
  function leavesOf(key: string): WorkbenchEntity[] {
    const entity = unvisited.get(key);
    if (!entity) return [];
    // Must happen before the descent: if A and B are each other's child, B finds A already gone
    // and the recursion ends.
    unvisited.delete(key);
    const kids = kidKeys(entity);
    return kids.length > 0 ? kids.flatMap(leavesOf) : [entity];
  }
  return refs.map(workbenchKey).flatMap(leavesOf);
}

function createFinishedTest(entities: Entities): (key: string) => boolean {
  const byKey = indexEntities(entities);
  const results = new Map<string, boolean>();
  return function isFinished(key): boolean {
    const entity = byKey.get(key);
    // A key without an entity counts as finished, so a dangling child link does not keep its
    // parent open.
    if (!entity || results.has(key)) return results.get(key) ?? true;
    // An entity that is met again through a cycle counts as finished.
    results.set(key, true);
    const kids = kidKeys(entity);
    // A parent is judged by its children alone; its own done flag is not consulted.
    const finished = kids.length > 0 ? kids.every(isFinished) : !isOpen(entity);
    results.set(key, finished);
    return finished;
  };
}

export function isWorkbenchQueueFinished(ref: WorkbenchEntityRef, entities: Entities): boolean {
  return createFinishedTest(entities)(workbenchKey(ref));
}

/** The unfinished work that stands at the top, or directly under a goal or milestone. */
export function suggestedWorkbenchQueue(entities: Entities): WorkbenchEntityRef[] {
  const byKey = indexEntities(entities);
  const isFinished = createFinishedTest(entities);
  function isTopLevel({ parentKey }: WorkbenchEntity): boolean {
    if (parentKey === null) return true;
    // An entity whose parent is not in the list is not suggested.
    const parent = byKey.get(parentKey);
    return parent !== undefined && isGoalOrMilestone(parent);
  }
  return entities
    .filter((entity) => !isGoalOrMilestone(entity) && isTopLevel(entity))
    .map(({ ref }) => ref)
    .filter((ref) => !isFinished(workbenchKey(ref)))
    .slice(0, MAX_SUGGESTED_ENTRIES);
}

export function occupiedRunSlots(entities: Entities): number {
  return entities.filter(
    (entity) => isRunnable(entity) && !entity.archived && !isRelease(entity) && isActive(entity),
  ).length;
}

export function nextRunnableWorkbench(
  refs: readonly WorkbenchEntityRef[],
  entities: Entities,
  maxTasks: number,
): WorkbenchEntity | null {
  const byKey = indexEntities(entities);
  // Counts active work in the whole workbench, not just in the given refs. A limit of 0 still
  // allows one run.
  const hasFreeSlot = occupiedRunSlots(entities) < Math.max(1, maxTasks);
  // A dependency that is missing or not successful keeps the leaf waiting. With a limit of 2 and
  // two active runs, only a release can pass.
  const canStart = (leaf: WorkbenchEntity) =>
    isOpen(leaf) &&
    !isHeld(leaf) &&
    !isActive(leaf) &&
    leaf.dependsOn.every((id) => byKey.get(workItemKey(id))?.successful) &&
    (hasFreeSlot || isRelease(leaf));
  // A leaf that cannot start is passed over, so it does not hold up those queued after it.
  return workbenchLeaves(refs, entities).find(canStart) ?? null;
}
