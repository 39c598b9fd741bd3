/*
 * Runs the paired bridge against an in-memory native bridge and a fake computer. A request goes
 * from `requestFromLoopback` through the bridge's token, its queue and its path check to the
 * test's handler, and the response comes back the same way. Some tests replace the native bridge
 * to raise raw events or to make starting and stopping fail. The handler's recorded calls show
 * what reached the computer, which the response alone can't prove.
 */
import { decodeBase64, decodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { requestFromLoopback } from "@zanvo/zoda/platform/updates/loopbackUpdates";
import {
  memoryMobileUpdatesBridge,
  setMemoryMobileUpdatesBridge,
} from "@zanvo/zoda/platform/updates/mobileUpdatesBridge.memory";
import { beforeEach, expect, test, vi } from "vitest";
import { createMobileUiDownloadMeter } from "./mobileUiDownload";
import {
  restartIntoPendingMobileUpdate,
  startPairedMobileUpdatesBridge,
} from "./nativeMobileUpdatesBridge";
import { MAX_MOBILE_UI_ASSET_BYTES } from "./published/publishedFeedDocuments";

const URL_ROOT = "http://127.0.0.1:13041";
/**
 * The part length that the bridge asks for, 1 MiB. Sizes of `PART` and `PART + 1` therefore lie on
 * either side of the step from one request to two.
 */
const PART = 1_048_576;
const asset = `/v3/mobile-updates/assets/1.0.0/${"a".repeat(64)}`;

type Handler = (path: string, init: RequestInit) => Response | Promise<Response>;

// Some tests install their own bridge or null, and that setting is global, so the in-memory bridge
// is put back before each test.
beforeEach(() => setMemoryMobileUpdatesBridge(memoryMobileUpdatesBridge));

/** Starts a bridge from the engine to a fake computer that responds through the given handler. */
async function bridgeTo(handler: Handler, meter = createMobileUiDownloadMeter()) {
  const agent = {
    authorizedFetch: async (path: unknown, init = {}) => handler(String(path), init),
  };
  const bridge = await startPairedMobileUpdatesBridge(agent, meter);
  // The caller's headers are spread after the token, so a test can replace the token with a wrong
  // one.
  const request = (path: string, headers = {}) =>
    requestFromLoopback(URL_ROOT + path, {
      "x-zanvo-mobile-bridge-token": bridge.token,
      ...headers,
    });
  return { ...bridge, request };
}

/** A computer that serves one asset of the given size in parts. */
function serveParts(size: number, change: (part: Uint8Array, offset: number) => Response | null) {
  // The handler reads `offset` and `length` from the query as a real computer would. `change` may
  // return a response to send in place of the regular part, or null to keep it.
  return vi.fn<Handler>((path) => {
    const query = new URL(path, URL_ROOT).searchParams;
    const offset = Number(query.get("offset"));
    // The last part is cut to what remains: for a size of `PART + 1` at offset `PART`, the minimum
    // of 1,048,576 and 1 gives a single byte.
    const part = new Uint8Array(Math.min(Number(query.get("length")), size - offset)).fill(offset);
    return change(part, offset) ?? partOf(part, size);
  });
}

/**
 * The size header carries the size of the whole asset, not of this part. It tells the bridge how
 * much is left to fetch.
 */
function partOf(part: Uint8Array, size: number): Response {
  return new Response(part.slice(), {
    headers: { "x-zanvo-asset-size": String(size), "content-type": "image/png" },
  });
}

test("the engine's protocol headers reach the computer, but the bridge token never does", async () => {
  const seen: RequestInit[] = [];
  const { request, stop } = await bridgeTo((_path, init) => {
    seen.push(init);
    return new Response("{}", {
      headers: { "Expo-Signature": "sig", "content-type": "a/b", "set-cookie": "c", server: "s" },
    });
  });
  // Only the protocol header and `accept` may pass. The cookie, the value with a line break and
  // the token added by `bridgeTo` must all be missing from what the handler sees.
  const handler = await request("/v3/mobile-updates", {
    "Expo-Platform": "android",
    accept: "a/b",
    "expo-evil": "x\r\ny: z",
    cookie: "c",
  });
  expect(seen).toMatchObject([{ method: "GET", cache: "no-store" }]);
  expect(seen[0]?.headers).toEqual({ "expo-platform": "android", accept: "a/b" });
  // The names come back in lower case, and `set-cookie` and `server` are dropped.
  expect(handler.headers).toEqual({ "expo-signature": "sig", "content-type": "a/b" });
  stop();
});

test("the engine's requests are handled one at a time, in order", async () => {
  const log: string[] = [];
  const { request, stop } = await bridgeTo(async (path) => {
    log.push(`start ${path}`);
    // Yield to the event loop, so that a request that was not queued would start now.
    await new Promise((resolve) => setImmediate(resolve));
    log.push(`end ${path}`);
    // The first request fails after its end is logged, so the test also shows that a failure
    // doesn't block the queue: the statuses are 502, then 200.
    if (path.endsWith("1")) throw new Error("The tunnel closed.");
    return new Response(path);
  });
  const responses = await Promise.all(
    [1, 2].map((number) => request(`/v3/mobile-updates?${number}`)),
  );
  expect(log).toEqual(
    [1, 2].flatMap((number) => [
      `start /v3/mobile-updates?${number}`,
      `end /v3/mobile-updates?${number}`,
    ]),
  );
  expect(responses.map(({ status }) => status)).toEqual([502, 200]);
  expect(decodeUtf8(responses[0]?.body ?? new Uint8Array())).toBe(
    '{"error":"paired_backend_unavailable"}',
  );
  stop();
});

test("a path outside the update route never reaches the computer", async () => {
  const handler = vi.fn<Handler>();
  const { request, stop } = await bridgeTo(handler);
  // `validatedBackendPath` throws before the handler is called, and that error is answered as a
  // 502.
  expect((await request("/v3/principal")).status).toBe(502);
  expect(handler).not.toHaveBeenCalled();
  stop();
});

test.each([
  [PART, 1],
  [PART + 1, 2],
])("an asset of %i bytes comes in %i parts", async (size, parts) => {
  const onProgress = vi.fn();
  const meter = createMobileUiDownloadMeter({ onProgress });
  meter.start(size);
  const handler = serveParts(size, () => null);
  const { request, stop } = await bridgeTo(handler, meter);
  const { status, body, headers } = await request(asset);
  expect([status, body.length, headers]).toEqual([200, size, { "content-type": "image/png" }]);
  // The requested length stays `PART` even for the last part. For `PART + 1` bytes the queries are
  // offset 0 and offset 1,048,576, both with length 1,048,576.
  expect(handler.mock.calls.map(([path]) => path)).toEqual(
    Array.from({ length: parts }, (_, part) => `${asset}?offset=${part * PART}&length=${PART}`),
  );
  expect(onProgress).toHaveBeenLastCalledWith({ receivedBytes: size, totalBytes: size });
  stop();
});

// The asset has `PART + 1` bytes, so a correct download takes two parts. The cases are a first
// part of 1,048,575 bytes, a second part that announces another total than the first, and a total
// that is not a whole number. A refusal by the computer keeps its own status, here 404, instead of
// becoming a 502.
test.each<[string, (part: Uint8Array, offset: number) => Response | null, number]>([
  ["a part one byte short", (part) => partOf(part.subarray(1), PART + 1), 502],
  ["a part of another size", (part, offset) => (offset ? partOf(part, PART + 2) : null), 502],
  ["a size that is none", (part) => partOf(part, 0.5), 502],
  [
    "a second part that is gone",
    (_, offset) => (offset ? new Response("", { status: 404 }) : null),
    404,
  ],
])("%s ends the asset download", async (_what, change, status) => {
  const { request, stop } = await bridgeTo(serveParts(PART + 1, change));
  expect((await request(asset)).status).toBe(status);
  stop();
});

test("an asset that is announced as too large is given up after its first part", async () => {
  // One byte over the limit. The size announced with the first part is enough to refuse the asset,
  // so no second request may follow.
  const handler = serveParts(MAX_MOBILE_UI_ASSET_BYTES + 1, () => null);
  const { request, stop } = await bridgeTo(handler);
  expect((await request(asset)).status).toBe(502);
  expect(handler).toHaveBeenCalledOnce();
  stop();
});

test("a request without the bridge's token never reaches the computer", async () => {
  const handler = vi.fn<Handler>();
  const { request, stop } = await bridgeTo(handler);
  const guess = { "x-zanvo-mobile-bridge-token": "t".repeat(43) };
  expect((await request("/v3/mobile-updates", guess)).status).toBe(403);
  expect(handler).not.toHaveBeenCalled();
  stop();
});

test("a computer that does not support parts sends the whole asset at once", async () => {
  // The response has no `x-zanvo-asset-size` header, so its body counts as the complete asset
  // although it is 7 bytes longer than a part.
  const { request, stop } = await bridgeTo(() => new Response(new Uint8Array(PART + 7)));
  expect((await request(asset)).body.length).toBe(PART + 7);
  stop();
});

test("a range, or an asset with a query, is one request", async () => {
  const handler = vi.fn<Handler>(() => new Response("x"));
  const { request, stop } = await bridgeTo(handler);
  // Neither request may gain `offset` and `length`: the paths must arrive exactly as the engine
  // sent them.
  await request(asset, { range: "bytes=0-0" });
  await request(`${asset}?v=1`);
  expect(handler.mock.calls.map(([path]) => path)).toEqual([asset, `${asset}?v=1`]);
  stop();
});

test("a cancelled download sends no further requests", async () => {
  const cancel = new AbortController();
  // The download is cancelled while the first of five parts is being served, so the other four
  // must not be requested.
  const handler = serveParts(5 * PART, () => {
    cancel.abort();
    return null;
  });
  const meter = createMobileUiDownloadMeter({ cancelSignal: cancel.signal });
  const { request, stop } = await bridgeTo(handler, meter);
  expect((await request(asset)).status).toBe(502);
  // The meter's signal stays aborted, so a later request over the same bridge fails too without
  // reaching the computer.
  expect((await request("/v3/mobile-updates")).status).toBe(502);
  expect(handler).toHaveBeenCalledOnce();
  stop();
});

test("malformed events get no response, and a HEAD response has no body", async () => {
  const respond = vi.fn(async () => undefined);
  let raise: (event: unknown) => void = () => undefined;
  setMemoryMobileUpdatesBridge({
    ...memoryMobileUpdatesBridge,
    respond,
    // Keeps the bridge's own listener, so that the test can raise events which
    // `requestFromLoopback` would not produce.
    addListener(_event, listener) {
      raise = listener;
      return { remove: () => undefined };
    },
  });
  const { stop } = await bridgeTo(() => new Response("abc"));
  const request = {
    requestId: "1",
    method: "HEAD",
    pathAndQuery: "/v3/mobile-updates",
    headers: {},
  };
  // Each object spoils one field of a valid request. For null the `&&` passes null itself on as
  // the event.
  for (const wrong of [null, { method: "POST" }, { requestId: 1 }, { headers: null }]) {
    raise(wrong && { ...request, ...wrong });
  }
  raise({ ...request, requestId: "2" });
  raise({ ...request, requestId: "3", method: "GET" });
  // Requests are answered in order, so a response to one of the malformed events would come before
  // these two and show up in the calls.
  await vi.waitFor(() => expect(respond).toHaveBeenCalledTimes(2));
  // A HEAD request gets null as its body, while the same content is sent as base64 for a GET.
  expect(respond.mock.calls).toEqual([
    ["2", 200, { "content-type": "text/plain;charset=UTF-8" }, null],
    ["3", 200, { "content-type": "text/plain;charset=UTF-8" }, "YWJj"],
  ]);
  expect(decodeBase64("YWJj")).toEqual(new Uint8Array([97, 98, 99]));
  stop();
});

// Each endpoint breaks one rule: the scheme, the host name, the trailing slash, a token of 31
// characters, or no endpoint at all. The first three have a token of valid length, so only their
// URL can be the cause.
test.each([
  { url: "https://127.0.0.1:13041/v3/mobile-updates", token: "t".repeat(32) },
  { url: "http://localhost:13041/v3/mobile-updates", token: "t".repeat(32) },
  { url: "http://127.0.0.1:13041/v3/mobile-updates/", token: "t".repeat(32) },
  { url: "http://127.0.0.1:13041/v3/mobile-updates", token: "t".repeat(31) },
  null,
])("an endpoint %o is stopped and refused", async (endpoint) => {
  const stop = vi.fn();
  setMemoryMobileUpdatesBridge({ ...memoryMobileUpdatesBridge, start: async () => endpoint, stop });
  await expect(bridgeTo(() => new Response())).rejects.toThrow(
    "The native mobile update bridge returned an invalid endpoint.",
  );
  // The native side did start, so the failed check has to stop it again before the error reaches
  // the caller.
  expect(stop).toHaveBeenCalledOnce();
});

test("a bridge is stopped only once, and a build without one reports that", async () => {
  // Rejects in order to show that a failing native stop doesn't surface through the handle's
  // `stop`.
  const stop = vi.fn(async () => {
    throw new Error("Already stopped.");
  });
  setMemoryMobileUpdatesBridge({ ...memoryMobileUpdatesBridge, stop });
  const bridge = await bridgeTo(() => new Response());
  bridge.stop();
  bridge.stop();
  expect(stop).toHaveBeenCalledOnce();

  // Null stands for a build without the native module. Starting and restarting both need it, so
  // both reject with the same message.
  setMemoryMobileUpdatesBridge(null);
  const message = "This Android build does not contain the paired mobile update bridge.";
  await expect(bridgeTo(() => new Response())).rejects.toThrow(message);
  await expect(restartIntoPendingMobileUpdate()).rejects.toThrow(message);
});
