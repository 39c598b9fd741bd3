/*
 * Exercises the project intelligence write calls against scripted responses and checks both what
 * is sent and which answers are believed. The first two tables cover requests: valid writes carry
 * a revision guard, and invalid ones are refused before anything is sent. The remaining tests
 * follow an authored work item from its creation to a later lookup of its outcome. They start from
 * one coherent record and alter a single part at a time, so a failure points at the check for that
 * part.
 */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { HttpResponseError } from "@zanvo/zoda/server/requests";
import { describe, expect, test } from "vitest";
import * as api from "../apiProjectIntelligence";
import { IDENTITY, record, SCOPE, TIME } from "./testing/fixtures";

/**
 * One payload serves every row, since each write picks out its own id; only the work item gets its
 * id as an argument. The slashes show that ids are escaped in the path: "step/1" becomes
 * "step%2F1".
 */
const PAYLOAD = {
  scope: SCOPE,
  stepId: "step/1",
  decisionId: "decision/1",
  ruleId: "rule/1",
  areaId: "area/1",
  featureId: "feature/1",
  claimId: "claim/1",
};

// The columns are record kind, record id, expected revision and the write itself. A claim
// candidate takes no revision argument and is sent with 0, as a record that does not exist yet.
test.each<[string, string, number, (projectId: string) => Promise<void>]>([
  [
    "work_step",
    "step/1",
    3,
    (project) =>
      api.writeProjectIntelligenceWorkStep(project, PAYLOAD, 3, "key", undefined, IDENTITY),
  ],
  [
    "work_item",
    "item/1",
    3,
    (project) => api.writeProjectIntelligenceWorkItem(project, "item/1", 3, SCOPE, PAYLOAD, "key"),
  ],
  [
    "decision",
    "decision/1",
    3,
    (project) => api.writeProjectIntelligenceDecision(project, PAYLOAD, 3, "key"),
  ],
  ["rule", "rule/1", 3, (project) => api.writeProjectIntelligenceRule(project, PAYLOAD, 3, "key")],
  ["area", "area/1", 3, (project) => api.writeProjectIntelligenceArea(project, PAYLOAD, 3, "key")],
  [
    "feature",
    "feature/1",
    3,
    (project) => api.writeProjectIntelligenceFeature(project, PAYLOAD, 3, "key"),
  ],
  [
    "claim",
    "claim/1",
    0,
    (project) => api.writeProjectIntelligenceClaimCandidate(project, PAYLOAD, "key"),
  ],
])(
  "a %s write carries its revision guard, and goes only to its own project",
  async (recordKind, recordId, expectedRevision, write) => {
    const { requests } = scriptResponses({});
    // The payload's scope names project "p:1", so a write to "other" must be refused. It runs
    // first, and the single request expected below proves that it sent nothing.
    await expect(write("other")).rejects.toThrow("project.");
    await write("p:1");
    // The next revision is one above the expected one: 3 gives 4, and the claim's 0 gives 1. The
    // list must match in length too, so an extra request would fail the test.
    expect(requests).toMatchObject([
      {
        method: "PUT",
        path: `/v1/projects/p:1/intelligence/records/${recordKind}/${encodeURIComponent(recordId)}`,
        body: {
          transition: {
            recordKind,
            recordId,
            scope: SCOPE,
            expectedRevision,
            nextRevision: expectedRevision + 1,
          },
          payload: PAYLOAD,
          idempotencyKey: "key",
        },
      },
    ]);
  },
);

/**
 * Belongs to the same project as SCOPE but to another account, so only the account can be the
 * cause of a refusal.
 */
const foreign = { workItemId: "w2", scope: { ...SCOPE, accountId: "other" } };

/**
 * Scope and payload scope can be set apart. When only the payload is foreign, the two disagree;
 * when both are foreign they agree, and the refusal has to come from comparing them with the
 * identity's account.
 */
const writeItem = (payload: api.WorkItemPayload, scope = SCOPE) =>
  api.writeProjectIntelligenceWorkItem("p:1", "w1", 1, scope, payload, "key", undefined, IDENTITY);

// The first column is both the test's title and a fragment of the expected error, so each row must
// fail for its own reason. The first row makes "w1" depend on itself. The claim id ".." is refused
// because escaping leaves dots alone, and it would act as a step up in the path.
test.each<[string, () => Promise<unknown>]>([
  [
    "dependency scope",
    () => writeItem({ scope: SCOPE, dependsOn: [{ workItemId: "w1", scope: SCOPE }] }),
  ],
  ["dependency scope", () => writeItem({ scope: SCOPE, dependsOn: [foreign] })],
  ["scope", () => writeItem({ scope: foreign.scope })],
  ["task account", () => writeItem({ scope: foreign.scope }, foreign.scope)],
  [
    "linked work scope",
    () =>
      api.writeProjectIntelligenceFeature(
        "p:1",
        { featureId: "f", scope: SCOPE, workItems: [foreign] },
        1,
        "key",
      ),
  ],
  [
    "rule scope",
    () => api.writeProjectIntelligenceRule("other", { ruleId: "r", scope: SCOPE }, 1, "key"),
  ],
  [
    "area source",
    () =>
      api.writeProjectIntelligenceArea(
        "p:1",
        { areaId: "a", scope: SCOPE, source: { sessionId: " ", messageId: "m" } },
        1,
        "key",
      ),
  ],
  [
    "checklist account",
    () =>
      api.writeProjectIntelligenceWorkStep(
        "p:1",
        { stepId: "s", scope: foreign.scope },
        1,
        "key",
        undefined,
        IDENTITY,
      ),
  ],
  [
    "request path",
    () => api.writeProjectIntelligenceClaimCandidate("p:1", { claimId: "..", scope: SCOPE }, "key"),
  ],
  ["task revision", () => api.releaseOrphanedWorkbenchTask("p:1", "w1", 1.5)],
  [
    "launch binding",
    () =>
      api.retryProjectIntelligenceWorkbenchTask("p:1", "w1", {
        sessionId: "s",
        workspaceId: " ",
        executionEnvironmentId: "e",
        expectedRevision: 1,
      }),
  ],
])("an invalid %s sends nothing", async (subject, write) => {
  const { requests } = scriptResponses({});
  await expect(write()).rejects.toThrow(subject);
  // Rejecting is not enough: the refusal has to come before any request goes out.
  expect(requests).toEqual([]);
});

describe("an authored work item", () => {
  // Must be lower case: a row further down uses the same length in capitals and is refused.
  const digest = "a".repeat(64);
  const workItem = {
    workItemId: "w1",
    scope: SCOPE,
    revision: 1,
    predecessorRevision: null,
    kind: "task",
  };
  const payload = {
    ...workItem,
    source: { kind: "authored", authored: { sourceId: "src", revision: 1 } },
  };
  // The answer to a version 1 submission, which has no authoredChecklist member at all.
  const parentOnly = record("w1", { recordKind: "work_item", payload });

  // Builds a consistent version 2 answer, in which the step appears in the parent's payload, in
  // the receipt and as a record of its own. Each member of changes disturbs just one of those
  // places.
  function withChecklist(changes: { receipt?: object; step?: object; scope?: object } = {}) {
    // The title is the trimmed form of the " First " that create submits.
    const step = {
      ...payload,
      stepId: "s1",
      executionStatus: "ready",
      verificationStatus: "unverified",
      evidence: [],
      operationId: "op1",
      title: "First",
      ...changes.step,
    };
    // Repeats the operation, source, creation time and creator found elsewhere in the answer, so
    // that it can be matched against them.
    const receipt = {
      ...SCOPE,
      schemaVersion: 1,
      submissionSchemaVersion: 2,
      workItemId: "w1",
      operationId: "op1",
      source: payload.source.authored,
      sourceContentDigest: digest,
      workPayloadDigest: digest,
      workCreatedAtUtc: TIME,
      workCreatedBy: "user-1",
      steps: [
        {
          stepId: "s1",
          revision: 1,
          payloadDigest: digest,
          createdBy: "user-1",
          createdAtUtc: TIME,
        },
      ],
      ...changes.receipt,
    };
    return {
      ...parentOnly,
      payload: {
        ...payload,
        steps: [{ stepId: "s1", workItemId: "w1", scope: { ...SCOPE, ...changes.scope } }],
      },
      authoredChecklist: {
        receipt,
        steps: [record("s1", { recordKind: "work_step", payload: step })],
      },
    };
  }

  // Scripts one acknowledgement and then creates the item. The acknowledgement is spread into the
  // response so that a test can add members such as replayed next to the record.
  function create(acknowledgement: object, schemaVersion: 1 | 2) {
    scriptResponses({ ok: true, ...acknowledgement });
    const submission = {
      schemaVersion,
      fields: { checklist: [{ stepId: "s1", title: " First " }] },
    };
    return api.createProjectIntelligenceAuthoredWorkItem(
      "p:1",
      "w1",
      SCOPE,
      workItem,
      submission,
      "op1",
      IDENTITY,
    );
  }

  test("is sent with its idempotency key, and only for the identity's account", async () => {
    const { requests } = scriptResponses({ ok: true, record: parentOnly });
    const submission = { schemaVersion: 1 } as const;
    const send = (scope: typeof SCOPE, itemScope: typeof SCOPE) =>
      api.createProjectIntelligenceAuthoredWorkItem(
        "p:1",
        "w1",
        scope,
        { ...workItem, scope: itemScope },
        submission,
        "op1",
        IDENTITY,
      );
    // The scope argument and the item's own scope are checked separately, so each is made foreign
    // in turn while the other stays valid.
    await expect(send(foreign.scope, SCOPE)).rejects.toThrow("creation scope is not valid");
    await expect(send(SCOPE, foreign.scope)).rejects.toThrow("creation scope is not valid");
    await send(SCOPE, SCOPE);
    // Only the third call appears here, which shows that the two refused ones sent nothing.
    expect(requests).toMatchObject([
      {
        method: "POST",
        path: "/v1/projects/p:1/intelligence/authored-work-items",
        body: { workItem, submission, idempotencyKey: "op1" },
      },
    ]);
  });

  test.each([{ recordId: "w2" }, { accountId: "other" }])(
    "is not confirmed by a record with %j",
    async (changes) => {
      // Only the outer member changes and the payload still names "w1", so a check of the payload
      // alone would miss it. The creation and the later lookup must both refuse such a record.
      const other = { ...parentOnly, ...changes };
      await expect(create({ record: other }, 1)).rejects.toThrow("acknowledgement was not valid");
      scriptResponses({ status: "found", record: other });
      await expect(
        api.fetchProjectIntelligenceAuthoredSubmission(IDENTITY, "p:1", "w1", "op1", "composer"),
      ).rejects.toThrow("could not be verified");
    },
  );

  // Status and code must both fit. A 500 with the same code does not prove that the submission was
  // refused, so it must not count as a rejection.
  test.each([
    [400, "validation_failed", true],
    [400, "bad_request", false],
    [500, "validation_failed", false],
  ])("counts as rejected after %i %s: %s", (status, zoda, rejected) => {
    const error = new HttpResponseError(status, zoda, "Refused.");
    expect(api.isProjectIntelligenceAuthoredSubmissionRejected(error)).toBe(rejected);
  });

  test("is returned with its verified checklist", async () => {
    // The step reference in the payload may carry productIds beyond the parent's scope, and the
    // record comes back unchanged. A branch in the same place is refused in the next table.
    const created = withChecklist({ scope: { productIds: ["a"] } });
    expect(await create({ record: created }, 2)).toEqual(created);
  });

  // Each row breaks one link: the operation, the list of steps, the form of a digest, the trimmed
  // title, the empty evidence of a new step, or the step's scope.
  test.each([
    { receipt: { operationId: "other" } },
    { receipt: { steps: [] } },
    { receipt: { workPayloadDigest: "A".repeat(64) } },
    { step: { title: "First " } },
    { step: { evidence: [{}] } },
    { scope: { branch: "main" } },
  ])("stays unresolved with %j", async (changes) => {
    await expect(create({ record: withChecklist(changes) }, 2)).rejects.toThrow(
      "The exact atomic checklist receipt is unresolved.",
    );
  });

  test("may be superseded only in a replay, and has no checklist in version 1", async () => {
    // A replay answers for an earlier creation, so the item may have moved on since. Without the
    // replayed flag, the same record is not accepted as the result of a new creation.
    const superseded = { ...parentOnly, isCurrent: false };
    expect(await create({ record: superseded, replayed: true }, 1)).toEqual(superseded);
    await expect(create({ record: superseded }, 1)).rejects.toThrow(
      "acknowledgement was not valid",
    );
    // Even a null authoredChecklist is refused for version 1: the member has to be absent.
    await expect(create({ record: { ...parentOnly, authoredChecklist: null } }, 1)).rejects.toThrow(
      "parent-only submission",
    );
  });

  test("has an outcome that can be read later", async () => {
    // Both 404 answers differ only in their code. The unresolved one is read as null, meaning no
    // outcome yet; any other has to reach the caller as an error.
    const notFound = (zoda: string) => Response.json({ zoda }, { status: 404 });
    // The responses are used up in order, one for each outcome() call below, so the two lists have
    // to be kept in step.
    scriptResponses(
      { status: "found", record: withChecklist() },
      notFound("authored_submission_unresolved"),
      notFound("no_project"),
      { status: "found", record: withChecklist({ receipt: { operationId: "other" } }) },
    );
    const outcome = () =>
      api.fetchProjectIntelligenceAuthoredSubmission(IDENTITY, "p:1", "w1", "op1", "composer", 2);
    expect(await outcome()).toEqual(withChecklist());
    expect(await outcome()).toBeNull();
    await expect(outcome()).rejects.toMatchObject({ status: 404 });
    await expect(outcome()).rejects.toThrow("checklist receipt is unresolved");
  });
});
