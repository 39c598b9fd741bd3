import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { describe, expect, test } from "vitest";
import * as api from "../apiProjectIntelligence";
import { IDENTITY, record, SCOPE, TIME } from "./testing/fixtures";

test("a record write carries its revision guard", async () => {
  const { requests } = scriptResponses({});
  const payload = { stepId: "s/1", scope: SCOPE };
  await api.writeProjectIntelligenceWorkStep("p:1", payload, 3, "key", undefined, IDENTITY);
  expect(requests[0]).toMatchObject({
    method: "PUT",
    path: "/v1/projects/p:1/intelligence/records/work_step/s%2F1",
    body: {
      transition: {
        recordKind: "work_step",
        recordId: "s/1",
        scope: SCOPE,
        expectedRevision: 3,
        nextRevision: 4,
      },
      payload,
      idempotencyKey: "key",
    },
  });
});

test("a decision is written under its own id, and only to its own project", async () => {
  const { requests } = scriptResponses({});
  const write = (projectId: string) =>
    api.writeProjectIntelligenceDecision(projectId, { decisionId: "d1", scope: SCOPE }, 0, "key");
  await expect(write("other")).rejects.toThrow("does not match the selected project.");
  await write("p:1");
  expect(requests.map(({ path }) => path)).toEqual([
    "/v1/projects/p:1/intelligence/records/decision/d1",
  ]);
});

const foreign = { workItemId: "w2", scope: { ...SCOPE, accountId: "other" } };

test.each<[string, () => Promise<unknown>]>([
  [
    "dependency scope",
    () =>
      api.writeProjectIntelligenceWorkItem(
        "p:1",
        "w1",
        1,
        SCOPE,
        { scope: SCOPE, dependsOn: [{ workItemId: "w1", scope: SCOPE }] },
        "key",
      ),
  ],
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
  expect(requests).toEqual([]);
});

describe("an authored work item", () => {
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
  const parentOnly = record("w1", { recordKind: "work_item", payload });

  function withChecklist(changes: { receipt?: object; step?: object; scope?: object } = {}) {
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

  test("is returned with its verified checklist", async () => {
    const created = withChecklist({ scope: { productIds: ["a"] } });
    expect(await create({ record: created }, 2)).toEqual(created);
  });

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
    const superseded = { ...parentOnly, isCurrent: false };
    expect(await create({ record: superseded, replayed: true }, 1)).toEqual(superseded);
    await expect(create({ record: superseded }, 1)).rejects.toThrow(
      "acknowledgement was not valid",
    );
    await expect(create({ record: { ...parentOnly, authoredChecklist: null } }, 1)).rejects.toThrow(
      "parent-only submission",
    );
  });

  test("has an outcome that can be read later", async () => {
    const notFound = (zoda: string) => Response.json({ zoda }, { status: 404 });
    scriptResponses(
      { status: "found", record: withChecklist() },
      notFound("authored_submission_unresolved"),
      notFound("no_project"),
    );
    const outcome = () =>
      api.fetchProjectIntelligenceAuthoredSubmission(IDENTITY, "p:1", "w1", "op1", "composer", 2);
    expect(await outcome()).toEqual(withChecklist());
    expect(await outcome()).toBeNull();
    await expect(outcome()).rejects.toMatchObject({ status: 404 });
  });
});
