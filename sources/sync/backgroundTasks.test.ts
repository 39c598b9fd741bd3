/*
 * Exercises the background task store and its server actions through their exported functions,
 * against a test host whose account and HTTP answers each test chooses. Tasks enter either as
 * control events, through `upsert`, or as a list answered to a refresh, and leave through the
 * snapshot that `heldTasks` reads. The store is module state shared by the tests in this file, so
 * the hooks around each test set and reset its scope. Tests about races hold the response back,
 * change the store or the account meanwhile, and then release it.
 */
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { subscribeControlInvalidations } from "@zanvo/zoda/realtime/controlInvalidation";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  cancelBackgroundTask,
  clearTerminalBackgroundTasks,
  deleteBackgroundTask,
  retryBackgroundTask,
} from "./backgroundTaskActions";
import {
  applyBackgroundTaskControlEvent,
  bindBackgroundTaskScope,
  getBackgroundTaskSnapshot,
  refreshBackgroundTasks,
  setBackgroundTaskScope,
  subscribeBackgroundTasks,
} from "./backgroundTasks";

/**
 * The defaults are the baseline for the comparisons below: an active task at version 1 and time
 * 100. A test overrides only the fields it is about.
 */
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
/**
 * Reads through the public getter, so each call also runs the store's owner check before the ids
 * are taken.
 */
const heldTasks = () => getBackgroundTaskSnapshot().tasks.map(({ id }) => id);

beforeEach(() => {
  // The host comes first because setting the scope records the read owner derived from the current
  // default host.
  setTestHost({ accountId: "account-1" });
  setBackgroundTaskScope({ accountId: "account-1", runtimeEpoch: 0 });
});

afterEach(() => {
  // The store outlives a test, and setting an equal scope again would keep its tasks. Moving to a
  // null account drops them along with any refresh still running.
  setBackgroundTaskScope({ accountId: null, runtimeEpoch: 0 });
  clearDefaultZanvoZodaHost();
});

test("active tasks come first, then the latest", () => {
  upsert("done", { state: "succeeded", updatedAt: 300 });
  upsert("old");
  upsert("new", { updatedAt: 200 });
  // A row with an unknown state is not stored, which is why it is missing from the order and the
  // active count stays at 2.
  upsert("no such state", { state: "paused" });
  expect(heldTasks()).toEqual(["new", "old", "done"]);
  expect(getBackgroundTaskSnapshot().activeCount).toBe(2);
  expect(applyBackgroundTaskControlEvent("task.removed", { id: "old" })).toBe(true);
  expect(heldTasks()).toEqual(["new", "done"]);
  // False tells the caller that the event type is not one for this store.
  expect(applyBackgroundTaskControlEvent("task.moved", { id: "new" })).toBe(false);
});

// The stored row is running at version 1 and time 100. A lower version loses even with time 900,
// and a higher one wins even with time 50. Within one version a later time wins, an equal time
// with only a new title does not, and a change to failed wins despite its older time.
test.each([
  { change: { producerVersion: 0, state: "failed", updatedAt: 900 }, taken: false },
  { change: { updatedAt: 100, title: "again" }, taken: false },
  { change: { updatedAt: 50, state: "failed" }, taken: true },
  { change: { updatedAt: 101 }, taken: true },
  { change: { producerVersion: 2, updatedAt: 50 }, taken: true },
])("an update with $change replaces the stored task: $taken", ({ change, taken }) => {
  upsert("a");
  const before = getBackgroundTaskSnapshot();
  upsert("a", change);
  // Compares identity: an accepted update publishes a new snapshot object, while a refused one
  // returns before publishing and leaves the same object in place.
  expect(getBackgroundTaskSnapshot() !== before).toBe(taken);
});

test("a list replaces the tasks stored before its request, and invalidates the changed runs", async () => {
  let answer = (_response: Response): void => undefined;
  // The promise executor runs synchronously, so `answer` is already the real resolver when it is
  // called further down.
  const pending = new Promise<Response>((resolve) => {
    answer = resolve;
  });
  const send = vi.fn(() => pending);
  setTestHost({ accountId: "account-1", answer: send });
  upsert("gone", { kind: "workflow.run", sourceId: "r1" });
  upsert("run", { kind: "workflow.run", sourceId: "r2" });
  const reasons: unknown[] = [];
  // Subscribed after the two upserts, since those emit invalidations of their own that would
  // otherwise show up in `reasons`.
  const stop = subscribeControlInvalidations(["workflow-runs"], (event) =>
    reasons.push([event.entityId, event.reason]),
  );

  // The second call joins the first, hence the single request expected below. Both take the tasks
  // held now, "gone" and "run", as their baseline.
  const refreshes = [refreshBackgroundTasks(), refreshBackgroundTasks()];
  // Arrives after the baseline was taken, so its absence from the list does not mean that it
  // ended, and it has to survive the merge.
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
  // The run that vanished from the list is reported with the last state it was held in, and the
  // other with the state from the list.
  expect(reasons).toEqual([
    ["r1", "workflow-running"],
    ["r2", "workflow-succeeded"],
  ]);
});

test("a failed refresh keeps the tasks and reports the error", async () => {
  setTestHost({ accountId: "account-1", answer: () => new Response("", { status: 503 }) });
  upsert("a");
  await refreshBackgroundTasks();
  expect(getBackgroundTaskSnapshot()).toMatchObject({
    tasks: [{ id: "a" }],
    loading: false,
    error: "Background tasks failed with HTTP 503.",
  });
});

test("another account has none of the tasks, and a pending refresh does not run for it", async () => {
  const answer = vi.fn(async () => Response.json({ tasks: [row("late")] }));
  setTestHost({ accountId: "account-1", answer });
  upsert("a");
  // The request is sent from a microtask, so the switch of host on the next line happens before
  // it. The refresh then finds that it is no longer current and returns without fetching.
  const refresh = refreshBackgroundTasks();
  setTestHost({ accountId: "account-2", answer });
  expect(heldTasks()).toEqual([]);
  await refresh;
  // The scope still names account-1 while the host is signed in to account-2, so both this event
  // and the refresh after it are ignored.
  upsert("b");
  await refreshBackgroundTasks();
  expect(heldTasks()).toEqual([]);
  expect(answer).not.toHaveBeenCalled();
});

/** A host whose responses are held until the test releases them. */
function hostWithHeldResponse() {
  // Resolves once the request has reached the host, which lets a test act at a moment when the
  // refresh is surely waiting for its response.
  const requested = deferred<void>();
  const response = deferred<Response>();
  setTestHost({
    answer: () => {
      requested.resolve();
      return response.promise;
    },
  });
  return {
    requested: requested.promise,
    respond: (body: object) => response.resolve(Response.json(body)),
  };
}

test("a refresh does not bring back a task that was removed while it ran", async () => {
  const { requested, respond } = hostWithHeldResponse();
  upsert("a");
  const refresh = refreshBackgroundTasks();
  await requested;
  // No list has been applied yet, so the state is "loading" and not "stale".
  expect(getBackgroundTaskSnapshot().observation.state).toBe("loading");
  upsert("brief");
  // Three cases: held before the refresh, added and removed during it, and unknown to the store.
  // The removal must be remembered in each, as the list still names all three.
  const removed = ["a", "brief", "never held"];
  for (const id of removed) applyBackgroundTaskControlEvent("task.removed", { id });
  respond({ tasks: [...removed.map((id) => row(id)), row("b"), { id: "invalid" }] });
  await refresh;
  expect(heldTasks()).toEqual(["b"]);
  // One of the five rows is invalid, so four are usable and the list counts as incomplete.
  expect(getBackgroundTaskSnapshot().observation).toMatchObject({
    state: "ready",
    complete: false,
  });
});

test("a list does not undo an update that arrived while it was requested", async () => {
  const { requested, respond } = hostWithHeldResponse();
  const refresh = refreshBackgroundTasks();
  await requested;
  // Version 2 is newer than the version 1 row in the held response, so the merge must keep it.
  upsert("a", { state: "succeeded", producerVersion: 2 });
  respond({ tasks: [row("a")] });
  await refresh;
  expect(getBackgroundTaskSnapshot().tasks).toMatchObject([{ state: "succeeded" }]);
});

test.each([
  ["a refresh", refreshBackgroundTasks],
  ["a retry", () => retryBackgroundTask("a")],
])("the late response to %s stays out of the next account's list", async (_name, request) => {
  const { requested, respond } = hostWithHeldResponse();
  const pending = request();
  await requested;
  setTestHost({ accountId: "account-2" });
  // The new scope is signed in as well, so the account check alone would let the old refresh
  // through. It is stopped because it is no longer the running one.
  setBackgroundTaskScope({ accountId: "account-2", runtimeEpoch: 0 });
  // Carries both shapes, so that one body serves the refresh, which reads `tasks`, and the retry.
  respond({ tasks: [row("a")], task: row("a") });
  await pending;
  expect(heldTasks()).toEqual([]);
});

test("the previous account's failed refresh is not reported to the next", async () => {
  const { requested, respond } = hostWithHeldResponse();
  const refresh = refreshBackgroundTasks();
  await requested;
  setTestHost({ accountId: "account-2" });
  setBackgroundTaskScope({ accountId: "account-2", runtimeEpoch: 0 });
  // A body without `tasks` makes the read throw, which would set the error if the refresh were
  // still current.
  respond({});
  await refresh;
  expect(getBackgroundTaskSnapshot().error).toBeNull();
});

test("clearing the account's data empties the list and notifies in a microtask", async () => {
  const host = setTestHost();
  upsert("a");
  // Lets any notification queued by the change of host run before the listener subscribes, so that
  // the count covers only the clearing.
  await Promise.resolve();
  const listener = vi.fn();
  const unsubscribe = subscribeBackgroundTasks(listener);
  host.store.getSnapshot().clearAccountData();
  expect(listener).not.toHaveBeenCalled();
  // The store queued its notification before this await queued the continuation, so the listener
  // has run when the test resumes.
  await Promise.resolve();
  unsubscribe();
  expect(listener).toHaveBeenCalledTimes(1);
  expect(heldTasks()).toEqual([]);
});

test("a bound scope follows the host's account epoch", () => {
  const host = setTestHost({ accountId: "account-2" });
  const unbind = bindBackgroundTaskScope(host);
  // Clearing raises the host's epoch from 0 to 1, and the binding passes that on to the scope.
  host.store.getSnapshot().clearAccountData();
  unbind();
  expect(getBackgroundTaskSnapshot().scope).toEqual({ accountId: "account-2", runtimeEpoch: 1 });
});

test("cancelling, deleting and clearing apply the server's response", async () => {
  const requests: string[] = [];
  setTestHost({
    answer: (path, { method }) => {
      requests.push(`${method} ${path}`);
      // One body answers all three requests. The number 7 is not a usable id, so clearing reports
      // 1 removed task.
      return Response.json({ task: row("a/1", { state: "cancelling" }), ids: ["c", 7] });
    },
  });
  for (const id of ["a/1", "b", "c"]) upsert(id);
  await cancelBackgroundTask("a/1");
  await deleteBackgroundTask("b");
  expect(await clearTerminalBackgroundTasks()).toBe(1);
  expect(getBackgroundTaskSnapshot().tasks).toMatchObject([{ id: "a/1", state: "cancelling" }]);
  // The slash in the id has to be escaped, or it would split the path into another segment.
  expect(requests).toEqual([
    "POST /v1/background-tasks/a%2F1/cancel",
    "DELETE /v1/background-tasks/b",
    "DELETE /v1/background-tasks/terminal",
  ]);
});

// The server's own message is used when the body is JSON with an error, and the status otherwise.
test.each([
  ['{"error":"The task is still running."}', "The task is still running."],
  ["<html>", "Delete failed with HTTP 409."],
])("a refused deletion with the body %s keeps the task", async (body, message) => {
  setTestHost({ answer: () => new Response(body, { status: 409 }) });
  upsert("a");
  await expect(deleteBackgroundTask("a")).rejects.toThrow(message);
  expect(heldTasks()).toEqual(["a"]);
});
