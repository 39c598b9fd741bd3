/*
 * Drives a routed host through its public API and checks both the outcome and the recorded
 * requests, since many rules here are about what must not be sent. Routes answer by method and
 * path, and a held route keeps a request open between its reached and release steps, so that a
 * test can abort, clear the account or replace the host in between. The groups cover error wording
 * and token retries, the sharing of overlapping reads, and requests bound to one identity. Only
 * the limit test replaces the timers.
 */
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { notDone } from "@zanvo/zoda/zodaSessions/describeFailure";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createRoutedHost, heldRoute, IDENTITY, type RoutedRequest } from "../testing/routedHost";
import { fetchJsonForIdentity } from "./identityRequests";
import { dedupeInFlightGets } from "./inFlightGets";

const tokenOf = ({ headers }: RoutedRequest) => headers.get("Authorization");
/**
 * Returns a function, so that a retry gets a new Response: a body can be read only once.
 */
const respond = (status: number, body: string) => () => new Response(body, { status });

describe("JSON requests", () => {
  // The rows follow the order in which the wording is chosen: message, then error, then the
  // trimmed text, then "HTTP 502". A numeric zoda of 7 arrives as the string "7". An HTML page
  // sent with status 200 must still fail, as a 502.
  test.each([
    [
      500,
      '{"message":"Broken.","error":"e","zoda":7}',
      { message: "Broken.", status: 500, zoda: "7" },
    ],
    [409, '{"error":"conflict"}', { message: "conflict", status: 409 }],
    [500, " plain text ", { message: "plain text" }],
    [502, "", { message: "HTTP 502" }],
    [
      404,
      "",
      {
        zoda: "machine_rpc_route_not_found",
        message: expect.stringContaining("{browse-roots,browse-directory,"),
      },
    ],
    [404, '{"error":"No such machine."}', { message: "No such machine." }],
    [200, "\n<!doctype html><title>Sign in to the network</title>", { status: 502 }],
  ])("status %s with %j fails", async (status, body, expected) => {
    // The query matters for the empty 404: it has to be cut off before "read-file" is recognised
    // as a machine operation.
    const { host } = createRoutedHost({ "GET /v1/machines/m/read-file?x": respond(status, body) });
    await expect(host.api.fetchJson("/v1/machines/m/read-file?x")).rejects.toMatchObject(expected);
  });

  // A 401 or an insufficient_scope 403 is sent again with the refreshed token. The second answer
  // fails as well, and the list of two tokens shows that no third request follows.
  test.each([
    [401, "", ["Bearer token", "Bearer fresh"]],
    [403, '{"error":"insufficient_scope"}', ["Bearer token", "Bearer fresh"]],
    [403, '{"error":"forbidden"}', ["Bearer token"]],
  ])("status %s with %j is sent with %j", async (status, body, tokens) => {
    const { host, requests } = createRoutedHost(
      { "GET /x": respond(status, body) },
      { onAuthRefresh: () => "fresh" },
    );
    await expect(host.api.fetchJson("x")).rejects.toMatchObject({ status });
    expect(requests.map(tokenOf)).toEqual(tokens);
  });

  // In the look-alike address everything before the "@" is user information, so the host is
  // evil.example. A comparison by prefix would take it for the server's own origin.
  test.each<[string, string, RequestInit, string | null]>([
    ["another origin", "https://evil.example/x", {}, null],
    ["a look-alike origin", "https://code.example@evil.example/x", {}, null],
    [
      "the caller's own authorization",
      "/x",
      { headers: [["authorization", "Basic b"]] },
      "Basic b",
    ],
  ])("a request with %s gets neither token nor retry", async (_name, path, init, authorization) => {
    const onAuthRefresh = vi.fn(() => "fresh");
    const { host, requests } = createRoutedHost(
      { [`GET ${path}`]: respond(401, "") },
      { onAuthRefresh },
    );
    await expect(host.api.fetchJson(path, init)).rejects.toMatchObject({ status: 401 });
    // Plain fetch resolves with the 401 instead of rejecting. Two recorded requests for two calls
    // mean that neither was retried.
    await host.api.fetch(path, init);
    expect(requests.map(tokenOf)).toEqual([authorization, authorization]);
    expect(onAuthRefresh).not.toHaveBeenCalled();
  });

  test.each(["fetch", "fetchJson"] as const)(
    "%s sends nothing if the account changed while it waited for its token",
    async (send) => {
      // The account is cleared while the request waits for this very function, so the token it
      // returns must not be used.
      const accessToken = () => {
        host.clearAccountData();
        return "token of the next account";
      };
      const { host, requests } = createRoutedHost({}, { accessToken });
      await expect(host.api[send]("/x", { method: "POST" })).rejects.toThrow("Nothing was sent.");
      expect(requests).toEqual([]);
    },
  );

  test("a broker transport carries the path in place of fetch", async () => {
    const request = vi.fn(async (_path: string) => new Response(""));
    const { host, requests } = createRoutedHost({}, { brokerTransport: { request } });
    // An empty response body counts as no runs, not as an error.
    expect(await host.api.fetchWorkflowRunHistory("w 1", { limit: 0, slug: "a" })).toEqual({
      runs: [],
      total: 0,
    });
    // The space in the workspace id is encoded as %20, and a limit of 0 is left out of the query.
    expect(request.mock.lastCall?.[0]).toBe("/v1/workspaces/w%201/workflow-runs?slug=a");
    expect(requests).toEqual([]);
  });
});

// The first two paths get the 120 s limit: permission-mode is not among the quick paths. The
// machine path lies outside the session paths, so sendWithLimit sets no timer for it.
test("a start and a write that nobody answers fail as lost, but a command may take its time", async () => {
  const silent = () => new Promise(() => undefined);
  const { host, requests } = createRoutedHost({
    "POST /v1/agent-sessions": silent,
    "POST /v1/agent-sessions/s1/permission-mode": silent,
    "POST /v1/machines/m1/run-command": silent,
  });
  // The clock is replaced before anything is sent, because the limit timers start with the
  // requests.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const post = { method: "POST" };
  const failures: unknown[] = [];
  for (const sent of [
    host.api.fetchForIdentity(IDENTITY, "/v1/agent-sessions", post),
    host.api.fetchJson("/v1/agent-sessions/s1/permission-mode", post),
    host.api.fetchJson("/v1/machines/m1/run-command", post),
  ])
    sent.catch((error: unknown) => failures.push(notDone(error)));
  // At 100 s a limit of 30 s would already have shown. The next 20 s reach exactly 120 s.
  await vi.advanceTimersByTimeAsync(100_000);
  expect(failures).toEqual([]);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(failures).toEqual(["may not have been", "may not have been"]);
  // The two given up are also aborted on the wire, while the command stays open.
  expect(requests.map(({ signal }) => signal?.aborted ?? false)).toEqual([true, true, false]);
});

describe("overlapping reads", () => {
  // Only the plain GET has a sharing key. The other rows get none, because of their method, cache
  // mode, Accept header or a path that ends in /events before its query.
  test.each<[string, RequestInit, number]>([
    ["/x", {}, 1],
    ["/x", { method: "POST" }, 3],
    ["/x", { cache: "no-store" }, 3],
    ["/x", { headers: { Accept: "text/event-stream" } }, 3],
    ["/x/events?cursor=1", {}, 3],
  ])("three of %s with %j cost %s requests", async (path, init, count) => {
    const { host, requests } = createRoutedHost({ [`${init.method ?? "GET"} ${path}`]: { n: 1 } });
    const read = () => host.api.fetchJson(path, init);
    expect(await Promise.all([read(), read(), read()])).toEqual([{ n: 1 }, { n: 1 }, { n: 1 }]);
    expect(requests).toHaveLength(count);
    // A settled read is forgotten, so a later call costs a new request: sharing is not caching.
    await read();
    expect(requests).toHaveLength(count + 1);
  });

  test("take an address object, and pass a prepared request on unshared", async () => {
    const send = vi.fn(async (_target: unknown) => new Response("ok"));
    const shared = dedupeInFlightGets(send);
    const address = new URL("https://code.example/x");
    // The key is built from the address as a string, so a URL object and its href meet in one
    // request.
    await Promise.all([shared(address), shared(address.href)]);
    expect(send).toHaveBeenCalledTimes(1);
    const prepared = new Request(address);
    await Promise.all([shared(prepared), shared(prepared)]);
    expect(send.mock.calls.slice(1)).toEqual([
      [prepared, undefined],
      [prepared, undefined],
    ]);
  });

  // Authorization is part of the sharing key. Without it the second caller would be given the
  // answer meant for "one".
  test("are not shared between two authorizations", async () => {
    const { host } = createRoutedHost({ "GET /x": tokenOf });
    const read = (Authorization: string) =>
      host.api.fetchJson("/x", { headers: { Authorization } });
    expect(await Promise.all([read("one"), read("two")])).toEqual(["one", "two"]);
  });

  test("an abort ends only its own caller's wait, and a cleared account starts its own read", async () => {
    const held = heldRoute({ n: 1 });
    const { host, requests } = createRoutedHost({ "GET /x": held.route });
    const controller = new AbortController();
    const aborted = host.api.fetchJson("/x", { signal: controller.signal });
    const other = host.api.fetchJson("/x");
    // Waits until the shared request is under way, so that the abort meets a read both callers
    // depend on.
    await held.reached;
    controller.abort();
    await expect(aborted).rejects.toMatchObject({ name: "AbortError" });
    expect(requests[0]?.signal?.aborted).not.toBe(true);
    // Clearing the account changes the owner scope, which starts with no shared reads. The later
    // call therefore sends a second request although the first is still open.
    host.clearAccountData();
    const later = host.api.fetchJson("/x");
    await vi.waitFor(() => expect(requests).toHaveLength(2));
    held.release();
    expect(await Promise.all([other, later])).toEqual([{ n: 1 }, { n: 1 }]);
  });
});

describe("a read that is not answered", () => {
  test("is not handed to the next caller once one has given up, but answers those who wait", async () => {
    const held = heldRoute({ n: 1 });
    const { host, requests, routes } = createRoutedHost({ "GET /x": held.route });
    const controller = new AbortController();
    const impatient = host.api.fetchJson("/x", { signal: controller.signal });
    const patient = host.api.fetchJson("/x");
    await held.reached;
    // New requests now answer 2 while the held one still answers 1, which tells whose response
    // each caller received.
    routes["GET /x"] = { n: 2 };
    controller.abort();
    await expect(impatient).rejects.toMatchObject({ name: "AbortError" });
    expect(await host.api.fetchJson("/x")).toEqual({ n: 2 });
    held.release();
    expect(await patient).toEqual({ n: 1 });
    expect(requests).toHaveLength(2);
  });

  test("ends with its last caller", async () => {
    const held = heldRoute({ n: 1 });
    const { host, requests } = createRoutedHost({ "GET /x": held.route });
    const controllers = [new AbortController(), new AbortController()];
    const reads = controllers.map(({ signal }) => host.api.fetchJson("/x", { signal }));
    await held.reached;
    // Records the state after each abort: the request survives the first, since one caller still
    // waits, and ends with the second.
    const isAborted = controllers.map((controller) => {
      controller.abort();
      return requests[0]?.signal?.aborted;
    });
    expect(isAborted).toEqual([false, true]);
    expect(requests).toHaveLength(1);
    expect((await Promise.allSettled(reads)).map(({ status }) => status)).toEqual([
      "rejected",
      "rejected",
    ]);
  });
});

describe("identity-bound requests", () => {
  // The blank account fails once trimmed, and the upper-case header is caught because Headers
  // ignores case. Each row must fail before anything is sent.
  test.each<[Partial<typeof IDENTITY>, string, RequestInit, string]>([
    [{ accountId: " " }, "/x", {}, "invalid account or server identity"],
    [{ accountId: "other" }, "/x", {}, "account or server changed"],
    [{ serverUrl: "https://other.example" }, "/x", {}, "account or server changed"],
    [{}, "//evil.example/x", {}, "relative path"],
    [{}, "/x", { headers: { AUTHORIZATION: "x" } }, "caller-supplied authorization"],
  ])("%j to %s with %j is refused unsent", async (identity, path, init, message) => {
    const { host, requests } = createRoutedHost();
    await expect(
      host.api.fetchForIdentity({ ...IDENTITY, ...identity }, path, init),
    ).rejects.toThrow(message);
    expect(requests).toEqual([]);
  });

  test("nothing is sent by a host that was replaced while it read its token", async () => {
    const { host, requests } = createRoutedHost();
    const sent = host.api.fetchForIdentity(IDENTITY, "/x", { method: "POST" });
    // The request is still waiting for its token here. The new host has the same identity, so only
    // the comparison of host objects can refuse it.
    setTestHost(IDENTITY);
    await expect(sent).rejects.toThrow("account or server changed");
    expect(requests).toEqual([]);
  });

  test("a host's own identity-bound fetch is not called for another account", async () => {
    const authenticatedFetchForIdentity = vi.fn();
    const { host } = createRoutedHost({}, { authenticatedFetchForIdentity });
    await expect(
      host.api.fetchForIdentity({ ...IDENTITY, accountId: "other" }, "/x"),
    ).rejects.toThrow("account or server changed");
    expect(authenticatedFetchForIdentity).not.toHaveBeenCalled();
  });

  test("an account switch aborts the request and discards its response", async () => {
    const response = new Response("secret");
    const held = heldRoute(response);
    const { host, requests } = createRoutedHost({ "POST /x": held.route });
    const sent = host.api.fetchForIdentity(IDENTITY, "/x", { method: "POST" });
    await held.reached;
    setTestHost({ accountId: "other" });
    // Checked without waiting: the change of host aborts the request at once, not when its
    // response arrives.
    expect(requests[0]?.signal?.aborted).toBe(true);
    held.release();
    await expect(sent).rejects.toThrow("account or server changed");
    // Cancelling a body marks it as used, which shows that the late response was discarded.
    expect(response.bodyUsed).toBe(true);
  });

  test("a JSON read accepts exactly 2 MiB", async () => {
    // The two quotes are part of the size: 2,097,152 bytes hold a string of 2,097,150 letters.
    const json = (bytes: number) => respond(200, `"${"a".repeat(bytes - 2)}"`);
    const { host } = createRoutedHost({
      "GET /fits": json(2_097_152),
      "GET /over": json(2_097_153),
    });
    expect(await fetchJsonForIdentity(host.api, IDENTITY, "/fits")).toHaveLength(2_097_150);
    await expect(fetchJsonForIdentity(host.api, IDENTITY, "/over")).rejects.toThrow(
      "exceeded its size limit",
    );
    await expect(fetchJsonForIdentity(host.api, IDENTITY, "/none")).rejects.toMatchObject({
      status: 404,
    });
  });
});
