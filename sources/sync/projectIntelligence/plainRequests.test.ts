/** The operations that only send one request: each must reach its own route with its own body. */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { expect, test } from "vitest";
import * as api from "../apiProjectIntelligence";
import {
  fetchProjectIntelligenceCommitCheck,
  undoProjectIntelligenceMaintenanceOperation,
} from "../apiProjectIntelligenceMaintenance";
import { filled, MESSAGE_SOURCE, receipt, SCOPE, TIME } from "./testing/fixtures";

/**
 * A table drives the request functions against scripted responses. Each row gives the expected
 * route, the call, and where needed the body and the answer; the three tests below run all rows or
 * a filtered part of them. The same constants feed both the call and the expectation, so the two
 * sides stay equal. This id holds a slash to show that ids are escaped: it must appear as a%2Fb in
 * the routes.
 */
const ID = "a/b";
/**
 * Serves as a request body and also as the default response for rows that give none.
 */
const BODY = { note: "x" };
const BINDING = { sessionId: "s", workspaceId: "w", executionEnvironmentId: "e" };
const RETRY = { ...BINDING, expectedRevision: 2 };
const UNDO = { operationId: "op1", expectedRevision: 1, source: MESSAGE_SOURCE };
/**
 * `SCOPE` has to name project p:1, because preparing a publication compares the manifest's project
 * with the one requested.
 */
const MANIFEST = {
  manifestId: "m1",
  revision: 1,
  predecessorRevision: null,
  scope: SCOPE,
  knowledgeRevision: 1,
  records: [],
  artifacts: [],
  publishedAtUtc: TIME,
};
const CAPTURE = {
  zoda: "accepted",
  sessionId: "s",
  scope: SCOPE,
  snapshotDigest: "d",
  files: [],
  coverage: {
    ...filled("requestedFiles capturedFiles excludedFiles unavailableFiles truncatedFiles", 0),
    isComplete: true,
  },
};

interface Operation {
  /** The method, and the path below the project's intelligence route. */
  readonly route: string;
  /**
   * Takes the project as an argument so that one row can run with a refused path, with the
   * matching project and with a different one.
   */
  send(projectId: string): Promise<unknown>;
  readonly body?: object;
  /**
   * Set for the operations that validate their response. The second test selects its rows by this
   * member, so adding it to a row also adds the malformed-response case.
   */
  readonly response?: object;
  /**
   * The call must resolve to undefined even though the scripted server answers with a body.
   */
  readonly returnsNothing?: boolean;
}

const OPERATIONS: readonly Operation[] = [
  {
    route: "POST session-execution-grants",
    send: (project) => api.issueProjectIntelligenceSessionExecutionGrant(project, BODY),
    body: BODY,
  },
  {
    route:
      "GET session-execution-grants/current?sessionId=s&workspaceId=w&executionEnvironmentId=e",
    send: (project) => api.getCurrentProjectIntelligenceSessionExecutionGrant(project, BINDING),
  },
  {
    route: "DELETE session-execution-grants/a%2Fb",
    send: (project) => api.revokeProjectIntelligenceSessionExecutionGrant(project, ID),
    returnsNothing: true,
  },
  {
    route: "POST mcp-read-grants",
    send: (project) => api.issueProjectIntelligenceReadGrant(project, BODY),
    body: BODY,
  },
  {
    route: "DELETE mcp-read-grants/a%2Fb",
    send: (project) => api.revokeProjectIntelligenceReadGrant(project, ID),
    returnsNothing: true,
  },
  {
    route: "GET evidence/a%2Fb/revisions/3/passage",
    send: (project) => api.fetchProjectIntelligenceSourcePassage(project, ID, 3),
  },
  {
    route: "POST claims/a%2Fb/corrections",
    send: (project) => api.correctProjectIntelligenceClaim(project, ID, BODY),
    body: BODY,
    returnsNothing: true,
  },
  {
    route: "POST decisions/a%2Fb/review",
    send: (project) => api.reviewProjectIntelligenceDecision(project, ID, BODY),
    body: BODY,
  },
  {
    route: "POST work-items/a%2Fb/retry",
    send: (project) => api.retryProjectIntelligenceWorkbenchTask(project, ID, RETRY),
    body: RETRY,
  },
  {
    route: "POST work-items/a%2Fb/release-orphan",
    // The revision is passed as a bare number and must arrive wrapped in an object.
    send: (project) => api.releaseOrphanedWorkbenchTask(project, ID, 2),
    body: { expectedRevision: 2 },
  },
  {
    route: "POST source-captures",
    send: (project) => api.captureProjectIntelligenceSources(project, "s", ["a.ts"], "key"),
    body: { sessionId: "s", selectedPaths: ["a.ts"], idempotencyKey: "key" },
    response: CAPTURE,
  },
  {
    route: "GET publications/prepare?claimId=a%2Fb",
    send: (project) => api.prepareProjectIntelligencePublication(project, ID),
    response: { zoda: "prepared", ok: true, manifest: MANIFEST, markdown: "" },
  },
  {
    route: "POST publications",
    // A refused publication is an expected result: `ok` is false, yet the call returns it instead
    // of throwing.
    send: (project) => api.publishProjectIntelligenceManifest(project, MANIFEST, "key"),
    body: { manifest: MANIFEST, idempotencyKey: "key" },
    response: { ok: false, zoda: "stale", revision: 1, eventId: null, replayed: false },
  },
  {
    route: "GET maintenance/work-items/ZNV-1/commit-check?sha=a%2Fb",
    send: (project) => fetchProjectIntelligenceCommitCheck(project, "ZNV-1", ID),
    response: { status: "found", repository: "r", subject: null },
  },
  {
    route: "POST maintenance/operations",
    // The two work ids are passed beside the shared members and must arrive inside the action.
    send: (project) =>
      undoProjectIntelligenceMaintenanceOperation(project, {
        ...UNDO,
        workItemId: "w1",
        targetOperationId: "op0",
      }),
    body: { ...UNDO, action: { type: "work.undo", workItemId: "w1", targetOperationId: "op0" } },
    response: receipt({ actionType: "work.undo" }),
  },
];

test.each(OPERATIONS)("$route", async ({ route, send, body, response = BODY, returnsNothing }) => {
  const { requests } = scriptResponses(response);
  // A project of ".." must be refused before sending. The comparison at the end expects a single
  // request, which also shows that this call sent none.
  await expect(send("..")).rejects.toThrow("The request path is invalid.");
  expect(await send("p:1")).toEqual(returnsNothing ? undefined : response);
  // Only the first space is replaced, so "POST publications" becomes "POST
  // /v1/projects/p:1/intelligence/publications". Comparing the whole list checks the number of
  // requests along with method, path and body.
  expect(requests.map((sent) => [`${sent.method} ${sent.path}`, sent.body])).toEqual([
    [route.replace(" ", " /v1/projects/p:1/intelligence/"), body],
  ]);
});

test.each(OPERATIONS.filter(({ response }) => response))(
  "$route refuses a malformed response",
  async ({ send }) => {
    // Carries a plausible `zoda` and `ok` but lacks the rest, so a check of those two members
    // alone would not be enough. For a publication, `revision` and `replayed` are among the
    // missing ones.
    scriptResponses({ zoda: "accepted", ok: true });
    await expect(send("p:1")).rejects.toThrow("was not valid.");
  },
);

// The pattern selects two rows, the source capture and the publication preview. Their answers stay
// about p:1 while the call asks for "other", so the shape is right and only the project differs.
test.each(OPERATIONS.filter(({ route }) => /source-captures|prepare/.test(route)))(
  "$route refuses a response about another project",
  async ({ send, response }) => {
    scriptResponses(response);
    await expect(send("other")).rejects.toThrow("was not valid.");
  },
);
