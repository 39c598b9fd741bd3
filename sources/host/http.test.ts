/*
 * Checks how requests reach the code server, how a request identity is compared and how unread
 * response bodies are disposed of. The request tests install a default host, call the request
 * layer and inspect what arrived at either the host's own fetch or a stubbed global one. The
 * identity test swaps hosts between capture and assertion, while the body tests need no host and
 * feed hand-made streams to the discarding function.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setDefaultZanvoZodaHost } from "./defaultHost";
import {
  assertRequestIdentity,
  captureRequestIdentity,
  discardResponseBody,
  getZanvoZodaServerUrlSync,
  zanvoZodaFetch,
} from "./http";
import { setTestHost } from "./testing/testHost";

// The stubbed global fetch and the fake timers would otherwise carry over into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/** Sets a host without its own `fetch`, so that the request layer does the sending. */
function setHostWithoutFetch(token: string | null) {
  const getAccessToken = vi.fn(async () => token);
  // The test host is installed first only to obtain its `ui` group, which the bare host below
  // reuses.
  const { ui } = setTestHost();
  const api = { getServerUrl: async () => "https://code.example" };
  setDefaultZanvoZodaHost({ api, auth: { getAccessToken }, ui });
  const send = vi.fn(async (_url: string, _init: RequestInit) => new Response("ok"));
  vi.stubGlobal("fetch", send);
  return { getAccessToken, send };
}

test("a host's own fetch receives the caller's options unchanged", async () => {
  const answer = vi.fn((_path: string, _init: RequestInit) => new Response());
  setTestHost({ answer });
  const options = { method: "POST" };
  await zanvoZodaFetch("/v1/machines", options);
  expect(answer.mock.lastCall?.[0]).toBe("/v1/machines");
  // `toBe` demands the very same object, so even an equal copy of the options would fail.
  expect(answer.mock.lastCall?.[1]).toBe(options);
});

test("without a host fetch, the request goes to the host's server with the account's token", async () => {
  const { send } = setHostWithoutFetch("secret");
  // Header names ignore case, so setting `Authorization` replaces this lower-case entry instead of
  // adding a second value.
  await zanvoZodaFetch("/v1/machines", { headers: { authorization: "Bearer other" } });
  const [url, init] = send.mock.lastCall ?? [];
  expect(url).toBe("https://code.example/v1/machines");
  expect(new Headers(init?.headers).get("Authorization")).toBe("Bearer secret");
  expect(getZanvoZodaServerUrlSync).toThrow("requires a synchronous URL.");
});

test("nothing is sent without a token", async () => {
  const { send } = setHostWithoutFetch(null);
  await expect(zanvoZodaFetch("/v1/machines")).rejects.toThrow("Not signed in");
  expect(send).not.toHaveBeenCalled();
});

// Appended to the server URL, the first three paths would turn the real host into user info,
// extend its name or change its port. All five fail because they lack a leading slash, before the
// token is even read.
test.each([
  "@other.example/v1/machines",
  ".other.example/",
  ":8443/",
  "https://other.example/",
  "",
])("the token is never sent to another server: %j", async (path) => {
  const { getAccessToken, send } = setHostWithoutFetch("secret");
  await expect(zanvoZodaFetch(path)).rejects.toThrow("The request path is invalid.");
  expect(getAccessToken).not.toHaveBeenCalled();
  expect(send).not.toHaveBeenCalled();
});

test("a request identity is valid only for one account on one server", async () => {
  // Spaces and trailing slashes are removed before comparison, so this URL and the single-slash
  // one below count as the same server.
  setTestHost({ serverUrl: " https://code.example// " });
  const identity = await captureRequestIdentity();
  expect(identity).toEqual({ accountId: "account-1", serverUrl: "https://code.example" });
  setTestHost({ serverUrl: "https://code.example/" });
  await assertRequestIdentity(identity);

  const changed = "The active Zoda account or server changed";
  setTestHost({ accountId: "account-2" });
  await expect(assertRequestIdentity(identity)).rejects.toThrow(changed);
  // Without an `accountId` the test host is back on account-1, so only the server differs here.
  setTestHost({ serverUrl: "https://other.example" });
  await expect(assertRequestIdentity(identity)).rejects.toThrow(changed);
  setTestHost({ accountId: " " });
  await expect(captureRequestIdentity()).rejects.toThrow("is unavailable.");
});

function streamOf(chunks: readonly number[], cancelled: (reason: unknown) => void): Response {
  const sizes = [...chunks];
  return new Response(
    new ReadableStream({
      pull(controller) {
        const size = sizes.shift();
        // The stream closes on the pull after the last chunk, not together with it.
        if (size === undefined) controller.close();
        else controller.enqueue(new Uint8Array(size));
      },
      cancel: cancelled,
    }),
  );
}

test("an unread body is drained up to 64 KiB and cancelled beyond that", async () => {
  const cancelled = vi.fn();
  // 65,535 + 1 is exactly 65,536 bytes, which is still within the limit.
  await discardResponseBody(streamOf([65_535, 1], cancelled));
  expect(cancelled).not.toHaveBeenCalled();
  // The second chunk passes the limit. The third keeps the stream open at that moment, since
  // cancelling a stream that has already closed would not reach its source.
  await discardResponseBody(streamOf([65_536, 1, 1], cancelled));
  expect(cancelled).toHaveBeenCalledWith("discarded response exceeded 64 KiB");
});

test("a stalled body is abandoned after a second, even when it cannot be cancelled", async () => {
  vi.useFakeTimers();
  // This cancellation never settles, so the wait for it must be limited too; the further 100 ms
  // below cover that.
  const cancelled = vi.fn(() => new Promise<void>(() => undefined));
  const stalled = new ReadableStream({
    pull: () => new Promise(() => undefined),
    cancel: cancelled,
  });
  const discarded = discardResponseBody(new Response(stalled));
  await vi.advanceTimersByTimeAsync(1000);
  expect(cancelled).toHaveBeenCalledWith("discarded response drain failed");
  await vi.advanceTimersByTimeAsync(100);
  await discarded;
});
