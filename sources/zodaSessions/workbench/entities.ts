/** Builds the workbench's tree from a project's work items, features and progress. */
import {
  asArray,
  asRecord,
  finiteNumberOrNull,
  isOneOf,
  isRecord,
  lookUp,
  nullableString,
  numberOr,
} from "@zanvo/zoda/lib/records";
import { compareText } from "@zanvo/zoda/lib/text";

/**
 * Lower numbers sort first. Work items without a usable priority get this one, and so does every
 * feature.
 */
const DEFAULT_PRIORITY = 2;
/**
 * Translates a feature's lifecycle into the statuses work items use, so that `isActive` recognises
 * a feature in development. Other lifecycles, such as "proposed", pass through unchanged.
 */
const FEATURE_STATUSES = { in_development: "running", available: "achieved" };

/** What the workbench reads of a project intelligence record. */
export interface WorkbenchRecord {
  readonly recordId: string;
  readonly payload: unknown;
}

export interface WorkbenchStep {
  readonly workItemId: string;
  readonly stepId: string;
  readonly executionStatus?: string | null;
}

/** What the workbench reads of a project's progress snapshot. */
export interface WorkbenchProgress {
  readonly workItems: readonly {
    readonly id: string;
    readonly displayZoda?: string | null;
    readonly completedSteps: number;
    readonly totalSteps: number;
    readonly dependsOnWorkItemIds: readonly string[];
  }[];
  /**
   * The steps of different work items share this list; each entity picks its own by `workItemId`.
   */
  readonly currentSteps: readonly WorkbenchStep[];
}

export interface WorkbenchEntityRef {
  readonly recordKind: "work_item" | "feature";
  readonly recordId: string;
}

/** Counts only while its status is "recorded". */
export interface WorkbenchEstimate {
  readonly status: string | null;
  readonly remainingDurationMilliseconds: number | null;
  readonly remainingCostUsd: number | null;
}

/**
 * Mutable while the tree is built: adding features, linking and rolling up all write to these same
 * objects. Callers get them under the read-only type.
 */
interface EntityFields {
  ref: WorkbenchEntityRef;
  record: WorkbenchRecord;
  /** A work item's display code. */
  zoda?: string | null;
  title: string;
  description: string;
  kind: string;
  /**
   * A key from `workbenchKey`, not a bare record id. It is null for a root, which includes an
   * entity whose parent is not in the index.
   */
  parentKey: string | null;
  children: readonly string[];
  /** A feature's work items, wherever they stand in the tree. */
  linkedChildren?: readonly string[];
  priority: number;
  status: string;
  /**
   * Finished in any way, so a cancelled work item or a deprecated feature counts too. `successful`
   * is the narrower flag.
   */
  done: boolean;
  successful: boolean;
  archived: boolean;
  /**
   * For an entity with kids, this and `totalSteps` are sums over the kids.
   */
  completedSteps: number;
  totalSteps: number;
  steps: readonly WorkbenchStep[];
  estimate: WorkbenchEstimate | null;
  ownerSessionId: string | null;
  /** Work item ids. */
  dependsOn: readonly string[];
}

export type WorkbenchEntity = Readonly<EntityFields>;

export function workbenchKey({ recordKind, recordId }: WorkbenchEntityRef): string {
  // The kind is part of the key so that a work item and a feature with the same id stay apart:
  // "work_item:7" and "feature:7".
  return `${recordKind}:${recordId}`;
}

export function workItemKey(recordId: string): string {
  return workbenchKey({ recordKind: "work_item", recordId });
}

export function indexEntities<Entity extends WorkbenchEntity>(
  entities: readonly Entity[],
): Map<string, Entity> {
  return new Map(entities.map((entity) => [workbenchKey(entity.ref), entity]));
}

export function kidKeys(entity: WorkbenchEntity): readonly string[] {
  // A feature uses its links even when that list is empty, because a linked item may stand under
  // another parent.
  return entity.linkedChildren ?? entity.children;
}

export function isActive({ status }: WorkbenchEntity): boolean {
  return status === "running" || status === "verifying";
}

export function isGoalOrMilestone({ kind }: WorkbenchEntity): boolean {
  return kind === "goal" || kind === "milestone";
}

/** Sorted by priority and title. Archived entities are left out, but count in their parents' sums. */
export function workbenchEntities(
  workItems: readonly WorkbenchRecord[],
  features: readonly WorkbenchRecord[],
  progress?: WorkbenchProgress | null,
): WorkbenchEntity[] {
  // Without progress this is an empty map, and the work items start with zero steps.
  const progressById = new Map(progress?.workItems.map((item) => [item.id, item]));
  const byKey = indexEntities(
    workItems.map((record) =>
      workItemEntity(record, progressById.get(record.recordId), progress?.currentSteps ?? []),
    ),
  );
  // The first feature claims a work item that several list, so the order must not depend on the server.
  const sorted = [...features].sort((left, right) => compareText(left.recordId, right.recordId));
  // The order of these three passes matters. Adding features moves work items to new parents,
  // linking turns the final parent keys into child lists, and the roll-up reads those lists.
  for (const feature of sorted) addFeature(feature, byKey);
  linkChildren(byKey);
  rollUp(byKey);
  // Archived entities go only after the roll-up, so that their steps are still in the sums. A
  // parent's child list can therefore name a key that the result lacks.
  return [...byKey.values()]
    .filter(({ archived }) => !archived)
    .sort((left, right) => left.priority - right.priority || left.title.localeCompare(right.title));
}

function workItemEntity(
  record: WorkbenchRecord,
  progress: WorkbenchProgress["workItems"][number] | undefined,
  currentSteps: readonly WorkbenchStep[],
): EntityFields {
  const { recordId } = record;
  const payload = asRecord(record.payload);
  // `text` turns an empty string into null, so an empty execution status falls through to the
  // planning status.
  const status = text(payload.executionStatus) ?? text(payload.status) ?? "proposed";
  const parentId = text(asRecord(payload.primaryParent).id);
  // The payload's order of steps is the sort order below. A current step that the payload does not
  // list has index -1 and comes first.
  const stepOrder = asArray(payload.steps).map((step) => asRecord(step).stepId);
  return {
    ref: { recordKind: "work_item", recordId },
    record,
    zoda: text(payload.displayZoda) ?? text(progress?.displayZoda),
    title: text(payload.title) ?? recordId,
    description: text(payload.description) ?? text(payload.objective) ?? "",
    kind: text(payload.kind) ?? "task",
    parentKey: parentId && workItemKey(parentId),
    children: [],
    priority: numberOr(payload.priority, DEFAULT_PRIORITY),
    status,
    done: isOneOf(["achieved", "cancelled", "superseded"], status),
    successful: status === "achieved",
    archived: payload.archived === true,
    completedSteps: progress?.completedSteps ?? 0,
    totalSteps: progress?.totalSteps ?? 0,
    steps: currentSteps
      .filter(({ workItemId }) => workItemId === recordId)
      .sort((left, right) => stepOrder.indexOf(left.stepId) - stepOrder.indexOf(right.stepId)),
    estimate: readEstimate(payload.estimate),
    ownerSessionId: text(payload.ownerSessionId),
    dependsOn: progress?.dependsOnWorkItemIds ?? [],
  };
}

/** Puts the feature under its work items' goal, and that goal's items under the feature. */
function addFeature(record: WorkbenchRecord, byKey: Map<string, EntityFields>): void {
  const ref = { recordKind: "feature", recordId: record.recordId } as const;
  const payload = asRecord(record.payload);
  const lifecycle = text(payload.lifecycle) ?? "proposed";
  // Links to work items that are not in the index are dropped here.
  const items = asArray(payload.workItems).flatMap(
    (link) => byKey.get(workItemKey(text(asRecord(link).workItemId) ?? "")) ?? [],
  );
  // The first item that stands directly under a goal decides the feature's parent. An item already
  // claimed by an earlier feature has that feature as its parent, so it cannot supply a goal.
  const goalKey =
    items.find(({ parentKey }) => byKey.get(parentKey ?? "")?.kind === "goal")?.parentKey ?? null;
  const archived = lifecycle === "removed" || lifecycle === "deprecated";
  byKey.set(workbenchKey(ref), {
    ref,
    record,
    title: text(payload.name) ?? record.recordId,
    description: text(payload.description) ?? "",
    kind: "feature",
    parentKey: goalKey,
    children: [],
    linkedChildren: items.map((item) => workbenchKey(item.ref)),
    priority: DEFAULT_PRIORITY,
    status: lookUp(FEATURE_STATUSES, lifecycle) ?? lifecycle,
    done: lifecycle === "available" || archived,
    successful: lifecycle === "available",
    archived,
    completedSteps: 0,
    totalSteps: 0,
    steps: [],
    estimate: readEstimate(payload.estimate),
    ownerSessionId: null,
    dependsOn: [],
  });
  // Only items that share the feature's parent move under it. With no goal found, `goalKey` is
  // null and the items without a parent move. The others keep their place and are reached through
  // `linkedChildren`.
  for (const item of items) if (item.parentKey === goalKey) item.parentKey = workbenchKey(ref);
}

function linkChildren(byKey: ReadonlyMap<string, EntityFields>): void {
  for (const [key, entity] of byKey) {
    const parent = byKey.get(entity.parentKey ?? "");
    // The list is replaced, not pushed to, because its type is read-only. Children follow the
    // index order, with work items before features.
    if (parent) parent.children = [...parent.children, key];
    else entity.parentKey = null;
  }
}

/** Derives each container's progress, and a goal's or milestone's status, from its kids. */
function rollUp(byKey: ReadonlyMap<string, EntityFields>): void {
  // One set serves the whole roll-up. An entity reached both through its parent and through a
  // feature is computed once, and a cycle of links comes to an end.
  const visited = new Set<EntityFields>();
  function visit(entity: EntityFields): void {
    if (visited.has(entity)) return;
    visited.add(entity);
    const kids = kidKeys(entity).flatMap((key) => byKey.get(key) ?? []);
    // A leaf keeps its own counts. This also protects an empty goal, which would otherwise become
    // achieved because `every` is true for an empty list.
    if (kids.length === 0) return;
    // Kids come first, since their sums and statuses have to be final before they are read here.
    kids.forEach(visit);
    // The entity's own counts are replaced, not added: kids at 2 of 5 and 1 of 3 give 3 of 8.
    entity.completedSteps = kids.reduce((sum, kid) => sum + kid.completedSteps, 0);
    entity.totalSteps = kids.reduce((sum, kid) => sum + kid.totalSteps, 0);
    if (!isGoalOrMilestone(entity)) return;
    // Achieved and cancelled kids together make the goal "cancelled": done, but not successful.
    // Achieved and running kids make it "running". Achieved and proposed kids leave the stored
    // status as it was.
    entity.done = kids.every((kid) => kid.done);
    entity.successful = kids.every((kid) => kid.successful);
    if (entity.successful) entity.status = "achieved";
    else if (entity.done) entity.status = "cancelled";
    else if (kids.some(isActive)) entity.status = "running";
  }
  // Starting from each entity means that the roots need not be found first; the visited set keeps
  // the work from being repeated.
  byKey.forEach(visit);
}

function readEstimate(estimate: unknown): WorkbenchEstimate | null {
  // An estimate that is not a record becomes null. In a record, an unusable number becomes null
  // too, so an unknown cost is not mistaken for zero.
  if (!isRecord(estimate)) return null;
  return {
    ...estimate,
    status: nullableString(estimate.status),
    remainingDurationMilliseconds: finiteNumberOrNull(estimate.remainingDurationMilliseconds),
    remainingCostUsd: finiteNumberOrNull(estimate.remainingCostUsd),
  };
}

function text(value: unknown): string | null {
  // Empty text becomes null so that the `??` chains above move on to their next source.
  return nullableString(value) || null;
}
