/*
 * Checks how work records become queue rows, summary texts, running counts, sidebar items and the
 * drawer feed. Small builders make a neutral record of each kind, and a test changes just the
 * fields that matter to it. The rows are then compared by id, bucket and state, or passed on to
 * the functions that summarize and count them.
 */
import { createHash } from "node:crypto";
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import type { Session } from "@zanvo/zoda/records/session";
import type { BackgroundTask } from "@zanvo/zoda/sync/backgroundTaskRecord";
import { describe, expect, test, vi } from "vitest";
import { backgroundTask, workItem } from "../testing/workFixtures";
import { buildZanvoLiveDrawerFeed, zanvoLiveActivityFromEvent } from "./liveDrawerFeed";
import { buildLiveQueue, type LiveQueueInput, type LiveQueueTask } from "./liveQueue";
import { liveQueueRunningCount, liveQueueSummary } from "./liveQueueSummary";
import type { WorkflowQueueItem } from "./liveQueueTypes";
import {
  deriveQueuedSidebarTasks,
  queuedMessagesForScope,
  queuedMessagesScopeKey,
  queuedSidebarCoverage,
  queuedSidebarSessionIds,
} from "./queuedSidebarTasks";

/**
 * Neither thinking nor asking for anything by default, so it yields no row of its own until a test
 * changes that.
 */
function session(id: string, changes: Partial<Session> = {}): Session {
  const versions = { seq: 0, metadataVersion: 0, agentStateVersion: 0 };
  const times = { createdAt: 0, updatedAt: 0, activeAt: 0, thinkingAt: 0 };
  const state = { active: true, thinking: false, agentState: null, presence: 0 } as const;
  return { id, metadata: { title: id }, ...versions, ...times, ...state, ...changes };
}

function message(id: string, position = 0, createdAt = 0): QueuedMessage {
  return { id, text: id, localId: null, meta: {}, version: 1, position, createdAt, updatedAt: 0 };
}

function task(id: string, changes: Partial<LiveQueueTask> = {}): LiveQueueTask {
  return {
    ...workItem(id),
    projectId: "p1",
    projectTitle: "Site",
    approvalSessionId: null,
    ...changes,
  };
}

/**
 * The id and the run id in the identity agree by default. Changing one without the other makes a
 * run whose identity names another run.
 */
function workflow(changes: Partial<WorkflowQueueItem> = {}): WorkflowQueueItem {
  const scope = { kind: "project", projectId: "p1" } as const;
  const sourceIdentity = { runId: "r1", definitionId: "d", instanceId: "i", scope };
  return {
    id: "r1",
    label: "Deploy",
    state: "running",
    sourceIdentity,
    onPress: vi.fn(),
    ...changes,
  };
}

/**
 * The given input is spread last, so a test can replace an opener as well as a source.
 */
function queue(input: Partial<LiveQueueInput>) {
  const open = { openSession: vi.fn(), openJob: vi.fn(), openPi: vi.fn() };
  return buildLiveQueue({
    sessions: [],
    queues: new Map(),
    jobs: [],
    pi: [],
    workflows: [],
    ...open,
    ...input,
  });
}

// "asks" is thinking and has an open request, and the request wins. "idle" gets no row of its own,
// but its queued message does. The archived session, the failed job and the achieved task are left
// out.
test("unfinished work of every source is put in its bucket", () => {
  const openSession = vi.fn();
  const rows = queue({
    openSession,
    sessions: [
      session("asks", { agentState: { requests: { r: {} } }, thinking: true }),
      session("idle"),
      session("archived", { archived: true, thinking: true }),
    ],
    queues: new Map([["idle", [message("m")]]]),
    jobs: [
      backgroundTask("waits", { state: "waiting_for_user" }),
      backgroundTask("over", { state: "failed" }),
    ],
    pi: [
      task("next"),
      task("approval", { approvalSessionId: "s" }),
      task("odd", { executionStatus: "constructor" }),
      task("over", { executionStatus: "achieved" }),
    ],
  });
  // "constructor" is a property that every plain object inherits. A bare index into the bucket
  // table would find that function instead of falling back to "Other".
  expect(rows.map(({ id, bucket, state }) => [id, bucket, state])).toEqual([
    ["session:asks", "Needs you", "Waiting for permission"],
    ["message:idle:m", "Next", "Queued message"],
    ["job:waits", "Needs you", "waiting for user"],
    ["pi:p1:next", "Next", "ready"],
    ["pi:p1:approval", "Needs you", "Needs you: approval"],
    ["pi:p1:odd", "Other", "constructor"],
  ]);
  // The three are the session "asks", the job "waits" and the task "approval". With an unknown
  // count, the text names the first of them instead of a number.
  expect(liveQueueSummary(rows, false)).toBe("Needs you · 3 waiting");
  expect(liveQueueSummary(rows, true)).toBe("Needs you · count unknown · asks");
  const summaryOf = (...buckets: string[]) =>
    liveQueueSummary(
      rows.filter(({ bucket }) => buckets.includes(bucket)),
      false,
    );
  expect(summaryOf("Next", "Other")).toMatch(/^Queue · \d next$/);
  expect(summaryOf()).toBe("Idle · 0 planned");
  // The second row is the queued message, and pressing it opens its session. The opener must
  // receive one argument, not a trailing undefined, since the recorded calls are compared whole.
  rows[1]?.onPress();
  expect(openSession.mock.calls).toEqual([["idle"]]);
});

test("a job names what it does not belong to as null", () => {
  const job = { id: "j", title: "Index", kind: "index", state: "running" } as BackgroundTask;
  const ids = { sourceId: null, projectId: null, workspaceId: null, sessionId: null };
  expect(queue({ jobs: [job] })).toMatchObject([{ sourceIdentity: ids }]);
});

// The tasks with a blocker or an open decision keep the status "ready", which alone would put them
// in "Next".
test.each<[string, Partial<LiveQueueInput>]>([
  ["an awaiting session", { sessions: [session("s", { attention: "awaiting" })] }],
  ["a task with a blocker", { pi: [task("t", { blocker: "No access" })] }],
  ["a task with an open decision", { pi: [task("t", { decisionNeeded: "Which API?" })] }],
  ["a blocked task", { pi: [task("t", { executionStatus: "blocked" })] }],
  ["a run awaiting input", { workflows: [workflow({ state: "awaiting-human-input" })] }],
  ["a run awaiting approval", { workflows: [workflow({ state: "awaiting-human-approval" })] }],
])("%s needs the user", (_what, input) => {
  expect(queue(input)).toMatchObject([{ bucket: "Needs you" }]);
});

describe("workflow rows", () => {
  // Rebuilds the row id independently: a SHA-256 over a versioned prefix, a NUL character and a
  // JSON list of the scope, definition, instance and run. A change to the prefix, the order of the
  // fields or the separator changes the id of these rows.
  const digest = createHash("sha256")
    .update('zanvo-live-queue-workflow-v1\0["workflow","project","p1","d","i","r1"]')
    .digest("hex");
  const summarize = (workflows: WorkflowQueueItem[]) =>
    queue({ workflows }).map(({ id, sourceIntegrity }) => [id, sourceIntegrity?.reason]);

  // Two equal observations collapse into one row. When one says running and the other waiting,
  // neither can be preferred, so both stay, both are marked, and the second gets a suffix that
  // keeps the ids distinct.
  test("a repeated run is one row, unless its states differ", () => {
    expect(summarize([workflow(), workflow()])).toEqual([[`workflow:${digest}`, undefined]]);
    expect(summarize([workflow(), workflow({ state: "waiting" })])).toEqual([
      [`workflow:${digest}`, "ambiguous-workflow-mirror"],
      [`workflow:${digest}:observation:1`, "ambiguous-workflow-mirror"],
    ]);
  });

  // The item is called "r2" while its identity says "r1". The row then keeps the plain id instead
  // of a digest and carries the reason.
  test("a run whose identity names another run is not counted", () => {
    expect(summarize([workflow({ id: "r2" })])).toEqual([
      ["workflow:r2", "source-identity-unavailable"],
    ]);
  });

  // The job has the run's id as its source, so it may be the same work seen twice. Nothing
  // contradicts that in the first two cases, and the count is unknown. A different project or
  // workspace proves two separate runs, which gives 2.
  test.each([
    [{}, null],
    [{ projectId: "p1", workspaceId: "w1" }, null],
    [{ projectId: "p2" }, 2],
    [{ workspaceId: "w2" }, 2],
  ])("beside a mirror job %j the running count is %s", (place, count) => {
    const jobs = [backgroundTask("j", { kind: "workflow.run", sourceId: "r1", ...place })];
    expect(
      liveQueueRunningCount(queue({ jobs, workflows: [workflow({ workspaceId: "w1" })] })),
    ).toBe(count);
  });
});

// Null means unknown and differs from 0. A disabled source has no say in the count.
test("a source that does not cover the account makes the count unknown", () => {
  const source = { state: "ready", complete: true, coverage: { kind: "unknown" } } as const;
  expect(liveQueueRunningCount([], [{ ...source, enabled: true }])).toBeNull();
  expect(liveQueueRunningCount([], [{ ...source, enabled: false }])).toBe(0);
});

describe("the queued sidebar", () => {
  // Within a session the position decides, between sessions the age of the message at the head.
  // After b0 (5) and a0 (10) comes a1, although it was created at 1, then b1 (20) and a2 (30). The
  // list ends after five items while the total counts b2 too, but not the message of the unknown
  // session.
  test.each([false, true])("keeps each queue's order whatever the input order (%s)", (reversed) => {
    const order = <Item>(items: Item[]) => (reversed ? items.reverse() : items);
    const queues = new Map([
      ["a", order([message("a0", 0, 10), message("a1", 1, 1), message("a2", 2, 30)])],
      ["b", order([message("b0", 0, 5), message("b1", 1, 20), message("b2", 2, 40)])],
      ["unknown", [message("x")]],
    ]);
    const { items, total } = deriveQueuedSidebarTasks(order([session("a"), session("b")]), queues);
    expect([items.map(({ message }) => message.id), total]).toEqual([
      ["b0", "a0", "a1", "b1", "a2"],
      6,
    ]);
  });

  // Session 0 is the oldest, but its turn is in flight, so it is read beside the 31 newest, 9 to
  // 39. That makes 32 of 40, returned in string order.
  test("reads the running and the newest sessions, and reports the gap", () => {
    const sessions = Array.from({ length: 40 }, (_, index) =>
      session(`s${index}`, { createdAt: index, turnInFlight: index === 0 }),
    );
    const ids = queuedSidebarSessionIds(sessions);
    expect(ids).toEqual(
      sessions
        .map(({ id }) => id)
        .filter((_, index) => index === 0 || index > 8)
        .sort(),
    );
    // Sessions 1 to 8 were not read, so the result covers just the listed sessions. Once they are
    // absent from the account's list, the same ids cover the account.
    expect(queuedSidebarCoverage(ids, sessions, true).kind).toBe("sessions");
    expect(queuedSidebarCoverage(ids, sessions.slice(9), true).kind).toBe("account");
  });
});

describe("the drawer feed", () => {
  // The cancelling job and the ready task are not among the runs, and the cancelled run is not
  // reported as activity. Steps are found by run id, facts by the row id of the task.
  test("holds active work with its origin, and work that succeeded or failed", () => {
    const estimate = { etaMs: 1000, costUsd: null };
    const ended = { name: "Lint", createdAt: 1, finishedAt: 7, startedByUser: true };
    const feed = buildZanvoLiveDrawerFeed({
      jobs: [
        backgroundTask("waits", { state: "waiting_for_user", sessionId: "s1" }),
        backgroundTask("stops", { state: "cancelling" }),
        backgroundTask("broke", { state: "failed", finishedAt: 9 }),
      ],
      pi: [task("t", { executionStatus: "running" }), task("next")],
      workflows: [workflow()],
      runs: [
        { ...ended, runId: "f", state: "failed" },
        { ...ended, runId: "c", state: "cancelled" },
      ],
      steps: new Map([["r1", { done: 1, total: 4 }]]),
      facts: new Map([
        ["pi:p1:t", { title: "Plain", attentionLabel: null, progress: null, estimate }],
      ]),
    });
    expect(feed.runs).toMatchObject([
      { status: "needs-you", sessionId: "s1" },
      { kind: "flow", scope: { projectId: "p1" }, progress: { done: 1, total: 4 } },
      { plainLabel: "Plain", workItemId: "t", estimate },
    ]);
    // The job that ended at 9 comes before the run that ended at 7.
    expect(feed.activity.map(({ id, kind }) => [id, kind])).toEqual([
      ["event-task:broke", "taskFailed"],
      ["event-run:f", "workflowFailed"],
    ]);
  });

  // The prefix and the 200 characters make 206, which are cut to 160 after spaces and slashes have
  // become underscores.
  test("makes event ids safe and leaves out machine notices", () => {
    const event = {
      id: "a b/".repeat(50),
      text: "",
      at: 1,
      tone: "attention",
      target: null,
    } as const;
    expect(zanvoLiveActivityFromEvent({ ...event, kind: "mail" })?.id).toBe(
      `event-${"a_b_".repeat(50)}`.slice(0, 160),
    );
    expect(zanvoLiveActivityFromEvent({ ...event, kind: "machine" })).toBeNull();
  });
});

// The map holds one session with an empty queue, so its size tells a visible result (1) from a
// hidden one (0).
test("queues that were read for another account are hidden", () => {
  const state = { scopeKey: queuedMessagesScopeKey("a", "server"), queues: new Map([["s", []]]) };
  const visibleTo = (accountId: string) =>
    queuedMessagesForScope(state, queuedMessagesScopeKey(accountId, "server")).size;
  expect([visibleTo("a"), visibleTo("b")]).toEqual([1, 0]);
});
