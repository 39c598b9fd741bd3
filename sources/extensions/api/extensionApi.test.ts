/*
 * Runs the extension request functions against a routed host that answers in place of the server
 * and records what was sent. The first table pins the request line, body and content type that a
 * call produces. The tests after it cover calls that must be refused before anything is sent, then
 * how failed or unusable responses are reported, and finally the checks on returned lists, frame
 * URLs and the account. An empty `lines()` is the proof that a refusal came before the request.
 */
import { createRoutedHost, IDENTITY } from "@zanvo/zoda/codeHost/testing/routedHost";
import { expect, test } from "vitest";
import * as catalog from "./catalogApi";
import * as grants from "./grantsApi";
import * as mcp from "./mcpServersApi";
import * as runtime from "./runtimeApi";

/**
 * The four fields that identify a grant; tests spread it and change one part at a time.
 */
const KEY = { packageId: "p", packageDigest: "d", providesId: "i", capability: "process.run" };
/**
 * The query keeps the order of the fields in `KEY` and ends with the reason, which the function
 * adds itself. Reordering the parameters breaks the comparison, since the line is compared as
 * text.
 */
const REVOKE =
  "DELETE /v1/extensions/capability-grants?packageId=p&packageDigest=d&providesId=i&capability=process.run&reason=revoked_by_account";
const BODY = { a: 1 };
const { signal } = new AbortController();

/**
 * Returns a function because a response body can be read just once; building the response per
 * request lets a route answer repeatedly.
 */
const respond =
  (status: number, text = "") =>
  () =>
    new Response(text, { status });
/**
 * The status arrives, but reading the body fails at the first pull. This separates what is
 * concluded from the status alone from what needs the body.
 */
const cutOff = (status: number) => () =>
  new Response(new ReadableStream({ pull: (stream) => stream.error(new Error("reset")) }), {
    status,
  });

// A row holds the expected request line, the call, and the body if one is expected. Some rows pin
// what must stay out of a request: the extra field `a` of a caller consent, the `signal` and
// `requestIdentity` of a runtime call, and a blank search or a limit of 0. An empty connection
// name, in contrast, is still sent as `name=`. Blanks become `%20` in a path but `+` in a query.
test.each<[string, () => Promise<unknown>, object?]>([
  ["GET /v1/extensions/sources", catalog.fetchPlatformExtensionSources],
  ["POST /v1/extensions/sources/refresh", catalog.refreshPlatformExtensionSources],
  ["POST /v1/extensions/sources", () => catalog.postPlatformExtensionSource(BODY), BODY],
  ["PUT /v1/extensions/sources/a%2Fb", () => catalog.putPlatformExtensionSource("a/b", BODY), BODY],
  ["DELETE /v1/extensions/sources/s", () => catalog.deletePlatformExtensionSource("s")],
  [
    "POST /v1/extensions/a%20b/preview-install",
    () => catalog.previewPlatformExtensionInstall("a b"),
  ],
  ["POST /v1/extensions/e/preview-update", () => catalog.previewPlatformExtensionUpdate("e")],
  ["POST /v1/extensions/e/update", () => catalog.updatePlatformExtension("e")],
  [
    "POST /v1/extensions/e/update",
    () => catalog.updatePlatformExtension("e", []),
    { capabilityGrants: [] },
  ],
  [
    "POST /v1/extensions/e/accept-policy",
    () => catalog.acceptPlatformExtensionPolicy("e", [1]),
    { capabilityGrants: [1] },
  ],
  [
    "POST /v1/extensions/e/recover-pending-operation",
    () => catalog.recoverPlatformExtensionPendingOperation("e"),
  ],
  ["GET /v1/extensions/e/logs", () => catalog.getPlatformExtensionLogs("e")],
  [
    "POST /v1/extensions/e/deployment/targets",
    () => catalog.postPlatformExtensionDeploymentTarget("e", BODY),
    BODY,
  ],
  [
    "POST /v1/extensions/e/deployment/targets/operation",
    () => catalog.postPlatformExtensionDeploymentTargetOperation("e", BODY),
    BODY,
  ],
  ["POST /v1/extensions/apm/preview", () => catalog.previewApmPackage("x"), { package: "x" }],
  ["POST /v1/extensions/apm/install", () => catalog.installApmPackage(BODY), BODY],
  [
    "PUT /v1/extensions/capability-grants",
    () => grants.grantPlatformExtensionCapability(BODY),
    BODY,
  ],
  [
    "POST /v1/extensions/capability-grants/caller-consent",
    () => grants.grantPlatformExtensionCallerConsent({ ...KEY, ...BODY }),
    KEY,
  ],
  [REVOKE, () => grants.revokePlatformExtensionCapability(KEY)],
  [
    `${REVOKE}&machineId=m&activationId=a+1`,
    () =>
      grants.revokePlatformExtensionCapability({
        ...KEY,
        scope: { machineId: "m", activationId: "a 1" },
      }),
  ],
  [
    "POST /api/extensions/ui/materialize",
    () => runtime.materializePlatformExtensionUi({ ...BODY, signal }),
    BODY,
  ],
  [
    "POST /api/extensions/sources/i/query",
    () => runtime.queryPlatformExtensionDataSource({ providesId: "i", signal }),
    { providesId: "i" },
  ],
  [
    "POST /api/extensions/sources/i/query",
    () => runtime.queryPlatformExtensionDataSource({ providesId: "i", requestIdentity: IDENTITY }),
    { providesId: "i" },
  ],
  [
    "GET /api/extensions/connections?packageId=p&providesId=i",
    () => runtime.fetchPlatformExtensionConnections("p", "i"),
  ],
  ["PUT /api/extensions/connections", () => runtime.putPlatformExtensionConnection(BODY), BODY],
  [
    "DELETE /api/extensions/connections?packageId=p&providesId=i&name=",
    () => runtime.deletePlatformExtensionConnection("p", "i", ""),
  ],
  [
    "GET /api/extensions/records/switch?packageId=p",
    () => runtime.fetchPlatformExtensionRecords("p"),
  ],
  ["PUT /api/extensions/records/switch", () => runtime.switchPlatformExtensionRecords(BODY), BODY],
  ["GET /api/extensions/accounts?packageId=p", () => runtime.fetchPlatformExtensionAccounts("p")],
  ["PUT /api/extensions/accounts", () => runtime.choosePlatformExtensionAccount(BODY), BODY],
  [
    "PUT /api/extensions/accounts/address",
    () => runtime.allowPlatformExtensionAccountAddress(BODY),
    BODY,
  ],
  [
    "GET /v1/extensions/mcp-registry/servers",
    () => mcp.searchMcpRegistry({ search: " ", limit: 0 }),
  ],
  [
    "GET /v1/extensions/mcp-registry/servers?search=a+b&limit=5&cursor=c",
    () => mcp.searchMcpRegistry({ search: " a b ", limit: 5, cursor: "c" }),
  ],
  ["POST /v1/mcp/servers/propose", () => mcp.proposeUserMcpServer(BODY), BODY],
  ["POST /v1/mcp/servers", () => mcp.adoptUserMcpServer(BODY), BODY],
  ["GET /v1/mcp/servers", mcp.fetchUserMcpServers],
  ["PATCH /v1/mcp/servers/m", () => mcp.updateUserMcpServer("m", BODY), BODY],
  ["DELETE /v1/mcp/servers/m", () => mcp.deleteUserMcpServer("m")],
])("sends %s", async (line, call, body) => {
  const { requests, lines, lastBody } = createRoutedHost({ [line]: {} });
  await call();
  expect(lines()).toEqual([line]);
  // A request without a body is expected to read as `{}` here, just like one that sends an empty
  // object; the content type checked next tells them apart.
  expect(lastBody()).toEqual(body ?? {});
  expect(requests[0]?.headers.get("content-type")).toBe(body ? "application/json" : null);
});

// URL parsing resolves dot segments, and encoding the dots does not prevent it:
// `/v1/extensions/../install` would turn into `/v1/install`. Such ids therefore have to be refused
// rather than escaped.
test.each<[string, () => Promise<unknown>]>([
  ["a dot id", () => catalog.postPlatformExtensionAction("..", "install")],
  ["a dot source", () => catalog.deletePlatformExtensionSource(".")],
  ["a dot server", () => mcp.deleteUserMcpServer("..")],
  ["a dot action id", () => runtime.invokePlatformExtensionUiAction({ actionId: ".." })],
  ["a dot data source", () => runtime.queryPlatformExtensionDataSource({ providesId: ".." })],
  ["a climbing action", () => catalog.postPlatformExtensionAction("e", "../../kv")],
  ["an action with a query", () => catalog.postPlatformExtensionAction("e", "install?force=1")],
  ["an action with a line feed", () => catalog.postPlatformExtensionAction("e", "install\n")],
])("refuses %s before sending", async (_, call) => {
  const { lines } = createRoutedHost();
  await expect(call()).rejects.toThrow("The request path is invalid.");
  expect(lines()).toEqual([]);
});

// The first case lacks a scope, which `channel.open` needs although `process.run` was revoked
// without one above. The second shows that a scope with an empty machine id is refused for
// `process.run` too.
test.each([
  { ...KEY, capability: "channel.open" },
  { ...KEY, scope: { machineId: "", activationId: "a" } },
])("a machine's access is not revoked without the whole scope: %j", async (grant) => {
  const { lines } = createRoutedHost();
  await expect(grants.revokePlatformExtensionCapability(grant)).rejects.toThrow(
    "Choose the machine deployment",
  );
  expect(lines()).toEqual([]);
});

// After the route come the expected status, outcome and error class. A 200 whose body is empty, a
// list or cut off counts as `unconfirmed`, because the server may have done the work. A 403 is
// `refused` even if its body is lost, as the status is enough. With no response at all the status
// is null.
test.each([
  ["an empty success", respond(200), 200, "unconfirmed", "transport"],
  ["a list", respond(200, "[]"), 200, "unconfirmed", "transport"],
  ["a success that is cut off", cutOff(200), 200, "unconfirmed", "transport"],
  ["a refusal that is cut off", cutOff(403), 403, "refused", "access"],
  ["a conflict", respond(409, '{"zoda":"digest_mismatch"}'), 409, "refused", "digest"],
  ["no response", () => Promise.reject(new TypeError("offline")), null, "unconfirmed", "transport"],
])(
  "an install that gets %s fails and is not repeated",
  async (_, route, status, outcome, errorClass) => {
    const { lines } = createRoutedHost({ "POST /v1/extensions/e/install": route });
    await expect(catalog.postPlatformExtensionAction("e", "install")).rejects.toMatchObject({
      name: "ExtensionRequestError",
      status,
      outcome,
      errorClass,
    });
    // One request and no second: an install whose outcome is unknown may already have taken place.
    expect(lines()).toHaveLength(1);
  },
);

// The order of preference is `message`, then `error` if the message is empty, then the entries of
// `errors` joined by line feeds. Entries that are not strings appear as JSON; `{"toString":1}` is
// one that `String()` would throw on. A body that is not JSON leaves just the status, here 422.
test.each([
  ['{"message":"M","error":"E"}', "M"],
  ['{"message":"","error":"E"}', "E"],
  ['{"errors":["a",{"toString":1}]}', 'a\n{"toString":1}'],
  ["<html>", "Extension request failed: 422"],
])("another request that gets %s throws a plain error", async (body, message) => {
  createRoutedHost({ "GET /v1/extensions/e/logs": respond(422, body) });
  // The name tells this apart from the `ExtensionRequestError` of a posted action: there is no
  // outcome to report for a read.
  await expect(catalog.getPlatformExtensionLogs("e")).rejects.toMatchObject({
    name: "Error",
    message,
  });
});

test("a successful body that is not JSON is returned as text", async () => {
  createRoutedHost({ "GET /v1/extensions/e/logs": respond(200, "line 1") });
  expect(await catalog.getPlatformExtensionLogs("e")).toBe("line 1");
});

test("one malformed element refuses a list of grants or placements", async () => {
  const grant = { ...KEY, id: "g", enabled: true, temporary: false, callerInvocation: null };
  const placement = { ...KEY, machineId: "m", machineLabel: "M", activationId: "a" };
  // The routes below are given these arrays themselves, so an element pushed later shows up in the
  // next response.
  const grantList: object[] = [grant];
  const placementList: object[] = [placement];
  createRoutedHost({
    "GET /v1/extensions/capability-grants?packageId=p": grantList,
    "GET /v1/extensions/capability-grants/channel-placements?packageId=p&packageDigest=d":
      placementList,
  });
  expect(await grants.fetchPlatformExtensionCapabilityGrants("p")).toEqual([grant]);
  expect(await grants.fetchPlatformExtensionChannelPlacements("p", "d")).toEqual([placement]);

  // Differs from the accepted grant in `callerInvocation` alone. The valid first element does not
  // save the list: the call rejects instead of returning the part that is usable.
  grantList.push({ ...grant, callerInvocation: { state: "effective", reason: null } });
  placementList.push({ ...placement, capability: "filesystem.write" });
  await expect(grants.fetchPlatformExtensionCapabilityGrants("p")).rejects.toThrow(
    "invalid capability grant list",
  );
  await expect(grants.fetchPlatformExtensionChannelPlacements("p", "d")).rejects.toThrow(
    "invalid machine placement list",
  );
});

test("only the loopback frame URL is accepted", async () => {
  const url = `http://127.0.0.1:80/api/extensions/ui/frame/${"a".repeat(64)}`;
  // The route holds this object, so assigning `url` changes what the next call receives.
  const frame: { url?: string } = { url };
  createRoutedHost({ "POST /api/extensions/ui/frame": frame });
  expect(await runtime.stagePlatformExtensionUiFrame({})).toEqual({ url });
  // The loop assigns straight to `frame.url`, giving one response per value: no URL, a trailing
  // line feed, the right URL hidden in another address's fragment, 63 characters instead of 64, a
  // capital in the last place, the loopback address used as user name and password before another
  // host, and `localhost` by name.
  for (frame.url of [
    undefined,
    `${url}\n`,
    `https://evil.com/#${url}`,
    url.slice(0, -1),
    url.replace(/a$/, "A"),
    url.replace(":80", ":80@evil.com"),
    url.replace("127.0.0.1", "localhost"),
  ]) {
    await expect(runtime.stagePlatformExtensionUiFrame({})).rejects.toThrow("ui_frame_url_invalid");
  }
});

test("a data-source query bound to one account is not sent as another", async () => {
  const { lines } = createRoutedHost({ "POST /api/extensions/sources/i/query": {} });
  // Only the account id differs from `IDENTITY`, with which the same query is sent in the first
  // table.
  const requestIdentity = { ...IDENTITY, accountId: "acct_2" };
  await expect(
    runtime.queryPlatformExtensionDataSource({ providesId: "i", requestIdentity }),
  ).rejects.toThrow();
  expect(lines()).toEqual([]);
});
