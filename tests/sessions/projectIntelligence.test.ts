/** The project intelligence clients through a real code host and real HTTP, against fixed responses. */
import { createStandaloneZanvoZodaHost } from "@zanvo/zoda/codeHost/standaloneHost";
import { serverProjectStore } from "@zanvo/zoda/hooks/serverProjects/projectStores";
import {
  clearServerProjectsCache,
  deleteServerProject,
  hydrateServerProjects,
  refreshServerProjects,
} from "@zanvo/zoda/hooks/useServerProject";
import { setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { scriptedFetch } from "@zanvo/zoda/host/testing/scriptedResponses";
import {
  fetchProjectIntelligenceCurrentContext,
  fetchProjectIntelligenceCurrentRecords,
} from "@zanvo/zoda/sync/apiProjectIntelligence";
import {
  fetchProjectIntelligenceMaintenanceOperation,
  submitProjectIntelligenceMaintenanceOperation,
} from "@zanvo/zoda/sync/apiProjectIntelligenceMaintenance";
import {
  ARCHIVE_REQUEST,
  filled,
  receipt,
  record,
} from "@zanvo/zoda/sync/projectIntelligence/testing/fixtures";
import { deferred } from "@zanvo/zoda/testing/deferred";
import { expect, onTestFinished, test } from "vitest";
import { serve } from "../../dev/platform/serve";

/**
 * Shared by `signIn` and the request handler, and set by `startServer` once the server's origin is
 * known.
 */
let serverUrl = "";

/**
 * Replaces the default host, which the client functions use when called without one. The token is
 * derived from the account id, so a request's authorization header tells which account sent it.
 */
function signIn(accountId: string): void {
  const ui = { accountSession: { accountId, serverUrl } };
  setDefaultZanvoZodaHost(
    createStandaloneZanvoZodaHost({
      serverUrl,
      accessToken: `token-${accountId}`,
      serverPersistence: true,
      ui,
    }),
  );
}

async function startServer(...script: unknown[]) {
  const { fetch, requests } = scriptedFetch(...script);
  const server = await serve([
    {
      // Cutting off the origin leaves the path and query, the form in which the tests compare
      // requests. The body is not passed on, so the script cannot check it.
      fetch: ({ url, method, headers }) => fetch(url.slice(serverUrl.length), { method, headers }),
    },
  ]);
  onTestFinished(server.close);
  // Must precede `signIn`, which copies the address into the new host.
  serverUrl = server.origin;
  signIn("account-1");
  return requests;
}

/**
 * The returned function runs when the request reaches the script, so the account changes after
 * sending but before the client has its response.
 */
const afterAccountSwitch = (response: unknown) => () => {
  signIn("account-2");
  return response;
};

const readFeatures = () => fetchProjectIntelligenceCurrentRecords("p:1", "feature");
const archive = () => submitProjectIntelligenceMaintenanceOperation("p:1", ARCHIVE_REQUEST);
/**
 * The cursor equals the id of the page's only record and must return as `afterRecordId=a` in the
 * next request.
 */
const firstPage = { records: [record("a")], nextCursor: "a" };

test("pages are followed to the end, with the account's token", async () => {
  const requests = await startServer(firstPage, { records: [record("b")], nextCursor: null });
  expect((await readFeatures()).map(({ recordId }) => recordId)).toEqual(["a", "b"]);
  expect(requests[1]?.path).toBe(
    "/v1/projects/p:1/intelligence/records?kind=feature&limit=200&afterRecordId=a",
  );
  expect(requests[1]?.headers.get("authorization")).toBe("Bearer token-account-1");
});

test("a malformed later page fails the whole read", async () => {
  // The first page is valid, yet the read must reject rather than return its record as a partial
  // result.
  await startServer(firstPage, { records: [{}] });
  await expect(readFeatures()).rejects.toThrow("malformed or outside the requested project");
});

test("overlapping context reads each send their own grant", async () => {
  // A function rather than a finished response, because a response body can be read only once and
  // two requests need one each.
  const unavailable = () => Response.json({ zoda: "current_context_unavailable" }, { status: 404 });
  const requests = await startServer(unavailable, unavailable);
  const read = (executionGrantToken: string) =>
    fetchProjectIntelligenceCurrentContext("p:1", null, undefined, {
      sessionId: "s1",
      executionGrantToken,
    });
  // Both reads start before either is awaited, so a shared request would show up as a single
  // grant. Neither may reject on this 404, or the test would fail here.
  await Promise.all([read("revoked"), read("renewed")]);
  const sent = requests.map(({ headers }) =>
    headers.get("X-Zanvo-Project-Intelligence-Execution-Grant"),
  );
  // Sorted because the two requests may arrive in either order.
  expect(sent.sort()).toEqual(["renewed", "revoked"]);
});

test("a refresh after a deletion does not reuse the list requested before it", async () => {
  const counts = filled("notesCount filesCount sessionsCount tasksCount createdAt updatedAt", 0);
  const before = [{ id: "p1", title: "Site", ...counts }];
  // One promise reports that the list was requested; the other holds back its answer until after
  // the deletion.
  const [requested, staleList] = [deferred<void>(), deferred<unknown>()];
  const holdList = () => {
    requested.resolve();
    return staleList.promise;
  };
  // The three entries answer the first refresh, the deletion and the second refresh, in that
  // order.
  await startServer(holdList, {}, []);
  // The cache outlives a single test, so it is cleared for the tests that follow.
  onTestFinished(clearServerProjectsCache);
  hydrateServerProjects(before);
  const earlier = refreshServerProjects();
  // Without this wait the deletion could reach the server first and take the script entry meant
  // for the list.
  await requested.promise;
  await deleteServerProject("p1");
  const later = refreshServerProjects();
  // The old list, still containing "p1", arrives only after the second refresh has begun. Had that
  // refresh joined the first request, the deleted project would reappear.
  staleList.resolve(before);
  await Promise.all([earlier, later]);
  expect(serverProjectStore("all").getSnapshot()).toMatchObject({ status: "ready", projects: [] });
});

test("an applied write and a conflict both come back as receipts", async () => {
  await startServer(receipt(), Response.json(receipt({ status: "conflict" }), { status: 409 }));
  expect((await archive()).status).toBe("applied");
  // The 409 must resolve to a receipt instead of being thrown as a failed request.
  expect((await archive()).status).toBe("conflict");
});

// Each response would lead somewhere else without the switch: the page has a cursor to follow, the
// write is applied, and the receipt is not found.
test.each<[string, () => Promise<unknown>, unknown]>([
  ["paging", readFeatures, firstPage],
  ["a write", archive, receipt()],
  [
    "a receipt read",
    () => fetchProjectIntelligenceMaintenanceOperation("p:1", "op1"),
    Response.json({}, { status: 404 }),
  ],
])(
  "an account switch during %s fails it, and nothing more is sent",
  async (_name, operation, response) => {
    // The second entry stands ready for a request that must not come, so a further page would be
    // answered and then counted.
    const requests = await startServer(afterAccountSwitch(response), { records: [] });
    await expect(operation()).rejects.toThrow(/changed/);
    expect(requests).toHaveLength(1);
  },
);
