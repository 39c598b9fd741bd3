import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { subscribeControlInvalidations } from "@zanvo/zoda/realtime/controlInvalidation";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  applyBackgroundTaskControlEvent,
  getBackgroundTaskSnapshot,
  refreshBackgroundTasks,
  setBackgroundTaskScope,
} from "./backgroundTasks";

const row = (id: string, fields: object = {}) => ({
  id,
  kind: "job",
  title: id,
  state: "running",
  createdAt: 1,
  updatedAt: 100,
  producerVersion: 1,
  ...fields,
});
const upsert = (id: string, fields?: object) =>
  applyBackgroundTaskControlEvent("task.upsert", row(id, fields));
const heldTasks = () => getBackgroundTaskSnapshot().tasks.map(({ id }) => id);

beforeEach(() => {
  setTestHost({ accountId: "account-1" });
  setBackgroundTaskScope({ accountId: "account-1", runtimeEpoch: 0 });
});

afterEach(() => {
  setBackgroundTaskScope({ accountId: null, runtimeEpoch: 0 });
  clearDefaultZanvoZodaHost();
});

test("active tasks come first, then the latest", () => {
  upsert("done", { state: "succeeded", updatedAt: 300 });
  upsert("old");
  upsert("new", { updatedAt: 200 });
  upsert("no such state", { state: "paused" });
  expect(heldTasks()).toEqual(["new", "old", "done"]);
  expect(getBackgroundTaskSnapshot().activeCount).toBe(2);
  expect(applyBackgroundTaskControlEvent("task.removed", { id: "old" })).toBe(true);
  expect(heldTasks()).toEqual(["new", "done"]);
  expect(applyBackgroundTaskControlEvent("task.moved", { id: "new" })).toBe(false);
});

test.each([
  { change: { producerVersion: 0, state: "failed", updatedAt: 900 }, taken: false },
  { change: { updatedAt: 100, title: "again" }, taken: false },
  { change: { updatedAt: 50, state: "failed" }, taken: true },
  { change: { updatedAt: 101 }, taken: true },
  { change: { producerVersion: 2, updatedAt: 50 }, taken: true },
])("a held task changes to $change: $taken", ({ change, taken }) => {
  upsert("a");
  const before = getBackgroundTaskSnapshot();
  upsert("a", change);
  expect(getBackgroundTaskSnapshot() !== before).toBe(taken);
});

test("a list replaces what was held before it was asked for, and tells of the runs that changed", async () => {
  let answer = (_response: Response): void => undefined;
  const pending = new Promise<Response>((resolve) => {
    answer = resolve;
  });
  const send = vi.fn(() => pending);
  setTestHost({ accountId: "account-1", answer: send });
  upsert("gone", { kind: "workflow.run", sourceId: "r1" });
  upsert("run", { kind: "workflow.run", sourceId: "r2" });
  const reasons: unknown[] = [];
  const stop = subscribeControlInvalidations(["workflow-runs"], (event) =>
    reasons.push([event.entityId, event.reason]),
  );

  const refreshes = [refreshBackgroundTasks(), refreshBackgroundTasks()];
  upsert("just started");
  answer(
    Response.json({
      tasks: [
        row("run", { kind: "workflow.run", sourceId: "r2", state: "succeeded", updatedAt: 200 }),
        {},
      ],
    }),
  );
  await Promise.all(refreshes);
  stop();
  expect(send).toHaveBeenCalledTimes(1);
  expect(heldTasks()).toEqual(["just started", "run"]);
  expect(reasons).toEqual([
    ["r1", "workflow-running"],
    ["r2", "workflow-succeeded"],
  ]);
});

test("a failed list keeps the tasks and says why", async () => {
  setTestHost({ accountId: "account-1", answer: () => new Response("", { status: 503 }) });
  upsert("a");
  await refreshBackgroundTasks();
  expect(getBackgroundTaskSnapshot()).toMatchObject({
    tasks: [{ id: "a" }],
    loading: false,
    error: "Background tasks failed with HTTP 503.",
  });
});

test("another account has none of the tasks, nor of an answer that was on its way", async () => {
  const answer = vi.fn(async () => Response.json({ tasks: [row("late")] }));
  setTestHost({ accountId: "account-1", answer });
  upsert("a");
  const refresh = refreshBackgroundTasks();
  setTestHost({ accountId: "account-2", answer });
  expect(heldTasks()).toEqual([]);
  await refresh;
  upsert("b");
  await refreshBackgroundTasks();
  expect(heldTasks()).toEqual([]);
  expect(answer).toHaveBeenCalledTimes(1);
});
