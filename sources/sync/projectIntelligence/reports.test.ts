/*
 * Checks the read-only reports of a project: context, progress, analytics, activity, source
 * analysis and latest publication. Each test starts from a response that is accepted, queues
 * altered copies with `scriptResponses` and calls the public API, so a failure can be traced to
 * the altered member. The reports differ in how they treat bad data: some refuse the whole
 * response, while others replace the doubtful part by null and keep the rest. `filled` keeps the
 * fixtures short by giving one value to several names separated by spaces.
 */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { describe, expect, test } from "vitest";
import * as api from "../apiProjectIntelligence";
import { filled, interaction, record, SCOPE, TIME } from "./testing/fixtures";

describe("the current context", () => {
  // A truncated receipt is acceptable; only `inputBudgetExceeded` makes the snapshot invalid, as
  // the refusal cases below show.
  const snapshot = {
    scope: SCOPE,
    knowledgeRevision: 1,
    claims: [],
    rules: [],
    receipt: { truncated: true, inputBudgetExceeded: false },
    ...filled("rulesTruncated evidenceTruncated sourcesTruncated", false),
  };
  // Members without a value are explicit nulls here, and the result is later compared with this
  // object strictly.
  const item = {
    workItemId: "w1",
    revision: 1,
    scope: SCOPE,
    steps: [],
    acceptanceCriteria: [],
    ...filled("title kind status", "x"),
    ...filled("objective target executionStatus verificationStatus requiredVerification", null),
  };
  // Queues one response for one fetch. The spread is shallow, so a changed `scope` or `receipt`
  // replaces the whole member.
  const read = (changes: object) => {
    scriptResponses({ ...snapshot, ...changes });
    return api.fetchProjectIntelligenceCurrentContext("p:1");
  };

  // The session id belongs in the query, but the token must appear only in the header, so the
  // exact path is compared. A 404 becomes null because of the code in its body, not because of its
  // status.
  test("sends its grant in a header, and may be unavailable", async () => {
    const { requests } = scriptResponses(
      Response.json({ zoda: "current_context_unavailable" }, { status: 404 }),
    );
    expect(
      await api.fetchProjectIntelligenceCurrentContext("p:1", "ws", undefined, {
        sessionId: "s1",
        executionGrantToken: "token",
      }),
    ).toBeNull();
    expect(requests[0]?.path).toBe(
      "/v1/projects/p:1/intelligence/current-context?workspaceId=ws&sessionId=s1",
    );
    expect(requests[0]?.headers.get("X-Zanvo-Project-Intelligence-Execution-Grant")).toBe("token");
  });

  // "é" takes two bytes in UTF-8, so the padding is 262,144 bytes long although it has only
  // 131,072 characters.
  test.each([
    { scope: { ...SCOPE, projectId: "other" } },
    { receipt: { truncated: false, inputBudgetExceeded: true } },
    { padding: "é".repeat(131_072) },
  ])("refusal %#", async (changes) => {
    await expect(read(changes)).rejects.toThrow("current-context snapshot was not valid");
  });

  // The same status with another code has to stay an error; otherwise a project that does not
  // exist would look like a context that is merely unavailable.
  test("is not reported as unavailable for any other 404", async () => {
    scriptResponses(Response.json({ zoda: "no_project" }, { status: 404 }));
    await expect(api.fetchProjectIntelligenceCurrentContext("p:1")).rejects.toMatchObject({
      status: 404,
    });
  });

  // `toStrictEqual` also fails on members left behind as undefined, so `extra` must be gone from
  // the item and from its scope.
  test("rebuilds its work item from the known members", async () => {
    const context = await read({
      selectedWorkItem: { ...item, extra: 1, scope: { ...SCOPE, workspaceId: "ws", extra: 1 } },
    });
    expect(context?.selectedWorkItem).toStrictEqual(item);
  });

  // One foreign rule refuses the entire snapshot, unlike an invalid work item, which is dropped on
  // its own.
  test("accepts only rules of its own project", async () => {
    const rule = {
      ...filled("ruleId statement decisionId", "x"),
      revision: 1,
      scope: SCOPE,
      authority: "adopted",
      supportingEvidence: [{ evidenceId: "e", evidenceRevision: 1, relation: "supports" }],
    };
    expect(await read({ rules: [rule] })).toEqual({ ...snapshot, rules: [rule] });
    await expect(
      read({ rules: [{ ...rule, scope: { ...SCOPE, projectId: "other" } }] }),
    ).rejects.toThrow("current-context snapshot was not valid");
  });

  // The snapshot survives each of these, with a null item and a reason in its place. The cases are
  // a workspace that the read did not name, a foreign account, the same criterion twice, a title
  // of 8001 characters, and an unknown member so large that the item is refused although `extra`
  // would otherwise just be removed.
  test.each([
    { workspaceId: "not asked for" },
    { scope: { ...SCOPE, accountId: "other" } },
    { acceptanceCriteria: Array(2).fill(filled("criterionId statement verificationStatus", "x")) },
    { title: "x".repeat(8001) },
    { extra: "x".repeat(24_576) },
  ])("drops invalid work item %#", async (changes) => {
    expect(await read({ selectedWorkItem: { ...item, ...changes } })).toMatchObject({
      knowledgeRevision: 1,
      selectedWorkItem: null,
      selectedWorkItemUnavailable: "invalid_selected_work_item_context",
    });
  });
});

test("a progress snapshot is accepted or refused whole", async () => {
  // The base item has no `priority`, and the first read below adds it as null. Of the two
  // remaining estimates one is a number and one is null, so an estimate may be partly known.
  const item = {
    ...filled("id title kind executionStatus verificationStatus updatedAtUtc", "x"),
    ...filled("revision verifiedCriteria totalCriteria completedSteps totalSteps", 1),
    ...filled(
      "parentId ownerId blocker decisionNeeded currentCheckpointStepId displayOrder lastActivity",
      null,
    ),
    ...filled("artifactLinks dependsOnWorkItemIds dependentWorkItemIds blockingWorkItemIds", []),
    dependenciesSatisfied: true,
    estimate: {
      status: "recorded",
      remainingDurationMilliseconds: 5,
      remainingCostUsd: null,
      provenance: "agent",
      asOfUtc: TIME,
      confidence: "low",
    },
  };
  // `projectId` changes only what is asked for; the response keeps the owner in `SCOPE`. Asking
  // for "other" therefore tests the mismatch with an otherwise valid snapshot.
  const read = (changes: object, projectId = "p:1") => {
    scriptResponses({
      ...SCOPE,
      projectionRevision: 1,
      snapshotAtUtc: TIME,
      lastSuccessfulUpdateUtc: null,
      truncated: false,
      workItems: [{ ...item, ...changes }],
      ...filled("goals milestones activeWork currentSteps unblockedWorkItemIds features", []),
    });
    return api.fetchProjectProgressSnapshot(projectId);
  };
  expect((await read({ priority: null })).workItems).toHaveLength(1);
  await expect(read({}, "other")).rejects.toThrow("was not valid.");
  // An undefined `lastActivity` is refused although null is accepted, so nullable members must
  // still be present. One such item fails the whole snapshot.
  for (const changes of [
    { priority: 6 },
    { lastActivity: undefined },
    { estimate: { ...item.estimate, status: "unknown" } },
  ]) {
    await expect(read(changes)).rejects.toThrow("The project progress projection was not valid.");
  }
});

test.each([
  [0, 1, 4],
  [400, 365, 5],
  [7.9, 7, 4],
  [Number.NaN, 30, 4],
])("analytics for %d days asks for %d and checks %d turns", async (days, asked, primaryTurns) => {
  // The outcomes add up to 3 + 1 = 4 turns, the sum with which `primaryTurns` has to agree.
  const totals = {
    ...filled(
      "sessionCount activeSessions modelCalls toolCalls toolErrors costMicros knownCostCalls unknownCostCalls agentTurnDurationCalls providerDurationCalls",
      0,
    ),
    ...filled(
      "promptTokens completionTokens totalTokens reasoningTokens projectElapsedMs activeSessionWallMs agentTurnDurationMs providerDurationMs",
      null,
    ),
    primaryTurns,
    terminalOutcomes: {
      completed: 3,
      failed: 1,
      ...filled("cancelled exhausted blocked outcomeUnknown unreported", 0),
    },
  };
  const { requests } = scriptResponses({
    projectId: "p:1",
    costBasis: "catalog_estimate",
    asOfUnixMs: 1,
    totals,
    ...filled("daily models agents workItems features", []),
  });
  const analytics = await api.fetchProjectIntelligenceAnalytics("p:1", days);
  expect(requests[0]?.path).toBe(`/v1/projects/p%3A1/analytics?days=${asked}`);
  // With 5 turns against 4 outcomes only this total becomes null; the analytics are still
  // returned.
  expect(analytics.totals.primaryTurns).toBe(primaryTurns === 4 ? 4 : null);
});

// The two entries on the first page differ only in `accountId`. Without it the interaction cannot
// be tied to an account and becomes null, but the entry stays. An entry that names another account
// refuses the whole page.
test("activity keeps provenance only for entries that name their account", async () => {
  const entry = {
    activityId: "r1",
    kind: "created",
    recordKind: "feature",
    recordId: "a",
    title: "",
    actorId: "user-1",
    href: "",
    actorKind: "person",
    actorIsCurrent: true,
    revision: 1,
    predecessorRevision: null,
    occurredAtUtc: TIME,
    needsReview: false,
    interaction: interaction(),
    ...filled("actorName subjectName sessionId workItemId", null),
  };
  const { requests } = scriptResponses(
    { projectId: "p:1", items: [{ ...entry, accountId: "account-1" }, entry] },
    { projectId: "p:1", items: [{ ...entry, accountId: "other" }] },
  );
  const page = await api.fetchProjectIntelligenceActivity("p:1", 2, "c1");
  expect(page.items.map((item) => item.interaction)).toEqual([interaction(), null]);
  expect(requests[0]?.path).toBe("/v1/projects/p%3A1/intelligence/activity?limit=2&before=c1");
  await expect(api.fetchProjectIntelligenceActivity("p:1")).rejects.toThrow(
    "activity response was not valid",
  );
  // An empty cursor is an error and is not treated as a request for the first page. No response is
  // queued for this call.
  await expect(api.fetchProjectIntelligenceActivity("p:1", 50, "")).rejects.toThrow(
    "cursor is not valid",
  );
});

test("a source analysis must be about the asked session, its capture too", async () => {
  const coverage = {
    ...filled("requestedFiles capturedFiles excludedFiles unavailableFiles truncatedFiles", 0),
    isComplete: true,
  };
  const capture = {
    zoda: "accepted",
    sessionId: "s1",
    scope: SCOPE,
    snapshotDigest: "d",
    coverage,
    files: [],
  };
  const analysis = {
    zoda: "accepted",
    sessionId: "s1",
    capture,
    files: [],
    candidates: [],
    omittedObservationCount: 0,
  };
  // The second response still names session "s1" at the top, so only the nested capture can cause
  // the refusal.
  scriptResponses(analysis, { ...analysis, capture: { ...capture, sessionId: "other" } });
  expect(await api.analyzeProjectIntelligenceSources("p:1", "s1", [], "key")).toEqual(analysis);
  await expect(api.analyzeProjectIntelligenceSources("p:1", "s1", [], "key")).rejects.toThrow(
    "analysis response was not valid",
  );
});

// Callers cannot tell from the null whether the manifest was missing or malformed.
test("the latest publication is null when it is missing or malformed", async () => {
  const manifest = {
    manifestId: "m",
    revision: 1,
    predecessorRevision: null,
    scope: SCOPE,
    knowledgeRevision: 1,
    records: [],
    artifacts: [],
    publishedAtUtc: TIME,
  };
  const page = (payload: object) => ({
    records: [record("m", { recordKind: "publication_manifest", payload })],
  });
  // The loop below makes one call for each response, so both lists must keep the same order.
  scriptResponses(page(manifest), page({}), new Response(null, { status: 404 }));
  for (const expected of [manifest, null, null]) {
    expect(await api.fetchProjectIntelligenceLatestPublication("p:1")).toEqual(expected);
  }
});
