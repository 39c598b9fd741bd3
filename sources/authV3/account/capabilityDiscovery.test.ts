/*
 * Tests the capability discovery used by the browser and desktop clients: the request it sends,
 * the fields it accepts, and how it ends on errors, timeouts and aborts. `answering` supplies
 * finished responses, while `hanging` supplies ones that end only by an abort. Fake timers run
 * throughout, so timeouts fire when a test advances the clock and leftover timers can be counted.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  AuthV3CapabilitiesTimeoutError,
  type CapabilityTraceEvent,
  discoverAuthV3Capabilities,
} from "./capabilityDiscovery";

const SERVER = "https://host.example";
const DOCUMENT = { serverIdentity: "server", protocolVersions: ["3"] };

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Builds a new Response on every call, because a body can be read only once. The mock records its
 * calls for tests that inspect the request.
 */
function answering(body: unknown, status = 200) {
  const text = typeof body === "string" ? body : JSON.stringify(body);
  return vi.fn<typeof fetch>(async () => new Response(text, { status }));
}

/**
 * A fetch that hangs before the headers or during the body, and rejects with its own error on
 * abort.
 */
function hanging(during: "fetch" | "body"): typeof fetch {
  // Rejects with an unrelated "socket closed" error, so the tests prove that discovery reports the
  // timeout or abort itself instead of passing the transport's error on.
  return (_input, init) => {
    const never = new Promise<never>((_resolve, reject) => {
      init?.signal?.addEventListener("abort", () => reject(new Error("socket closed")));
    });
    // Carries just the members needed to get as far as reading the body, where it then hangs.
    const response = { status: 200, ok: true, text: () => never } as unknown as Response;
    return during === "fetch" ? never : Promise.resolve(response);
  };
}

test("the request goes to the normalized URL, and carries a secret only when pairing", async () => {
  const fetchImpl = answering(DOCUMENT);
  // The host is lowercased and the spaces and slash are dropped. With no direct endpoint in the
  // document, the normalized URL takes its place.
  const capabilities = await discoverAuthV3Capabilities(" https://HOST.example/ ", fetchImpl);
  expect(capabilities.directEndpoint).toBe(SERVER);
  const [url, init] = fetchImpl.mock.lastCall ?? [];
  expect(url).toBe(`${SERVER}/v3/capabilities`);
  expect(init).toMatchObject({ headers: { Accept: "application/json" }, cache: "no-store" });
  expect(init).not.toHaveProperty("credentials");
  expect(init?.headers).not.toHaveProperty("X-Zanvo-Pairing-Capability");

  await discoverAuthV3Capabilities(SERVER, fetchImpl, "secret");
  expect(fetchImpl.mock.lastCall?.[1]?.headers).toMatchObject({
    "X-Zanvo-Pairing-Capability": "secret",
  });
});

// A missing URL and plain HTTP to a local network address both fail, and the mock must not have
// been called.
test.each([
  [" ", "Server URL is required."],
  [
    "http://192.168.1.4",
    "Server URL must use HTTPS (HTTP is allowed only for explicit local development).",
  ],
])("the server URL %j is rejected before any request", async (serverUrl, message) => {
  const fetchImpl = answering(DOCUMENT);
  await expect(discoverAuthV3Capabilities(serverUrl, fetchImpl)).rejects.toThrow(message);
  expect(fetchImpl).not.toHaveBeenCalled();
});

test("reads the fields that only the browser and desktop clients use", async () => {
  const discover = (members: object) =>
    discoverAuthV3Capabilities(SERVER, answering({ ...DOCUMENT, ...members }));
  // The entry "x" is dropped, a blank signaling endpoint becomes null, and the direct endpoint
  // keeps its surrounding spaces. The revision is "0a" twenty times, which is 40 lowercase hex
  // digits.
  expect(
    await discover({
      protocolVersions: ["x", 3, 4],
      directEndpoint: " https://direct.example ",
      signalingEndpoint: " ",
      serverKeyReplaced: { identityKept: false, more: 1 },
      qaBuild: true,
      qaRevision: "0a".repeat(20),
    }),
  ).toMatchObject({
    protocolVersions: [3, 4],
    directEndpoint: " https://direct.example ",
    signalingEndpoint: null,
    serverKeyReplaced: { identityKept: false },
    qaBuild: true,
    qaRevision: "0a".repeat(20),
  });
  // Near misses: a key replacement without `identityKept`, the number 1 in place of true, and a
  // revision in upper case. None of these fields may appear in the result.
  const plain = await discover({ serverKeyReplaced: {}, qaBuild: 1, qaRevision: "0A".repeat(20) });
  expect(Object.keys(plain)).not.toEqual(
    expect.arrayContaining([expect.stringMatching(/^(?:serverKeyReplaced|qa)/)]),
  );
});

// An empty body and a web page both fall back to the status in the message, while plain text is
// used as the message. An empty array is valid JSON but no document.
test.each([
  [{ message: "down" }, 503, "Server discovery failed: down"],
  ["", 503, "Server discovery failed: HTTP 503"],
  ["<html>", 503, "Server discovery failed: HTTP 503"],
  ["Bad gateway", 502, "Server discovery failed: Bad gateway"],
  [[], 200, "Server returned an invalid Auth V3 capability document."],
  [
    { serverIdentity: "s", protocolVersions: [2, "x"] },
    200,
    "This server does not support Auth V3.",
  ],
])("the response %j with status %i is rejected", async (body, status, message) => {
  await expect(discoverAuthV3Capabilities(SERVER, answering(body, status))).rejects.toThrow(
    new Error(message),
  );
});

test.each(["fetch", "body"] as const)("a timeout reports its phase: %s", async (phase) => {
  const discovering = discoverAuthV3Capabilities(SERVER, hanging(phase), undefined, {
    timeoutMs: 50,
  });
  // The handler is attached before the clock moves. Otherwise the rejection would occur with
  // nobody listening, and the test run would report it as unhandled.
  const failure = discovering.catch((error: unknown) => error);
  await vi.advanceTimersByTimeAsync(50);
  expect(await failure).toBeInstanceOf(AuthV3CapabilitiesTimeoutError);
  expect(await failure).toMatchObject({
    name: "AuthV3CapabilitiesTimeoutError",
    phase,
    message: `Auth V3 capability discovery timed out during ${phase}.`,
  });
  // The timer must be cleared after a failure too, so that none outlives the discovery.
  expect(vi.getTimerCount()).toBe(0);
});

test.each([-1, Number.NaN, Number.POSITIVE_INFINITY])(
  "a timeout of %d means no limit",
  async (timeoutMs) => {
    // Counts timers while the request is being made, since one that was set and later cleared
    // would not show afterwards.
    const fetchImpl: typeof fetch = () => {
      expect(vi.getTimerCount()).toBe(0);
      return answering(DOCUMENT)(SERVER);
    };
    await discoverAuthV3Capabilities(SERVER, fetchImpl, undefined, { timeoutMs });
    // Makes the test fail if the fetch, and with it the check inside, never ran.
    expect.assertions(1);
  },
);

test("an aborted discovery rejects with the abort reason or a cancellation error", async () => {
  const reason = new Error("left the page");
  const fetchImpl = answering(DOCUMENT);
  const discover = (signal: AbortSignal, request = fetchImpl as typeof fetch) =>
    discoverAuthV3Capabilities(SERVER, request, undefined, { signal });
  const cancelled = { name: "AbortError", message: "Capability discovery was cancelled." };

  // A signal that is already aborted gives the general cancellation error, not its own reason, and
  // no request is sent.
  await expect(discover(AbortSignal.abort(reason))).rejects.toMatchObject(cancelled);
  expect(fetchImpl).not.toHaveBeenCalled();

  // While a request is running, a reason that is an Error is passed on, and any other value is
  // replaced by the cancellation error.
  for (const [given, expected] of [
    [reason, reason],
    ["no error", cancelled],
  ] as const) {
    const controller = new AbortController();
    const discovering = discover(controller.signal, hanging("fetch"));
    controller.abort(given);
    await expect(discovering).rejects.toMatchObject(expected);
  }
});

test("the trace reports each phase, and a throwing trace listener is ignored", async () => {
  const events: CapabilityTraceEvent[] = [];
  const document = { ...DOCUMENT, mobileUiApiVersion: 2, canServeMobileUi: true };
  await discoverAuthV3Capabilities(SERVER, answering(document), undefined, {
    onTrace(event) {
      events.push(event);
      // Thrown on every event, so the complete list below shows that discovery carries on after
      // each one.
      throw new Error("the watcher fails");
    },
  });
  // The fake clock is never advanced here, so every event reports zero elapsed time.
  const elapsedMs = 0;
  expect(events).toEqual([
    { phase: "request-start", elapsedMs },
    { phase: "response", status: 200, elapsedMs },
    { phase: "body-start", status: 200, elapsedMs },
    {
      phase: "capabilities",
      status: 200,
      mobileUiApiVersion: 2,
      canServeMobileUi: true,
      elapsedMs,
    },
  ]);
});
