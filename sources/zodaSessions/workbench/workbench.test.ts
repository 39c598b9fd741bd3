/*
 * Turns small tables of work items into entities and checks what the queue, the plan and the
 * forecast make of them. `build` expands a table into the records, feature list and step counts
 * that `workbenchEntities` takes, and the tests pass its result on to the function they check.
 * Entities keep the table's order, which some tests rely on when they pick one by index. The last
 * test covers branch names, the default plan and release ids, and needs no entities.
 */
import { expect, test } from "vitest";
import { indexEntities, type WorkbenchRecord, workbenchEntities } from "./entities";
import { workbenchEstimate, workbenchForecast } from "./forecast";
import {
  defaultWorkbenchPlan,
  inheritedWorkbenchItemPlan,
  normalizeWorkbenchReleaseId,
  validWorkbenchBranch,
  workbenchBranchesSet,
} from "./plan";
import {
  isWorkbenchQueueFinished,
  nextRunnableWorkbench,
  suggestedWorkbenchQueue,
  workbenchLeaves,
} from "./queue";

/**
 * Tables state hours, while estimates and forecasts use milliseconds, so both sides of a
 * comparison go through this factor.
 */
const HOUR = 3_600_000;

/**
 * `parent`, `hours` and `after` are shorthands that `build` expands. Other fields, such as `kind`
 * or `status`, reach the record's payload unchanged.
 */
interface Item {
  readonly parent?: string;
  readonly hours?: number;
  readonly after?: string[];
  readonly [payloadField: string]: unknown;
}

const ref = (recordId: string) => ({ recordKind: "work_item", recordId }) as const;
const ids = (list: readonly { recordId: string }[]) => list.map(({ recordId }) => recordId);
const feature = (recordId: string, ...items: string[]) => ({
  recordId,
  payload: { workItems: items.map((workItemId) => ({ workItemId })) },
});

/** Every item has two steps, one of them completed, and costs a dollar an hour. */
function build(items: Record<string, Item>, features: WorkbenchRecord[] = []) {
  const entries = Object.entries(items);
  // An item without `hours` gets an undefined estimate, which is how a case asks for unknown work.
  // The rest of the item is spread last, so it can override the fields above it.
  const records = entries.map(([recordId, { parent, hours, ...payload }]) => ({
    recordId,
    payload: {
      primaryParent: { id: parent },
      estimate: hours && {
        status: "recorded",
        remainingDurationMilliseconds: hours * HOUR,
        remainingCostUsd: hours,
      },
      ...payload,
    },
  }));
  const workItems = entries.map(([id, { after = [] }]) => ({
    id,
    completedSteps: 1,
    totalSteps: 2,
    dependsOnWorkItemIds: after,
  }));
  return workbenchEntities(records, features, { workItems, currentSteps: [] });
}

// F2 is listed before F1 and both claim T1, so the result shows that the id decides and not the
// order of the list.
test("the first feature by id takes its goal's items; a milestone keeps its own", () => {
  const entities = build(
    {
      G: { kind: "goal" },
      M: { kind: "milestone" },
      T1: { parent: "G" },
      T2: { parent: "G", archived: true },
      T3: { parent: "M" },
    },
    [feature("F2", "T1"), feature("F1", "T1", "T2", "T3")],
  );
  const byKey = indexEntities(entities);
  // Three items of two steps give 6, so the archived T2 and the milestone's T3 still count towards
  // the feature.
  expect(byKey.get("feature:F1")).toMatchObject({ parentKey: "work_item:G", totalSteps: 6 });
  expect(byKey.get("work_item:T1")?.parentKey).toBe("feature:F1");
  expect(byKey.get("work_item:T3")?.parentKey).toBe("work_item:M");
  // T3 hangs below M, which has no parent, so F1's item list is its one link to G. The archived T2
  // is left out.
  expect(ids(workbenchLeaves([ref("G")], entities).map((leaf) => leaf.ref))).toEqual(["T1", "T3"]);
  expect(ids(suggestedWorkbenchQueue(entities))).toEqual(["F1", "F2", "T3"]);
});

test.each([
  ["achieved", "achieved", true],
  ["cancelled", "cancelled", true],
  ["verifying", "running", false],
])("a goal with an achieved and a %s task is %s", (status, expected, finished) => {
  // G has no status of its own, so the expected one has to come from its two tasks.
  const entities = build({
    G: { kind: "goal" },
    T1: { parent: "G", status: "achieved" },
    T2: { parent: "G", status },
  });
  expect(entities[0]?.status).toBe(expected);
  expect(isWorkbenchQueueFinished(ref("G"), entities)).toBe(finished);
});

test("every walk survives a cycle, and an item inherits from its nearest planned ancestor", () => {
  const entities = build({
    A: { parent: "B" },
    B: { parent: "A" },
    C: { parent: "B", kind: "bug", hours: 1 },
  });
  // A and B are each other's parent, so a walk down from A meets A again. Only C has an estimate:
  // one hour, hence a cost of 1.
  expect(workbenchEstimate(ref("A"), entities)).toMatchObject({ count: 1, cost: 1 });
  expect(isWorkbenchQueueFinished(ref("A"), entities)).toBe(false);

  const blank = { fastMode: false, strategy: "inherit", branch: null, targets: [], launch: null };
  const items = [
    { ...blank, item: ref("A"), branch: "far", strategy: "team", fastMode: true },
    { ...blank, item: ref("B"), branch: "near", verification: {} },
  ];
  const plan = { ...defaultWorkbenchPlan("account", "project"), items };
  // C has no plan item. B, the nearer ancestor, supplies the branch, but its strategy is
  // "inherit", so "team" comes from A. A's fast mode and B's verification are not passed on. The
  // call runs for A and B as well, so it must also end when it starts inside the cycle.
  expect(entities.map((entity) => inheritedWorkbenchItemPlan(entity, entities, plan))[2]).toEqual({
    ...blank,
    item: ref("C"),
    strategy: "team",
    branch: "near",
    targets: ["next", "main"],
  });
});

test("the next task needs its dependencies and a slot; a release needs no slot", () => {
  const entities = build({
    A: { status: "running" },
    B: { after: ["A"] },
    C: {},
    R: { kind: "release" },
  });
  const next = (maxTasks: number) =>
    nextRunnableWorkbench(["A", "B", "C", "R"].map(ref), entities, maxTasks);
  // With two slots, A holds one, B waits for A, and C takes the other. With one slot, A fills it,
  // so C has to wait and the release R is next.
  expect([next(2)?.title, next(1)?.title]).toEqual(["C", "R"]);
});

/**
 * One slot needs 2 + 2 + 1 = 5 hours. With two, A and B run side by side and C follows A, so the
 * work ends after 3 hours while the effort stays 5.
 */
const chain = { A: { hours: 2 }, B: { hours: 2 }, C: { hours: 1, after: ["A"] } };
const unknownFinish = { projectedFinishDate: null, deadlineStatus: "unknown" };

test.each<[string, Record<string, Item>, number, object]>([
  [
    "one slot",
    chain,
    1,
    { duration: 5 * HOUR, cost: 5, projectedFinishDate: "2026-01-08", deadlineStatus: "late" },
  ],
  [
    "two slots",
    chain,
    2,
    { duration: 3 * HOUR, remainingEffort: 5 * HOUR, deadlineStatus: "on_time" },
  ],
  ["a release", { A: { hours: 2 }, B: { hours: 2, kind: "release" } }, 1, { duration: 2 * HOUR }],
  ["no work", {}, 1, { duration: 0, projectedFinishDate: "2026-01-05" }],
  ["no estimate", { ...chain, A: {} }, 1, { duration: null, knownDuration: 3 * HOUR, unknown: 1 }],
  [
    "a paused task",
    { ...chain, B: { hours: 2, status: "paused" } },
    1,
    { blocked: true, knownDuration: 3 * HOUR },
  ],
  [
    "a cancelled dependency",
    { ...chain, A: { status: "cancelled" } },
    1,
    { blocked: true, duration: null },
  ],
  [
    "other running work",
    { ...chain, X: { status: "running" } },
    2,
    { blocked: true, knownDuration: 0 },
  ],
  ["a finish beyond all dates", { A: { hours: 2e9 } }, 1, unknownFinish],
  ["a finish after the year 9999", { A: { hours: 1e7 } }, 1, unknownFinish],
])("the forecast with %s", (_, items, maxTasks, expected) => {
  const options = { maxTasks, asOfUtc: "2026-01-05T20:00:00Z", deadline: "2026-01-06" };
  // The queue names A, B and C in every case, even where the table lacks them, so refs without an
  // entity must add nothing. X is in no queue, yet its running state affects the forecast.
  expect(workbenchForecast(["A", "B", "C"].map(ref), build(items), options)).toMatchObject(
    expected,
  );
});

test("branch names, the default plan and planned releases", () => {
  const valid = ["release/1.0", "feature_x-2"];
  const invalid = [
    "",
    "-f",
    "--force",
    "a..b",
    "/x",
    "x/",
    "x.",
    "X.LOCK",
    "a//b",
    "a b",
    "x".repeat(121),
  ];
  // `filter` keeps the order, so this one comparison fails both when a good name is dropped and
  // when a bad one passes.
  expect([...valid, ...invalid].filter(validWorkbenchBranch)).toEqual(valid);

  const isSet = (defaultBranch: string) =>
    workbenchBranchesSet(
      defaultWorkbenchPlan("a", "p", { phase: "prototyping", defaultBranch }).versions,
    );
  expect([isSet("develop"), isSet("next")]).toEqual([true, false]);
  // Thirty-two letters after the prefix give null even in upper case; thirty-one do not.
  expect(normalizeWorkbenchReleaseId(`planned_${"A".repeat(32)}`)).toBeNull();
  expect(normalizeWorkbenchReleaseId(`planned_${"a".repeat(31)}`)).not.toBeNull();
});
