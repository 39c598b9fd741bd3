/*
 * Checks how hub events become cache invalidations and how long the client waits between
 * connection attempts. The event tests collect what is emitted while one function runs and compare
 * topics, order and members. The retry tests use a fixed random value, bounds or a fake clock,
 * because the delays are jittered.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { applyDomainEvent, invalidateChangedFiles } from "./controlEvents";
import {
  type ControlInvalidationEvent,
  subscribeControlInvalidations,
} from "./controlInvalidation";
import { HubRetryPolicy, InfiniteJitterRetryPolicy, initialRetryDelayMs } from "./hubRetry";

const EVERY_TOPIC = [
  "checkpoints",
  "entities",
  "git-status",
  "memory-pack",
  "notifications",
  "workspace-files",
];

/**
 * Stops listening as soon as `act` returns, so only invalidations that are emitted synchronously
 * are collected.
 */
function invalidationsOf(act: () => void): ControlInvalidationEvent[] {
  const emitted: ControlInvalidationEvent[] = [];
  const stop = subscribeControlInvalidations(EVERY_TOPIC, (event) => emitted.push(event));
  act();
  stop();
  return emitted;
}

// The second path has no slash before `.zanvo`, so it counts as an ordinary file. The third shows
// that backslashes and upper case make no difference.
test.each([
  ["/home/me/app/main.ts", ["git-status", "workspace-files"]],
  [".zanvo/state.json", ["git-status", "workspace-files"]],
  ["C:\\App\\.Zanvo\\Checkpoints\\1", ["workspace-files", "checkpoints"]],
  ["/app/.zanvo/memory.db", ["workspace-files", "memory-pack"]],
  [undefined, ["git-status", "workspace-files"]],
])("a change to %s invalidates %j", (path, topics) => {
  const emitted = invalidationsOf(() =>
    invalidateChangedFiles({ path, sessionId: "s1", machineId: 7 }),
  );
  // The comparison covers the order of the topics too, not only which ones were emitted.
  expect(emitted.map(({ topic }) => topic)).toEqual(topics);
  // The numeric machine id becomes null, while the valid session id next to it is kept.
  expect(emitted[0]).toMatchObject({
    sessionId: "s1",
    machineId: null,
    reason: "filesystem-change",
  });
});

test.each([
  [
    { type: "suite.notification.state", subject: { id: "n1" } },
    { topic: "notifications", entityId: "n1", reason: "suite.notification.state" },
  ],
  [
    { type: "zanvo.workflow.vnext.saved", subject: { id: "f1" }, data: { workspaceId: "w1" } },
    {
      topic: "entities",
      entityType: "workflow-vnext",
      entityId: "f1",
      workspaceId: "w1",
      reason: "workflow-vnext-updated",
    },
  ],
  [
    { type: "execution.updated", data: { executionId: "e1" } },
    { topic: "entities", entityType: "execution", entityId: "e1", reason: "execution-updated" },
  ],
  [{ type: "message.ingested" }, { topic: "memory-pack", reason: "message.ingested" }],
  [{ type: "something.else" }, undefined],
])("the durable event %j becomes an invalidation", (event, expected) => {
  const emitted = invalidationsOf(() => applyDomainEvent({ eventId: "1", ...event }));
  // For an unknown type the list must be empty, so such an event invalidates nothing.
  expect(emitted).toEqual(expected ? [expected] : []);
});

test("retry delays grow up to a limit, and retries never stop", () => {
  // The expected numbers fit a base of 1000 ms that doubles with each attempt, spread by a quarter
  // either way and cut at 30,000. Attempt 1 gives 1500 to 2500; attempt 5 would have a base of
  // 32,000, is held to 30,000 and so starts at 22,500.
  const earliest = [0, 1, 4, 5, 50].map((attempt) => initialRetryDelayMs(attempt, () => 0));
  const latest = [0, 1, 4, 5, 50].map((attempt) => initialRetryDelayMs(attempt, () => 0.9999));
  expect(earliest).toEqual([750, 1500, 12_000, 22_500, 22_500]);
  expect(latest).toEqual([1249, 2499, 19_999, 30_000, 30_000]);

  const policy = new InfiniteJitterRetryPolicy();
  const wait = (previousRetryCount: number) =>
    policy.nextRetryDelayInMilliseconds({ previousRetryCount });
  // The first retry comes at once. Later ones spread around a base: 500 ms gives 375 to 625 for a
  // count of 1.
  expect([wait(0), wait(0)]).toEqual([0, 0]);
  expect(wait(1)).toBeGreaterThanOrEqual(375);
  expect(wait(1)).toBeLessThan(625);
  // Even after 1000 retries the policy returns a number. SignalR stops reconnecting when it gets
  // null.
  expect(wait(1000)).toBeGreaterThanOrEqual(7500);
  expect(wait(1000)).toBeLessThanOrEqual(10_000);
});

test("connections that are lost at once are restored ever more slowly, until one holds", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const policy = new HubRetryPolicy();
  const waits = Array.from({ length: 8 }, () => {
    // The count is 0 each time, as for a new loss, so the growth has to come from what the policy
    // itself remembers.
    const wait = policy.nextRetryDelayInMilliseconds({ previousRetryCount: 0 });
    // Passes the wait plus 5 ms, which stands for a connection that is lost almost at once.
    vi.advanceTimersByTime(wait + 5);
    return wait;
  });
  expect(waits[0]).toBe(0);
  expect(waits[2]).toBeGreaterThanOrEqual(750);
  expect(waits[7]).toBeGreaterThanOrEqual(7500);
  // Ten seconds without a loss count as a connection that held, so the next wait is 0 again.
  vi.advanceTimersByTime(10_000);
  expect(policy.nextRetryDelayInMilliseconds({ previousRetryCount: 0 })).toBe(0);
});
