/*
 * Checks the tree builder by its outcome: fixtures become a snapshot and features, the builder
 * nests them, and the nested titles are compared as one string such as `m(a b)`. The cases on
 * nesting and claiming use that string, while those on counts, statuses and other accounts look at
 * the nodes themselves.
 */
import type {
  ProjectIntelligenceRecord,
  ProjectProgressItem,
} from "@zanvo/zoda/sync/apiProjectIntelligence";
import { expect, test } from "vitest";
import {
  featureRecord,
  OWNER,
  progressSnapshot,
  workItem,
  workReference,
  workStep,
} from "../testing/workFixtures";
import { type LiveWorkNode, liveWorkSidebarTree } from "./liveWorkTree";

const MILESTONE = workItem("m", { kind: "milestone" });
const TASKS = [workItem("a", { parentId: "m" }), workItem("b", { parentId: "m" })];

/**
 * `MILESTONE` is in every snapshot built here, so even cases whose items have no parent expect an
 * `m`.
 */
function tree(workItems: ProjectProgressItem[], features: ProjectIntelligenceRecord[] = []) {
  const snapshot = progressSnapshot({ workItems, milestones: [MILESTONE] });
  return liveWorkSidebarTree(snapshot, features, OWNER.accountId, OWNER.projectId);
}

/**
 * Prints siblings in order and children in brackets, so a wrong order fails as well as a wrong
 * parent.
 */
function outline(nodes: readonly LiveWorkNode[]): string {
  return nodes
    .map(({ title, children }) => (children.length ? `${title}(${outline(children)})` : title))
    .join(" ");
}

const claiming = (id: string, ...taskIds: string[]) =>
  featureRecord(id, { workItems: taskIds.map((taskId) => workReference(taskId)) });

// In the second case `F` claims `a` first, which leaves `G` without tasks and so without a
// milestone to sit in. `G` becomes a root, ahead of `m` because features come first.
test.each([
  [
    "features gather their tasks under the common milestone",
    TASKS,
    [claiming("F", "b")],
    "m(F(b) a)",
  ],
  ["the first feature wins a task", TASKS, [claiming("F", "a"), claiming("G", "a")], "G m(F(a) b)"],
  [
    "differing parents make a feature a root",
    [...TASKS, workItem("c")],
    [claiming("F", "a", "c")],
    "F(a c) m(b)",
  ],
  [
    "a removed feature is left out",
    TASKS,
    [featureRecord("F", { lifecycle: "removed" })],
    "m(a b)",
  ],
  [
    "items that are each other's parent are roots",
    [workItem("x", { parentId: "y" }), workItem("y", { parentId: "x" })],
    [],
    "x y m",
  ],
  [
    "an archived parent is skipped",
    [workItem("x", { archived: true }), workItem("y", { parentId: "x" })],
    [],
    "y m",
  ],
])("%s", (_title, items, features, expected) => {
  expect(outline(tree(items, features))).toBe(expected);
});

// Each change breaks one condition on a reference: revision, products, area, account or shape. The
// feature stays as an empty root, and `a` stays under its own parent.
test.each([
  { workItemRevision: 2 },
  { scope: { ...OWNER, productIds: ["web"] } },
  { scope: { ...OWNER, areaId: "billing" } },
  { scope: { ...OWNER, accountId: "other" } },
  { relation: null },
])("a reference with %j claims nothing", (changes) => {
  const feature = featureRecord("F", { workItems: [workReference("a", changes)] });
  expect(outline(tree(TASKS, [feature]))).toBe("F m(a b)");
});

test("counts roll up, and only a feature takes its status from its children", () => {
  const running = workItem("a", {
    parentId: "m",
    executionStatus: "running",
    completedSteps: 2,
    totalSteps: 5,
  });
  // `running` shares the id `a` with an item of `TASKS` and wins by coming first, so two tasks are
  // counted, not three. The milestone stays `ready` although the feature below it turns `running`.
  expect(tree([running, ...TASKS], [claiming("F", "a", "b")])).toMatchObject([
    {
      status: "ready",
      taskCount: 2,
      completedSteps: 2,
      totalSteps: 5,
      children: [{ status: "running" }],
    },
  ]);
});

test("another account's features and steps are left out", () => {
  const scope = { ...OWNER, accountId: "other" };
  const snapshot = progressSnapshot({
    workItems: [workItem("a")],
    currentSteps: [{ ...workStep("a", "Step", "running"), scope }],
  });
  const features = [{ ...featureRecord("F", {}), ...scope, scope }];
  expect(liveWorkSidebarTree(snapshot, features, OWNER.accountId, OWNER.projectId)).toMatchObject([
    { id: "a", steps: [] },
  ]);
});

test("another account's snapshot yields nothing", () => {
  expect(
    liveWorkSidebarTree(progressSnapshot({ workItems: TASKS }), [], "other", OWNER.projectId),
  ).toEqual([]);
});
