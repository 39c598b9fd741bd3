/** The operations that only send one request: each must reach its own route with its own body. */
import { scriptResponses } from "@zanvo/zoda/host/testing/scriptedResponses";
import { expect, test } from "vitest";
import { getAccountDefaults } from "./accountDefaults";
import * as folders from "./environmentFolders";
import * as environments from "./executionEnvironments";
import * as accounts from "./integrationAccounts";
import * as storage from "./storageAndMemory";

/**
 * The slash is deliberate: each route below must show it as "%2F". An id joined in without
 * encoding would yield "a/b" and fail the comparison.
 */
const ID = "a/b";
/**
 * One object serves both as the argument and as the expected body, so a call that adds, drops or
 * renames a member fails its row.
 */
const BODY = { label: "x" };

// Each row holds the expected method and path, the call, and the expected body. A row without a
// third member expects no body, as for the two managed-runtime POSTs. The row for
// createExecutionEnvironment expects {} because that is its default.
test.each<[string, () => Promise<unknown>, object?]>([
  ["PATCH /v1/integrations/a%2Fb", () => accounts.updateIntegrationAccount(ID, BODY), BODY],
  [
    "PUT /v1/integrations/a%2Fb/credential",
    () => accounts.replaceIntegrationCredential(ID, BODY),
    BODY,
  ],
  [
    "GET /v1/integrations/a%2Fb/managed-runtime",
    () => accounts.getManagedCliProxyRuntimeStatus(ID),
  ],
  [
    "POST /v1/integrations/a%2Fb/managed-runtime/restart",
    () => accounts.restartManagedCliProxyRuntime(ID),
  ],
  [
    "POST /v1/integrations/a%2Fb/managed-runtime/update",
    () => accounts.updateManagedCliProxyRuntime(ID),
  ],
  ["GET /v1/llm/cliproxy/discovery", accounts.getCliProxyAvailability],
  [
    "POST /v1/machines/a%2Fb/execution-environments",
    () => environments.createExecutionEnvironment(ID),
    {},
  ],
  [
    "PATCH /v1/execution-environments/a%2Fb",
    () => environments.renameExecutionEnvironment(ID, "x"),
    { name: "x" },
  ],
  ["GET /v1/memory/settings", storage.getMemorySettings],
  ["PUT /v1/memory/settings", () => storage.saveMemorySettings(BODY), BODY],
  ["GET /v1/memory/health", storage.getMemoryHealth],
  ["POST /v1/memory/repair", storage.repairMemoryProvider],
  ["GET /v1/account/defaults", getAccountDefaults],
])("%s returns its response unchanged", async (route, send, body) => {
  // The scripted reply has a shape that no operation knows, so it can only come back equal if the
  // operation does not decode it.
  const { requests } = scriptResponses({ anything: 1 });
  expect(await send()).toEqual({ anything: 1 });
  // The complete list of requests is compared, so a second request fails the test just as a wrong
  // route does.
  expect(requests.map((sent) => [`${sent.method} ${sent.path}`, sent.body])).toEqual([
    [route, body],
  ]);
});

// These rows add the scripted response and the value expected from it. A `providers` member that
// is no list gives an empty array, and a browse root without a path is left out while the other
// gains its `kind`. The OAuth row chains the formatter, so the credential appears as a JSON string
// inside JSON, with its quotes escaped.
test.each<[string, () => Promise<unknown>, object, unknown]>([
  ["GET /v1/storage/providers", storage.listStorageProviders, { providers: [BODY] }, [BODY]],
  ["GET /v1/memory/providers", storage.listMemoryProviders, { providers: "none" }, []],
  ["DELETE /v1/integrations/a%2Fb", () => accounts.deleteIntegrationAccount(ID), {}, undefined],
  [
    "GET /v1/execution-environments/a%2Fb/browse-roots",
    () => folders.listExecutionEnvironmentBrowseRoots(ID),
    { entries: [{ name: "Home", path: "/home" }, { name: "pathless" }] },
    [{ name: "Home", path: "/home", kind: "directory" }],
  ],
  [
    "POST /v1/execution-environments/a%2Fb/create-directory",
    () => folders.createExecutionEnvironmentDirectory(ID, "/home", "new"),
    { path: "/home/new" },
    "/home/new",
  ],
  [
    "POST /v1/storage/packages/a%2Fb/oauth/connect",
    () => storage.connectInstalledStorageProviderOAuth(ID).then(storage.formatStorageOAuthPayload),
    { ok: true, oauth: { access_token: "t" } },
    String.raw`{"oauth":"{\"access_token\":\"t\"}"}`,
  ],
])("%s returns the part of its response that matters", async (route, send, response, result) => {
  const { requests } = scriptResponses(response);
  expect(await send()).toEqual(result);
  // Only method and path are compared here; the bodies that some of these calls send are not
  // checked.
  expect(requests.map(({ method, path }) => `${method} ${path}`)).toEqual([route]);
});

// Each of these operations must turn a reply without content into its own error, not into
// undefined or an empty result.
test.each<[string, () => Promise<unknown>, string]>([
  [
    "POST /v1/llm/accounts/a%2Fb/status/refresh",
    () => accounts.refreshLlmAccountStatus(ID),
    "Provider account status response was invalid.",
  ],
  [
    "GET /v1/analytics/integrations/a%2Fb/month",
    () => accounts.getProviderAccountUsageMonth(ID),
    "Recorded usage does not match this account and month.",
  ],
  [
    "POST /v1/execution-environments/a%2Fb/create-directory",
    () => folders.createExecutionEnvironmentDirectory(ID, "/", "new"),
    "The folder could not be created in this execution environment.",
  ],
])("%s refuses an empty response", async (route, send, message) => {
  // A 204 response may not carry a body, hence the null.
  const { requests } = scriptResponses(new Response(null, { status: 204 }));
  await expect(send()).rejects.toThrow(message);
  // The request must still have gone out: the refusal comes from reading the reply, not from
  // checking the arguments.
  expect(requests.map(({ method, path }) => `${method} ${path}`)).toEqual([route]);
});
