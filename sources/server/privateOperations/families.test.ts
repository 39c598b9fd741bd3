/*
 * Checks the requests that the operation families build, without a server. Each family is created
 * over a stub transport that returns the request as text, so a test calls an operation and
 * compares method, path and body with a literal string. A second stub adds "raw" in front, which
 * shows which of a family's two transports was chosen. Where the options object itself matters, a
 * test passes its own recording transport instead. The last test expects rejections, which come
 * from the path checks since the stubs do not throw.
 */
import { expect, test } from "vitest";
import { createPrivateAuthorizationOperations } from "./authorization";
import { createPrivateBackupOperations } from "./backups";
import { createPrivateBudgetOperations } from "./budgets";
import { createPrivateConnectionOperations } from "./connections";
import { createPrivateCreditBalanceOperations } from "./creditBalance";
import { createPrivateFirstRunRestoreOperations } from "./firstRunRestore";
import { createPrivateHealthOperations } from "./health";
import { createPrivateLineOperations } from "./lines";
import { createPrivateProjectWorkOperations } from "./projectWork";
import { createPrivateQaOperations } from "./qa";
import { createPrivateStudioAgentTestOperations } from "./studioAgentTests";
import { createPrivateStudioPromoOperations } from "./studioPromos";
import { createPrivateStudioRunOperations } from "./studioRuns";
import { createPrivateToolsOperations } from "./tools";

/**
 * Holds the parts of a request that the stubs accept. The headers are accepted but not printed, so
 * the string expectations say nothing about them. A string body is printed as it is and another
 * kind as {…}, so {} in an expectation means that the operation had already made JSON text, while
 * a File shows as {…}.
 */
interface SentRequest {
  readonly method?: string;
  readonly body?: unknown;
  readonly headers?: unknown;
}

/** A transport that returns the request as a string: method, path, body. */
const send = async (path: string, { method = "GET", body }: SentRequest = {}): Promise<string> =>
  [method, path, ...(body === undefined ? [] : [typeof body === "string" ? body : "{…}"])].join(
    " ",
  );
/**
 * Stands in for the second transport of families that take two.
 */
const sendRaw = async (path: string, init?: SentRequest): Promise<string> =>
  `raw ${await send(path, init)}`;

/**
 * The ids contain a colon, a slash and a space because the routes encode these differently. With
 * plain ids the differences would not show.
 */
const ref = { projectId: "p:1/a", workspaceId: "w 1" };
/**
 * The families are shared by the tests. The stubs keep no state, so the order of the tests does
 * not matter.
 */
const agentTests = createPrivateStudioAgentTestOperations(send);
const authorization = createPrivateAuthorizationOperations(send);
const backups = createPrivateBackupOperations(send, sendRaw);
const budgets = createPrivateBudgetOperations(send);
const connections = createPrivateConnectionOperations(send, sendRaw);
const creditBalance = createPrivateCreditBalanceOperations(send);
const firstRunRestore = createPrivateFirstRunRestoreOperations(send);
const health = createPrivateHealthOperations(send, sendRaw);
const lines = createPrivateLineOperations(send);
const promos = createPrivateStudioPromoOperations(send);
const projectWork = createPrivateProjectWorkOperations(send, sendRaw);
const qa = createPrivateQaOperations(send);
const runs = createPrivateStudioRunOperations(send);
const tools = createPrivateToolsOperations(send);

test("ids are encoded as each family's routes require", async () => {
  // The same project id appears as p:1%2Fa on some routes and p%3A1%2Fa on others, and a QA draft
  // id keeps its colon although the project id before it does not. A space is + in the workspaceId
  // query but %20 in a path. Unifying the encoders would break these expectations.
  const requests: [sent: Promise<string> | string, expected: string][] = [
    [
      agentTests.readStudioAgentTest(ref, "t:1"),
      "GET /v1/projects/p:1%2Fa/intelligence/studio/agent-tests/t%3A1?workspaceId=w+1",
    ],
    [runs.studioRunLogAddress("p:1/a", "r1"), "/v1/projects/p:1%2Fa/studio/runs/r1/evidence/log"],
    [
      promos.readStudioPromoRevision(ref, "m1"),
      "GET /v1/projects/p%3A1%2Fa/workspaces/w%201/qa/studio/promos/m1/revisions/head",
    ],
    [
      promos.uploadStudioAssetChunk(ref, "a1", "image/png", 9, 0, "bytes"),
      "PUT /v1/projects/p%3A1%2Fa/workspaces/w%201/qa/studio/assets/a1?type=image%2Fpng&total=9&offset=0 bytes",
    ],
    [
      qa.getQaDraft(ref, "d:1"),
      "GET /v1/projects/p%3A1%2Fa/workspaces/w%201/qa/profile-drafts/d:1",
    ],
    [
      projectWork.uploadTaskAttachment("p1", "i1", new File(["a"], "a b/c.txt"), "o1"),
      "raw POST /v1/projects/p1/intelligence/work-items/i1/attachments?name=a+b%2Fc.txt&operationId=o1 {…}",
    ],
    [
      tools.unbindToolsConnection("k/1", "git hub"),
      "DELETE /v1/connections/tools/bindings/k%2F1?provider=git%20hub",
    ],
  ];
  // Awaiting a plain string gives the string itself, so the synchronous log address fits in the
  // same table.
  for (const [sent, expected] of requests) expect(await sent).toBe(expected);
});

test("omitted optional arguments change the request", async () => {
  const maps = "/v1/projects/p/workspaces/w/qa/profile-drafts/map-sources";
  const sourceMap = "/v1/projects/p/workspaces/w/intelligence/source-map";
  const place = { projectId: "p", workspaceId: "w" };
  // Empty values are not treated alike. An empty reason, map query or app filter is dropped, while
  // an empty probe subject or generation is sent as an empty parameter. A shared helper that drops
  // empty strings would change those two.
  const requests: [sent: Promise<string>, expected: string][] = [
    [authorization.revokeAuthorizationGrant("g", ""), "POST /v1/authz/grants/g/revoke {}"],
    [authorization.listAuthorizationAudit(0), "GET /v1/authz/audit"],
    [authorization.listAuthorizationAudit(17), "GET /v1/authz/audit?before=17"],
    [budgets.getBudgetSettings(), "GET /v1/settings/budgets"],
    [budgets.getBudgetSettings("p/1"), "GET /v1/projects/p%2F1/settings/budgets"],
    [creditBalance.requestCreditBalance("a", "read"), "GET /v1/llm/accounts/a/credit-balance"],
    [
      creditBalance.requestCreditBalance("a", "refresh"),
      "POST /v1/llm/accounts/a/credit-balance/refresh",
    ],
    [health.runHealthProbe("h"), "raw POST /v1/health/probes/h/run"],
    [health.runHealthProbe("h", ""), "raw POST /v1/health/probes/h/run?subject="],
    [
      qa.getQaDraftMapSources(place, { screenId: "s", query: "" }),
      `GET ${maps}?offset=0&limit=64&screenId=s`,
    ],
    [qa.getSourceMapPage(place, 40, 20), `GET ${sourceMap}?offset=40&limit=20`],
    [qa.getSourceMapPage(place, 0, 20, ""), `GET ${sourceMap}?offset=0&limit=20&generation=`],
    [
      lines.getStageLog("p", "r", "t", -5, 0.5),
      "GET /api/line/v1/runs/r/attempts/t/logs?after=0&limit=1&projectId=p",
    ],
    [lines.retryStage("p", "r", "s"), "POST /api/line/v1/runs/r/stages/s/retry?projectId=p {}"],
    [
      lines.retryStage("p", "r", "s", true),
      "POST /api/line/v1/runs/r/stages/s/retry?projectId=p&force=true {}",
    ],
    [connections.listOAuthApps(""), "GET /v1/connections/apps"],
    [connections.connectMcpServer("m", ""), "raw POST /v1/mcp/servers/m/connect {}"],
  ];
  for (const [sent, expected] of requests) expect(await sent).toBe(expected);
});

test("an operation's transport gets only the options that the caller gave", async () => {
  const options: unknown[] = [];
  // Records the options and returns the new length of the list, which nothing here reads.
  const keep = async (_path: string, init?: RequestInit) => options.push(init);
  await createPrivateStudioRunOperations(keep).readStudioRun("p", "r");
  await createPrivateHealthOperations(keep, keep).runHealthFindingAction("f", "a");
  // toStrictEqual is needed because toEqual would accept { signal: undefined } in place of {}. The
  // first operation was called without a signal, so the key itself must be absent.
  expect(options).toStrictEqual([{}, { method: "POST", body: '{"findingId":"f"}' }]);
});

test("each backup action uses the transport that fits its response", async () => {
  // One request serves both actions, so the method, the path and the raw prefix differ through the
  // action alone.
  const request = { headers: {}, body: "body" };
  expect(await backups.sendBackupAction("settings", request)).toBe(
    "raw PUT /v1/backups/settings body",
  );
  expect(await backups.sendBackupAction("authorize", request)).toBe(
    "POST /v1/backups/authorize body",
  );
  expect(await backups.sendBackupAction({ deletePrevious: "b1" }, { headers: {} })).toBe(
    "raw POST /v1/backups/restore/previous/b1/delete",
  );
});

test("connection bodies are values, and a caller cannot override the kind", async () => {
  const bodies: unknown[] = [];
  // The first transport records bodies in call order, so the expected list follows the order of
  // the four calls. Taking the methods out of the object also shows that they work without "this".
  const { reconnectConnection, bindMcpConnection, createApiKeyConnection } =
    createPrivateConnectionOperations(async (_path, init) => bodies.push(init?.body), sendRaw);
  await reconnectConnection("c", []);
  await reconnectConnection("c", ["repo"]);
  await bindMcpConnection("m", "c", { scope: "all" });
  await createApiKeyConnection({ kind: "oauth", key: "k" });
  expect(bodies).toEqual([
    {},
    { scopes: ["repo"] },
    { connectionId: "c", scope: "all" },
    { kind: "apikey", key: "k" },
  ]);
});

test("an untrusted id or action cannot redirect to another endpoint", async () => {
  const place = { projectId: "p", workspaceId: "w" };
  const scenario = { ...place, scenarioId: "s" };
  // Functions, not promises, because each request is made again for every segment: 12 requests
  // with 9 segments give 108 calls.
  const withSegment: ((segment: string) => Promise<string>)[] = [
    (it) => qa.getQaDraft(place, it),
    (it) => qa.decideQaDraft(place, it, {}),
    (it) => qa.getSourceMapPassage(place, it, "a"),
    (it) => qa.getSourceMapPassage(place, "e", it),
    (it) => promos.readStudioScenarioRecord(scenario, it, "r"),
    (it) => runs.changeStudioRun("p", "r", it),
    (it) => lines.decideStage("p", "r", "s", it),
    (it) => creditBalance.requestCreditBalance("a", it),
    (it) => backups.sendBackupAction(it, { headers: {} }),
    (it) => backups.sendBackupAction({ deletePrevious: it }, { headers: {} }),
    (it) => backups.restoreFromBackup(it, "", {}),
    (it) => firstRunRestore.sendFirstRunRestore(it, "", {}),
  ];
  for (const request of withSegment) {
    // URL parsing reads %2e as a dot, removes tabs, trims spaces at the end and treats a backslash
    // as a slash, so several of these could turn into dot segments or separators. A question mark
    // or hash would end the path early.
    for (const segment of ["..", ".%2E", "%2e", ".\t.", ".. ", "a/b", "a\\b", "a?b", "a#b"]) {
      // The operation must return a rejected promise. A synchronous throw would escape before
      // expect could examine it. The second argument names the failing case.
      await expect(request(segment), `${request} ${segment}`).rejects.toThrow("path is invalid");
    }
  }
  // Dots need a check even where ids are encoded, since percent-encoding leaves them unchanged.
  await expect(runs.readStudioRun("..", "r")).rejects.toThrow("path is invalid");
  await expect(connections.getConnection(".")).rejects.toThrow("path is invalid");
  await expect(tools.listToolsCommands("..")).rejects.toThrow("path is invalid");
  await expect(runs.listStudioRuns("p", "/../../../accounts")).rejects.toThrow("path is invalid");
});
