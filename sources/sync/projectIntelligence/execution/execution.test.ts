/*
 * Exercises the readers of execution progress and task control against scripted server responses,
 * together with the projection helpers that turn an overview into what a task shows. The builders
 * at the top produce one consistent attempt "a1" on task "w1", and a case usually changes a single
 * part of it, so a refusal can be traced to that change. Responses are scripted before the call
 * that consumes them. The assertions cover both the values returned and the error a mismatched
 * response must raise.
 */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { describe, expect, test } from "vitest";
import {
  fetchProjectIntelligenceExecutionProgress,
  fetchProjectIntelligenceExecutionProgressEvents,
} from "../../apiProjectIntelligenceExecutionProgress";
import {
  projectedRemaining,
  projectedSteps,
  taskExecution,
  unconfirmedExecution,
} from "../../executionProjection";
import { controlWorkbenchTask, getWorkbenchTaskSafety } from "../../workbenchTaskControl";
import { filled, SCOPE, TIME } from "../testing/fixtures";
import type { ForecastProjection } from "./forecast";
import { isExecutionProgressOverview } from "./overview";

const IDS = { attemptId: "a1", workItemId: "w1" };
const TASK = { id: "w1", revision: 1 };

/**
 * The input argument is spread last, so a case can override any default, including the attempt id.
 * The account and project come from SCOPE and have to be changed on the finished event instead.
 */
function event(cursor: number, input: object = {}) {
  return {
    ...SCOPE,
    eventId: "e",
    cursor,
    sessionId: "s1",
    receivedAtUtc: TIME,
    input: {
      ...IDS,
      workItemRevision: 1,
      sequence: 0,
      kind: "note",
      summary: "",
      occurredAtUtc: TIME,
      evidence: [],
      ...input,
    },
  };
}

/**
 * The binding repeats the account, session and attempt of the surrounding event, because a turn
 * end is accepted only when all three agree. The sequence goes from 1 to 2 to satisfy the ordering
 * rule.
 */
const turnEnd = event(1, {
  kind: "zoda_turn_ended",
  zodaTurn: {
    receipt: {
      schemaVersion: 1,
      executionOutcome: "completed",
      binding: { accountId: "account-1", sessionId: "s1", acceptedMessageId: "m", turnId: "a1" },
    },
    startMessageId: "m1",
    startSequence: 1,
    terminalMessageId: "m2",
    terminalSequence: 2,
  },
});

/**
 * The smallest consistent safety view for "w1": amounts and counters are 0, and optional details
 * are null. The task id inside the state has to match the task the view is requested for.
 */
const safety = {
  workItemRevision: 1,
  releaseId: null,
  releaseBudgetUsd: null,
  ...filled(
    "taskBudgetUsd taskSpentUsd releaseSpentUsd unknownCostCalls taskUnknownCostCalls releaseUnknownCostCalls retryLimit",
    0,
  ),
  state: {
    retriesUsed: 0,
    retryPending: false,
    workItemId: "w1",
    ...filled(
      "failureSummary lastFailureSessionId pauseReason raisedTaskBudgetUsd pendingStopSessionIds acknowledgedStopSessionIds stopOwnerSessionId projectId",
      null,
    ),
  },
};

const pending = {
  state: "pending",
  pendingCount: 1,
  sinceUtc: TIME,
  observedAtUtc: TIME,
  reason: null,
};
/**
 * Clears the three estimate members together. An overview with a pending approval is refused while
 * it has an estimate, and so is one where only some of the three are set.
 */
const noEstimate = filled("remainingDurationMilliseconds estimatedFinishAtUtc etaBasis", null);

/**
 * Changes are merged one level deep and last, so a changed approvalWait or attempts list replaces
 * the default completely.
 */
function overview(changes: { attempt?: object; projection?: object; root?: object } = {}) {
  const attempt = {
    ...IDS,
    sessionId: "s1",
    workItemRevision: 1,
    lastSequence: 0,
    completedCheckpoints: 0,
    hasSequenceGaps: false,
    incidents: [],
    events: [event(1)],
    isCurrentOwner: true,
    ...changes.attempt,
  };
  // The attempt and current revisions are both 1, in line with scopeMatchesCurrentRevision being
  // true. Three of five steps and 90,000 milliseconds are the figures that later tests expect
  // back.
  const projection = {
    ...IDS,
    attemptWorkItemRevision: 1,
    currentWorkItemRevision: 1,
    scopeMatchesCurrentRevision: true,
    phaseKind: "Working",
    canonicalAchieved: false,
    canonicalVerificationStatus: "",
    hasSequenceGaps: false,
    missingCoverageReasons: [],
    verifiedStepCount: 3,
    totalCurrentStepCount: 5,
    remainingDurationMilliseconds: 90_000,
    estimatedFinishAtUtc: TIME,
    etaBasis: "recorded_estimate",
    ...filled(
      "expectedPhaseUntilUtc elapsedMilliseconds verifiedCriteriaCount totalCriteriaCount completedCheckpoints earliestEtaUtc latestEtaUtc etaProvenance accounting",
      null,
    ),
    approvalWait: {
      state: "none",
      pendingCount: 0,
      sinceUtc: null,
      observedAtUtc: null,
      reason: null,
    },
    ...changes.projection,
  };
  return {
    projectId: "p:1",
    snapshotAtUtc: TIME,
    truncated: false,
    attempts: [attempt],
    forecasts: [{ ...IDS, projection }],
    ...changes.root,
  };
}

/**
 * Scripts one response and starts the one request that uses it, so each call stands alone and a
 * test can await the result or the rejection.
 */
function read(changes?: Parameters<typeof overview>[0]) {
  scriptResponses(overview(changes));
  return fetchProjectIntelligenceExecutionProgress("p:1", "account-1");
}

describe("the overview", () => {
  // Each row breaks one rule of an otherwise accepted overview. For example, "half an estimate"
  // removes only etaBasis while the duration and finish time stay, and "a turn end without an
  // outcome" adds the final event but leaves the attempt without a finish time or outcome.
  test.each([
    ["a null optional list", { root: { taskSafety: null } }],
    ["too few forecasts", { root: { forecasts: [] } }],
    [
      "a forecast for another attempt",
      { root: { forecasts: [{ ...IDS, attemptId: "a2", projection: null }] } },
    ],
    ["another task's safety view", { root: { taskSafety: [{ workItemId: "w2", safety }] } }],
    ["65 events", { attempt: { events: Array(65).fill(event(1)) } }],
    ["another account's event", { attempt: { events: [{ ...event(1), accountId: "other" }] } }],
    ["a null turn on an ordinary event", { attempt: { events: [event(1, { zodaTurn: null })] } }],
    ["a turn end without an outcome", { attempt: { events: [turnEnd] } }],
    [
      "an outcome that differs from its receipt",
      { attempt: { events: [turnEnd], finishedAtUtc: TIME, zodaTurnOutcome: "failed" } },
    ],
    ["an estimate while an approval is pending", { projection: { approvalWait: pending } }],
    ["half an estimate", { projection: { etaBasis: null } }],
    ["a current scope of another revision", { projection: { currentWorkItemRevision: 2 } }],
  ])("is refused for %s", async (_name, changes) => {
    await expect(read(changes)).rejects.toThrow("overview was invalid");
  });

  test("gives a running task its steps and time; an unconfirmed copy keeps only the steps", async () => {
    // The safety view names "w1", the task of the attempt in the overview; the table above shows
    // that one for "w2" is refused.
    const confirmed = await read({ root: { taskSafety: [{ workItemId: "w1", safety }] } });
    const unconfirmed = unconfirmedExecution(confirmed);
    const shown = [confirmed, unconfirmed].map((each) => {
      const { projection } = taskExecution(each, TASK);
      return [projectedSteps(projection), projectedRemaining(projection)];
    });
    expect(shown).toEqual([
      [{ done: 3, total: 5 }, 90_000],
      [{ done: 3, total: 5 }, null],
    ]);
    // The unconfirmed copy must still pass the overview check, so removing the time may not leave
    // a half-filled estimate behind.
    expect(isExecutionProgressOverview(unconfirmed, SCOPE)).toBe(true);
  });

  // Each row spoils the step count and the time at once. Six of five steps is as impossible as a
  // negative count, and a total of 0 gives null rather than "0 of 0".
  test.each([
    { verifiedStepCount: -1, remainingDurationMilliseconds: -1 },
    { verifiedStepCount: 2.5, remainingDurationMilliseconds: Number.POSITIVE_INFINITY },
    { verifiedStepCount: 6, remainingDurationMilliseconds: Number.NaN },
    { verifiedStepCount: 0, totalCurrentStepCount: 0, remainingDurationMilliseconds: null },
  ])("gives neither impossible counts nor impossible times (%#)", async (changes) => {
    const { projection } = taskExecution(await read(), TASK);
    // The values are put in after the overview has been read, so the helpers are tested on their
    // own and not shielded by the response check. The cast is needed because the projection may be
    // null.
    const changed = { ...projection, ...changes } as ForecastProjection;
    expect([projectedSteps(changed), projectedRemaining(changed)]).toEqual([null, null]);
  });

  // The attempt ran against revision 1, so its progress says nothing certain about revision 2 of
  // the same task.
  test("has no projection for a later revision of the task", async () => {
    expect(taskExecution(await read(), { ...TASK, revision: 2 }).projection).toBeNull();
  });

  // The estimate has to be cleared as well, otherwise reading the overview would fail before the
  // session could be looked up.
  test("names the session that waits for an approval", async () => {
    expect(
      taskExecution(await read({ projection: { ...noEstimate, approvalWait: pending } }), TASK)
        .approvalSessionId,
    ).toBe("s1");
  });

  // Three separate reasons: the turn has ended, the attempt is no longer the current owner, or the
  // phase itself says so. The first row sets the event, finish time and outcome together because
  // they must agree.
  test.each([
    { attempt: { events: [turnEnd], finishedAtUtc: TIME, zodaTurnOutcome: "completed" } },
    { attempt: { isCurrentOwner: false } },
    { projection: { phaseKind: "StaleOwner" } },
  ])("has no projection for an attempt that no longer runs (%#)", async (changes) => {
    expect(taskExecution(await read(changes), TASK).projection).toBeNull();
  });
});

// Columns are the events, the next cursor, whether more follow, and whether the page is accepted.
// After cursor 4, events 5 and 9 must end in cursor 9, and 8 is refused. A repeated 5, an event at
// 4 itself and an event of attempt "a2" are refused too. An empty page passes with the cursor left
// at 4 and nothing more to come.
test.each([
  [[event(5), event(9)], 9, true, true],
  [[], 4, false, true],
  [[event(5), event(9)], 8, true, false],
  [[event(5), event(5)], 9, true, false],
  [[event(4)], 9, false, false],
  [[], 9, true, false],
  [[event(5, { attemptId: "a2" })], 9, false, false],
])("event page %# after cursor 4", async (events, nextCursor, hasMore, accepted) => {
  scriptResponses({ projectId: "p:1", events, nextCursor, hasMore });
  const page = fetchProjectIntelligenceExecutionProgressEvents("p:1", "account-1", "w1", "a1", 4);
  if (accepted) expect(await page).toMatchObject({ nextCursor });
  else await expect(page).rejects.toThrow("did not advance monotonically");
});

// The cursor is in order here, so only the foreign account can cause the refusal, and the
// different message shows which check caught it.
test("an event page is refused for another account's event", async () => {
  const events = [{ ...event(1), accountId: "other" }];
  scriptResponses({ projectId: "p:1", events, nextCursor: 1, hasMore: false });
  await expect(
    fetchProjectIntelligenceExecutionProgressEvents("p:1", "account-1", "w1", "a1"),
  ).rejects.toThrow("outside the requested project");
});

describe("task control", () => {
  const request = {
    action: "stop",
    expectedRevision: 1,
    expectedOwnerSessionId: "s1",
    expectedOwnerEpoch: null,
    expectedAttemptId: "a1",
    operationId: "op1",
  } as const;
  // The same expectations as in the request, under the names the response uses. A response has to
  // repeat all of them to be taken as the answer to this request.
  const target = { sessionId: "s1", ownerEpoch: null, attemptId: "a1", workItemRevision: 1 };
  const control = {
    state: "stop_pending",
    requestedAction: "stop",
    operationId: "op1",
    target,
    ...filled("pause stop", { allowed: false, reason: "Stopping" }),
  };
  // Revision 2 follows the expected revision 1. The first row of the mismatch table sends back
  // revision 1, which is refused.
  const result = { zoda: "accepted", revision: 2, replayed: false, control };
  const stop = (accountId = "account-1") => controlWorkbenchTask("p:1", "w1", accountId, request);

  // One response is scripted for two calls, and the request list must have exactly one entry. This
  // proves that the call for the other account failed before sending anything. The colon in the
  // project id must arrive encoded in the path.
  test("acts only for the active account", async () => {
    const { requests } = scriptResponses(result);
    await expect(stop("other")).rejects.toThrow("The active task account changed.");
    expect(await stop()).toEqual(result);
    expect(requests).toMatchObject([
      { path: "/v1/projects/p%3A1/intelligence/work-items/w1/execution-control", body: request },
    ]);
  });

  // Each row changes one member that ties the answer to the request. The last one uses an epoch of
  // 0 where null was expected, so a comparison that treated both as "no epoch" would fail this
  // test.
  test.each([
    { revision: 1 },
    { control: { ...control, operationId: "op2" } },
    { control: { ...control, target: { ...target, attemptId: "a2" } } },
    { control: { ...control, target: { ...target, sessionId: "s2" } } },
    { control: { ...control, requestedAction: "pause" } },
    { control: { ...control, target: { ...target, ownerEpoch: 0 } } },
  ])("refuses a response about another attempt (%#)", async (changes) => {
    scriptResponses({ ...result, ...changes });
    await expect(stop()).rejects.toThrow("does not match the requested attempt");
  });

  // Every row contradicts another part of the view: a state for a different task, partial coverage
  // without a reason, a review of revision 2 for a task at revision 1, or a permitted stop without
  // a target.
  test.each([
    { state: { ...safety.state, workItemId: "w2" } },
    { taskCostCoverage: { state: "partial", reasons: [] } },
    { review: { state: "accepted", workItemRevision: 2 } },
    { executionControl: { ...control, target: null, stop: { allowed: true, reason: null } } },
  ])("refuses an inconsistent safety view (%#)", async (changes) => {
    // The unchanged view is answered first and must be accepted, so the rejection of the second
    // answer can come only from the change in the row.
    scriptResponses(safety, { ...safety, ...changes });
    expect(await getWorkbenchTaskSafety("p:1", "w1", "account-1")).toEqual(safety);
    await expect(getWorkbenchTaskSafety("p:1", "w1", "account-1")).rejects.toThrow(
      "The task safety response is invalid.",
    );
  });
});
