/*
 * Checks how requests to the code server are shared, cached, retried and aborted, against a fake
 * host whose answers are numbered in order of arrival. A test starts reads and writes, then
 * compares the numbers they resolve with: equal numbers mean one request served both, a higher one
 * means a new request was sent. Retry waits run on fake timers. The settled cache and the default
 * host are module-wide state, so they are reset after each test.
 */
import { createRoutedHost } from "@zanvo/zoda/codeHost/testing/routedHost";
import { clearDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { emitControlInvalidation } from "@zanvo/zoda/realtime/controlInvalidation";
import { invalidateSettledReads } from "@zanvo/zoda/sync/settledReads";
import { afterEach, beforeEach, expect, type Mock, test, vi } from "vitest";
// @ts-expect-error React Native brings it, without types.
import { Response as PhoneResponse } from "whatwg-fetch";
import { requestJson, requestJsonForIdentity, requestOk, requestOkForIdentity } from "./requests";

type Answer = (path: string, init: RequestInit) => Response | Promise<Response>;

const identity = { accountId: "account-1", serverUrl: "https://code.example" };

// Besides skipping the retry waits, `advanceTimersByTimeAsync` lets pending promises run.
// Advancing by 0 is how the tests let a read reach the host.
beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // Without this, a response cached by one test, such as that of "/v1/integrations", could answer
  // the next test's read before its own host is asked.
  invalidateSettledReads();
  clearDefaultZanvoZodaHost();
});

/** Each response contains the number of its request. */
function countRequests() {
  // The mock records a call before running its implementation, so the first response is already
  // number 1.
  const answer: Mock<Answer> = vi.fn(() => Response.json({ read: answer.mock.calls.length }));
  return answer;
}

/** Like `countRequests`, but responses are held until `release`. */
function holdResponses() {
  const waiting: (() => void)[] = [];
  const answer: Mock<Answer> = vi.fn(async () => {
    // Taken before the wait, so the number reflects when the request arrived and not when it was
    // released.
    const read = answer.mock.calls.length;
    await new Promise<void>((resolve) => waiting.push(resolve));
    return Response.json({ read });
  });
  const release = (): void => {
    // Emptying the list means that one call frees just the requests waiting now. A request that
    // arrives later needs another `release`.
    for (const resolve of waiting.splice(0)) resolve();
  };
  return { answer, release };
}

test("a body is sent as JSON unless the caller says otherwise", async () => {
  const answer = vi.fn<Answer>(() => new Response(null, { status: 204 }));
  setTestHost({ answer });
  expect(await requestJson("/v1/machines", { method: "POST", body: "{}" })).toBeUndefined();
  await requestOk("/v1/files", {
    method: "PUT",
    body: "a",
    headers: { "content-type": "text/plain" },
  });
  // Header names are case-insensitive, so the caller's lowercase "content-type" also prevents the
  // JSON default.
  const types = answer.mock.calls.map(([, init]) => new Headers(init.headers).get("Content-Type"));
  expect(types).toEqual(["application/json", "text/plain"]);
});

test("a non-2xx response rejects, but requestOk returns it", async () => {
  setTestHost({ answer: () => Response.json({ error: "gone" }, { status: 404 }) });
  await expect(requestJson("/v1/machines")).rejects.toMatchObject({ status: 404, zoda: "gone" });
  // Unlike `requestOk`, its identity-bound counterpart passes the response through
  // `throwIfFailed`, so a 404 rejects.
  await expect(requestOkForIdentity(identity, "/v1/machines")).rejects.toMatchObject({
    status: 404,
  });
  expect((await requestOk("/v1/machines")).status).toBe(404);
});

// Numeric seconds are capped: "120" would be 120,000 ms but becomes 10,000. A negative number or
// an HTTP date is not a usable number of seconds, so the default of 1000 ms applies.
test.each([
  { retryAfter: "2", wait: 2000 },
  { retryAfter: "120", wait: 10_000 },
  { retryAfter: "-1", wait: 1000 },
  { retryAfter: "Wed, 21 Oct 2026 07:28:00 GMT", wait: 1000 },
  { retryAfter: "", wait: 0 },
])("a busy read with Retry-After “$retryAfter” is retried once, after $wait ms", async (busy) => {
  const headers = { "retry-after": busy.retryAfter };
  const answer = vi.fn<Answer>(() => new Response("busy", { status: 503, headers }));
  setTestHost({ answer });
  const read = requestOk("/v1/machines");
  await vi.advanceTimersByTimeAsync(Math.max(0, busy.wait - 1));
  // One millisecond before the wait ends, the retry must not have been sent yet. With no wait, it
  // has already happened.
  expect(answer).toHaveBeenCalledTimes(busy.wait ? 1 : 2);
  await vi.advanceTimersByTimeAsync(1);
  // The second 503 is returned as it is, because there is just one retry.
  expect((await read).status).toBe(503);
  expect(answer).toHaveBeenCalledTimes(2);
});

test.each<{ method: string; headers: Record<string, string> }>([
  { method: "POST", headers: { "retry-after": "0" } },
  // The server sent no Retry-After.
  { method: "GET", headers: {} },
])("a busy $method with the headers $headers is not retried", async ({ method, headers }) => {
  const busy = { error: "cell_write_busy" };
  const answer = vi.fn<Answer>(() => Response.json(busy, { status: 503, headers }));
  setTestHost({ answer });
  // The expectation is attached before the timers advance, so the rejection already has a handler
  // when it occurs.
  const refused = expect(requestJson("/v1/machines", { method })).rejects.toThrow(
    "The server is busy.",
  );
  // Covers the default delay of 1000 ms, so a retry scheduled by mistake would show up in the call
  // count.
  await vi.advanceTimersByTimeAsync(1000);
  await refused;
  expect(answer).toHaveBeenCalledTimes(1);
});

test.each<[string, (host: ZanvoZodaHost, answer: Answer) => void]>([
  ["another host", (_host, answer) => void setTestHost({ answer })],
  [
    "another account of the same host",
    (host) => {
      // The host object stays the same here, so comparing hosts alone would not notice the new
      // account.
      host.ui = { accountSession: { ...identity, accountId: "account-2" } };
    },
  ],
])("a busy read is not retried through %s", async (_name, change) => {
  const headers = { "retry-after": "2" };
  const answer = vi.fn<Answer>(() => new Response("busy", { status: 503, headers }));
  const host = setTestHost({ answer });
  // The first read goes through the settled cache and the second goes straight to the host, but
  // both wait in `fetchRetryingBusyRead`.
  const reads = [requestJson("/v1/integrations"), requestOk("/v1/machines")] as const;
  const refused = expect(reads[0]).rejects.toThrow("The server is busy.");
  await vi.advanceTimersByTimeAsync(1000);
  // Half of the 2000 ms wait has passed, so the change falls between the 503 and the retry.
  change(host, answer);
  await vi.advanceTimersByTimeAsync(1000);
  await refused;
  expect((await reads[1]).status).toBe(503);
  // The original 503 is returned without its body, which was discarded before the wait.
  expect(await (await reads[1]).text()).toBe("");
  // One call per read: neither was retried.
  expect(answer).toHaveBeenCalledTimes(2);
});

test("identical in-flight reads share one request, but never across accounts or servers", async () => {
  const { answer, release } = holdResponses();
  const readAs = async (account: { accountId?: string; serverUrl?: string }) => {
    // As on the desktop, where no host has a token of its own.
    setTestHost({ ...account, token: null, answer });
    const read = requestJson("/v1/workspaces");
    // Lets the read look up its token and reach the host before the next `setTestHost` replaces
    // that host.
    await vi.advanceTimersByTimeAsync(0);
    // Wrapped in an object because an async function would otherwise wait for the read itself,
    // which cannot settle before `release`.
    return { read };
  };
  const reads = [
    await readAs({}),
    await readAs({}),
    await readAs({ accountId: "account-2" }),
    await readAs({ serverUrl: "https://other.example" }),
  ];
  // The account changes while this read is still waiting for its token.
  setTestHost({ accountId: "account-3", token: null, answer });
  // Not flushed, so the next `readAs` replaces the host during the token lookup. `shareRead` then
  // starts over and joins the pending request of account-2, number 2.
  const moved = requestJson("/v1/workspaces");
  await readAs({ accountId: "account-2" });
  release();
  const answers = await Promise.all(reads.map(({ read }) => read));
  expect(answers).toEqual([{ read: 1 }, { read: 1 }, { read: 2 }, { read: 3 }]);
  expect(await moved).toEqual({ read: 2 });
});

test("a read after a write does not join a request that started before it", async () => {
  const { answer, release } = holdResponses();
  setTestHost({ answer });
  const before = requestJson("/v1/workspaces");
  const deeper = requestJson("/v1/workspaces/w1");
  await vi.advanceTimersByTimeAsync(0);
  // The path is reduced to its family "/v1/workspaces", so the pending list read is invalidated as
  // well, and `after` gets request 4 instead of joining request 1.
  const write = requestJson("/v1/workspaces/w1", { method: "PATCH", body: "{}" });
  const after = requestJson("/v1/workspaces");
  const deeperAgain = requestJson("/v1/workspaces/w1");
  await vi.advanceTimersByTimeAsync(0);
  release();
  expect(await Promise.all([before, deeper, write, after, deeperAgain])).toEqual([
    { read: 1 },
    { read: 2 },
    { read: 3 },
    { read: 4 },
    { read: 2 },
  ]);
});

test.each<[string, string, (path: string) => unknown]>([
  ["/v1/account/defaults", "a write", (path) => requestJson(path, { method: "PUT" })],
  ["/v1/workspaces", "a write", (path) => requestJson(path, { method: "PUT" })],
  ["/v1/llm/providers", "an event", () => emitControlInvalidation({ topic: "extensions" })],
])("the real host sends a new request for %s after %s", async (path, _cause, invalidate) => {
  const { answer, release } = holdResponses();
  // Only the GET is held and counted. The PUT can finish while `before` is still pending, and it
  // takes no number.
  createRoutedHost({ [`GET ${path}`]: () => answer(path, {}), [`PUT ${path}`]: {} });
  const before = requestJson(path);
  await vi.advanceTimersByTimeAsync(0);
  await invalidate(path);
  // The first GET for this path is still pending, so this one is sent with "no-store". Otherwise
  // the host would merge the two, and both would resolve with number 1.
  const after = requestJson(path);
  await vi.advanceTimersByTimeAsync(0);
  release();
  expect(await Promise.all([before, after])).toEqual([{ read: 1 }, { read: 2 }]);
});

test("a settled read is served from the cache until a write invalidates its group", async () => {
  const answer = countRequests();
  setTestHost({ answer });
  const read = () => requestJson("/v1/integrations");
  expect([await read(), await read()]).toEqual([{ read: 1 }, { read: 1 }]);
  const { signal } = new AbortController();
  // A signal does not bypass the settled cache, as `readSettledBody` only requires a GET without a
  // body.
  expect(await requestJson("/v1/integrations", { signal })).toEqual({ read: 1 });
  await requestJson("/v1/machines");
  expect(await read()).toEqual({ read: 1 });
  // Request 3, after the plain read of the machines took number 2. That read left the cache
  // intact, but this write drops it, so the next read is number 4.
  await requestOk("/v1/machines/m1", { method: "DELETE" });
  expect(await read()).toEqual({ read: 4 });
  // A read that can be aborted is sent like a write.
  await requestJson("/v1/machines", { signal });
  expect(await read()).toEqual({ read: 6 });

  // Rebuilt from cached text. A string body would set a plain text content type, so this checks
  // that the original one is restored.
  const response = await requestOk("/v1/integrations");
  expect([response.headers.get("content-type"), await response.json()]).toEqual([
    "application/json",
    { read: 6 },
  ]);
});

test("an explicit refresh of the models invalidates the cached lists", async () => {
  const answer = countRequests();
  setTestHost({ answer });
  await requestJson("/v1/llm/models");
  await requestOk("/v1/llm/models?refresh=true");
  // The refresh was request 2, and its response does not stand in for the plain list, which is
  // fetched again.
  expect(await requestJson("/v1/llm/models")).toEqual({ read: 3 });
});

test.each([
  ["a write", () => requestJson("/v1/integrations/i1", { method: "DELETE" })],
  ["a refresh of the models", () => requestOk("/v1/llm/models?refresh=true")],
])("a read that overlapped %s may be stale, so it is fetched again", async (_name, change) => {
  const { answer, release } = holdResponses();
  setTestHost({ answer });
  const read = () => requestJson("/v1/llm/models");
  // The change must start first. Its first invalidation then precedes the read, so only the one
  // made after its response can drop the read's result, number 2.
  const underWay = [change(), read()];
  release();
  await Promise.all(underWay);
  const again = read();
  release();
  expect(await again).toEqual({ read: 3 });
});

test("a cached response keeps its text with the phone's Response class", async () => {
  setTestHost({ answer: () => new Response("Grüße, 世界") });
  await requestOk("/v1/integrations");
  // Stubbed after the cache is filled, so the phone's class is used only to rebuild the cached
  // response.
  vi.stubGlobal("Response", PhoneResponse);
  const answer = await requestOk("/v1/integrations");
  expect(answer).toBeInstanceOf(PhoneResponse);
  expect(await answer.text()).toBe("Grüße, 世界");
});

test("a truncated response rejects and, like an error response, is not cached", async () => {
  const brokenBody = new ReadableStream({
    // The status is 200 and the failure occurs while the body is read, so checking the status
    // alone would not reveal it.
    pull: (controller) => controller.error(new Error("lost")),
  });
  const answers = [
    new Response(brokenBody),
    new Response(null, { status: 500 }),
    Response.json({ read: 3 }),
  ];
  // Each request takes the next answer, so `{ read: 3 }` is reached only if neither failure was
  // cached.
  setTestHost({ answer: () => answers.shift() ?? new Response() });
  await expect(requestOk("/v1/integrations")).rejects.toThrow("lost");
  expect((await requestOk("/v1/integrations")).status).toBe(500);
  expect(await requestJson("/v1/integrations")).toEqual({ read: 3 });
});

test.each([
  requestJson,
  requestOk,
  requestJsonForIdentity.bind(null, identity),
  requestOkForIdentity.bind(null, identity),
])("an aborted request of %o fails with its caller's reason", async (request) => {
  // The response is held back so that it cannot win the race against the abort.
  const { answer, release } = holdResponses();
  setTestHost({ answer });
  const leaving = new AbortController();
  const left = request("/v1/machines", { method: "POST", signal: leaving.signal });
  leaving.abort("left");
  await expect(left).rejects.toBe("left");
  release();
});

test("identity-bound reads share one request, return copies, and abort per caller", async () => {
  const { answer, release } = holdResponses();
  setTestHost({ answer });
  const leaving = new AbortController();
  const read = (init?: RequestInit) => requestJsonForIdentity(identity, "/v1/projects", init);
  const left = expect(read({ signal: leaving.signal })).rejects.toThrow("Enough.");
  // "no-store" does not prevent sharing: only the method, body and headers are checked.
  const shared = [read(), read({ cache: "no-store" })];
  // Each is sent separately: the method is compared with "GET" case-sensitively, and even an empty
  // headers object counts as headers.
  const alone = [read({ method: "get" }), read({ headers: {} })];
  leaving.abort(new Error("Enough."));
  await left;
  // The abort rejected only its own caller, so the shared request is still pending and this read
  // joins it.
  const late = read();
  await vi.advanceTimersByTimeAsync(0);
  release();
  const [first, second] = await Promise.all(shared);
  expect(first).toEqual({ read: 1 });
  expect(second).toEqual(first);
  expect(second).not.toBe(first);
  expect(await late).toEqual({ read: 1 });
  expect(await Promise.all(alone)).toEqual([{ read: 2 }, { read: 3 }]);
  // The shared request must not carry the first caller's signal, or that caller's abort would fail
  // the others too.
  expect(answer.mock.calls[0]?.[1].signal).toBeUndefined();
});
