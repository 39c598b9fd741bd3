/** Arranges a project's goals, milestones, features and work items as a tree with rolled-up counts. */
import { asArray, deepEqual, isFilledText, lookUp } from "@zanvo/zoda/lib/records";
import type {
  ProjectIntelligenceRecord,
  ProjectProgressItem,
  ProjectProgressSnapshot,
  ProjectProgressStep,
} from "@zanvo/zoda/sync/apiProjectIntelligence";
import { isRecordOf } from "@zanvo/zoda/sync/projectIntelligence/record";
import { hasOwner, type ProjectOwner } from "@zanvo/zoda/sync/projectIntelligence/scope";
import * as v from "valibot";

export interface LiveWorkNode {
  /** Unique within one project's tree. */
  readonly key: string;
  readonly id: string;
  readonly recordKind: "work_item" | "feature";
  readonly title: string;
  readonly kind: string;
  readonly status: string;
  /** Features first, then work items. */
  readonly children: readonly LiveWorkNode[];
  /**
   * The current steps that name this item. Unlike the counts, they are not gathered from
   * descendants, and a feature has none.
   */
  readonly steps: readonly ProjectProgressStep[];
  /** This and the step counts include the node's descendants. */
  readonly taskCount: number;
  readonly completedSteps: number;
  readonly totalSteps: number;
}

type FlatNode = Omit<LiveWorkNode, "children">;
type Items = ReadonlyMap<string, ProjectProgressItem>;

const FEATURE_STATUSES: Readonly<Record<string, string>> = {
  available: "achieved",
  in_development: "running",
};

/**
 * References come unchecked from a feature's payload, so they must have this shape before their
 * fields are read. Products and area stay `unknown`, because `linkedTask` only compares them.
 */
const workReferenceSchema = v.object({
  workItemId: v.string(),
  workItemRevision: v.pipe(v.number(), v.integer(), v.minValue(1)),
  relation: v.string(),
  scope: v.object({
    accountId: v.string(),
    projectId: v.string(),
    productIds: v.optional(v.unknown()),
    areaId: v.optional(v.unknown()),
  }),
});

export function isTaskKind(kind: string): boolean {
  return kind === "task" || kind === "bug";
}

/** Returns the roots: features first, then work items, goals and milestones, in the server's order. */
export function liveWorkSidebarTree(
  snapshot: ProjectProgressSnapshot,
  features: readonly ProjectIntelligenceRecord[],
  accountId: string,
  projectId: string,
): LiveWorkNode[] {
  const owner = { accountId, projectId };
  if (!hasOwner(snapshot, owner)) return [];

  // Archived items go before the map is built, so a child of one finds no parent and becomes a
  // root. Work items come first in the list: on a shared id they win over goals and milestones,
  // and they precede them among siblings.
  const items = firstById(
    [...snapshot.workItems, ...snapshot.goals, ...snapshot.milestones].filter(
      (item) => !item.archived,
    ),
    (item) => item.id,
  );
  const shownFeatures = firstById(
    features.filter((feature) => isShownFeature(feature, owner)),
    (feature) => feature.recordId,
  );
  const steps = snapshot.currentSteps.filter((step) => hasOwner(step.scope, owner));
  // Nodes and parent map come from the same two collections. This must stay so, because a node
  // whose parent key had no node would never be reached from the roots.
  return assemble(
    [
      ...[...shownFeatures.values()].map(featureNode),
      ...[...items.values()].map((item) => itemNode(item, steps)),
    ],
    parentKeys(items, shownFeatures.values(), owner),
  );
}

function firstById<Value>(
  values: readonly Value[],
  idOf: (value: Value) => string,
): Map<string, Value> {
  const byId = new Map<string, Value>();
  for (const value of values) if (!byId.has(idOf(value))) byId.set(idOf(value), value);
  return byId;
}

/**
 * A record whose payload names a different `featureId` is left out; one that names none is
 * accepted.
 */
function isShownFeature(feature: ProjectIntelligenceRecord, owner: ProjectOwner): boolean {
  const { lifecycle, featureId } = feature.payload;
  return (
    feature.isCurrent &&
    isRecordOf(feature, owner, "feature") &&
    lifecycle !== "removed" &&
    lifecycle !== "deprecated" &&
    (featureId ?? feature.recordId) === feature.recordId
  );
}

const itemKey = (id: string): string => `work_item:${id}`;
const featureKey = (id: string): string => `feature:${id}`;

function itemNode(item: ProjectProgressItem, steps: readonly ProjectProgressStep[]): FlatNode {
  const { id, title, kind, completedSteps, totalSteps } = item;
  return {
    key: itemKey(id),
    id,
    recordKind: "work_item",
    title,
    kind,
    status: item.executionStatus,
    steps: steps.filter((step) => step.workItemId === id),
    taskCount: isTaskKind(kind) ? 1 : 0,
    completedSteps,
    totalSteps,
  };
}

/**
 * A lifecycle outside the table becomes `proposed`. The counts start at zero, so whatever a
 * feature finally shows comes from its children.
 */
function featureNode({ recordId, payload }: ProjectIntelligenceRecord): FlatNode {
  return {
    key: featureKey(recordId),
    id: recordId,
    recordKind: "feature",
    title: isFilledText(payload.name) ? payload.name : recordId,
    kind: "feature",
    status: lookUp(FEATURE_STATUSES, String(payload.lifecycle)) ?? "proposed",
    steps: [],
    taskCount: 0,
    completedSteps: 0,
    totalSteps: 0,
  };
}

/** Maps node keys to their parent's key. The first feature to reference a task takes it from its parent. */
function parentKeys(
  items: Items,
  features: Iterable<ProjectIntelligenceRecord>,
  owner: ProjectOwner,
): Map<string, string> {
  const parents = new Map<string, string>();
  for (const { id, parentId } of items.values()) {
    if (parentId && parentId !== id && items.has(parentId)) {
      parents.set(itemKey(id), itemKey(parentId));
    }
  }

  const claimed = new Set<ProjectProgressItem>();
  for (const { recordId, payload } of features) {
    // Tasks taken by an earlier feature drop out before the container is sought, so they cannot
    // affect where this feature sits.
    const tasks = asArray(payload.workItems)
      .flatMap((reference) => linkedTask(reference, items, owner) ?? [])
      .filter((task) => !claimed.has(task));
    const container = commonContainer(tasks, items);
    if (container) parents.set(featureKey(recordId), itemKey(container.id));
    for (const task of tasks) {
      claimed.add(task);
      // Replaces the entry set from `parentId` above, so the loop over the items has to run first.
      parents.set(itemKey(task.id), featureKey(recordId));
    }
  }
  return parents;
}

/** The task that a feature's reference names, unless the task has since moved out of its scope. */
function linkedTask(
  reference: unknown,
  items: Items,
  owner: ProjectOwner,
): ProjectProgressItem | null {
  if (!v.is(workReferenceSchema, reference)) return null;
  const { scope } = reference;
  const item = items.get(reference.workItemId);
  const sorted = (productIds: unknown) => [...asArray(productIds)].sort();
  // A reference may be older than the item but not newer: revision 1 matches an item at revision
  // 3, revision 4 does not. The order of products is ignored, and an absent area equals a null
  // one.
  const isLinked =
    item &&
    isTaskKind(item.kind) &&
    reference.workItemRevision <= item.revision &&
    hasOwner(scope, owner) &&
    deepEqual(sorted(scope.productIds), sorted(item.productIds)) &&
    (scope.areaId ?? null) === (item.areaId ?? null);
  return isLinked ? item : null;
}

/** The goal or milestone that is the parent of every one of the tasks. */
function commonContainer(
  tasks: readonly ProjectProgressItem[],
  items: Items,
): ProjectProgressItem | null {
  const parentId = tasks[0]?.parentId;
  if (!parentId || tasks.some((task) => task.parentId !== parentId)) return null;
  const parent = items.get(parentId);
  return parent?.kind === "goal" || parent?.kind === "milestone" ? parent : null;
}

function assemble(
  nodes: readonly FlatNode[],
  parents: ReadonlyMap<string, string>,
): LiveWorkNode[] {
  const childrenOf = new Map<string | undefined, FlatNode[]>();
  for (const node of nodes) {
    // A node whose chain of parents enters a loop becomes a root, since it could not be reached
    // otherwise. If milestone `m` and task `a` are each other's parent and `F` claims `a`, the
    // chain runs a, F, m, a, and all three become roots.
    const parent = leadsIntoLoop(node.key, parents) ? undefined : parents.get(node.key);
    const siblings = childrenOf.get(parent) ?? [];
    siblings.push(node);
    childrenOf.set(parent, siblings);
  }
  // Roots are filed under `undefined`, which is the parent of the first call. Children are built
  // before their parent because `rollUp` needs their finished totals.
  const subtrees = (parent?: string): LiveWorkNode[] =>
    (childrenOf.get(parent) ?? []).map((node) => rollUp(node, subtrees(node.key)));
  return subtrees();
}

function leadsIntoLoop(start: string, parents: ReadonlyMap<string, string>): boolean {
  const passed = new Set<string>();
  for (let key: string | undefined = start; key !== undefined; key = parents.get(key)) {
    if (passed.has(key)) return true;
    passed.add(key);
  }
  return false;
}

function rollUp(node: FlatNode, children: readonly LiveWorkNode[]): LiveWorkNode {
  // Each child's count already covers its own descendants, so adding one level is enough: a
  // feature over tasks at 2 of 5 and 1 of 3 steps shows 3 of 8.
  const sum = (count: "taskCount" | "completedSteps" | "totalSteps"): number =>
    children.reduce((total, child) => total + child[count], node[count]);
  return {
    ...node,
    children,
    status: rolledUpStatus(node, children),
    taskCount: sum("taskCount"),
    completedSteps: sum("completedSteps"),
    totalSteps: sum("totalSteps"),
  };
}

/**
 * Work items, goals and milestones keep their own status. For a feature, children that are all
 * `achieved` decide first, then a single `running` child; otherwise, say with one `achieved` and
 * one `ready`, the status from its lifecycle stands.
 */
function rolledUpStatus(node: FlatNode, children: readonly LiveWorkNode[]): string {
  if (node.recordKind !== "feature" || children.length === 0) return node.status;
  if (children.every(({ status }) => status === "achieved")) return "achieved";
  return children.some(({ status }) => status === "running") ? "running" : node.status;
}
