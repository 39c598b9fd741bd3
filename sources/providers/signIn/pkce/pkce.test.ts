/*
 * Runs the PKCE sign-in with a scripted fetch and a transport made of plain functions, then checks
 * the message wait, the callback parser and the random material separately. `run` starts one
 * sign-in through the OpenRouter adapter and hands back the pending key along with the recorded
 * requests and spies. A test varies the response, a transport function or the signal, awaits the
 * key and then reads what the spies saw. The verifier is random, so the tests check it by its
 * relation to the challenge and not by a fixed value.
 */
import { createHash, randomBytes } from "node:crypto";
import { scriptedFetch } from "@zanvo/zoda/host/testing/scriptedResponses";
import { asRecord, textOf } from "@zanvo/zoda/lib/records";
import { afterEach, expect, test, vi } from "vitest";
import { createOpenRouterPkceAdapter } from "../openRouter/keyExchange";
import { waitForCorrelatedAuthorizationMessage } from "./attempt";
import { readAuthorizationCallback } from "./callback";
import {
  createAuthorizationNonce,
  createPkceAuthorizationMaterial,
  type PkceCrypto,
} from "./material";
import { type PkceCallbackTransport, runPkceAuthorization } from "./runPkceAuthorization";

/**
 * Recomputes the S256 challenge independently, so a test can tell from the request body whether
 * the verifier belongs to the challenge in the URL.
 */
const s256 = (text: string) => createHash("sha256").update(text).digest("base64url");
const crypto: PkceCrypto = { randomBytes, sha256Base64Url: async (text) => s256(text) };

/**
 * Is not async: the key comes back as a pending promise, so a test can move the clock or attach a
 * handler before the sign-in ends.
 */
function run(
  response: unknown,
  changes: Partial<PkceCallbackTransport> = {},
  signal?: AbortSignal,
) {
  const { fetch, requests } = scriptedFetch(response);
  const fetchImpl = vi.fn(fetch);
  const cleanup = vi.fn();
  const openAuthorizationUrl = vi.fn<(url: string) => void>();
  const key = runPkceAuthorization({
    crypto,
    signal,
    adapter: createOpenRouterPkceAdapter({
      callbackUrlForState: (state) => `https://app.example/${state}`,
      keyLabel: "Test",
      fetchImpl,
    }),
    transport: {
      // Echoes the state it was given, which passes the state check. `changes` is spread after
      // these members, so a test can replace them.
      waitForCallback: async (state) => ({ state, zoda: "one-time" }),
      openAuthorizationUrl,
      cleanup,
      ...changes,
    },
  });
  return { key, requests, fetchImpl, cleanup, openAuthorizationUrl };
}

afterEach(() => void vi.useRealTimers());

test("the provider is addressed with the names of RFC 7636", async () => {
  const { key, requests, openAuthorizationUrl } = run({ key: " secret " });
  // The surrounding spaces survive: a key is returned as received, although one that is blank is
  // refused further down.
  expect(await key).toBe(" secret ");
  const query = new URL(openAuthorizationUrl.mock.lastCall?.[0] ?? "").searchParams;
  // The list is exact, so the state may not be a parameter of its own. It travels inside
  // `callback_url`.
  expect([...query.keys()]).toEqual([
    "callback_url",
    "code_challenge",
    "code_challenge_method",
    "key_label",
  ]);
  expect(requests[0]?.body).toEqual({
    code: "one-time",
    code_challenge_method: "S256",
    code_verifier: expect.toSatisfy(
      (verifier: string) => s256(verifier) === query.get("code_challenge"),
    ),
  });
});

test("the verifier appears in no URL and follows no redirect", async () => {
  const { key, requests, fetchImpl, openAuthorizationUrl } = run({ key: "k" });
  await key;
  const verifier = textOf(asRecord(requests[0]?.body), "code_verifier");
  // Looks for the first 20 characters only, so a URL that held a shortened verifier would fail as
  // well.
  expect(openAuthorizationUrl.mock.lastCall?.[0]).not.toContain(verifier?.slice(0, 20));
  // With this setting fetch rejects on a redirect and does not send the code and verifier on to
  // another address.
  expect(fetchImpl.mock.lastCall?.[1]?.redirect).toBe("error");
});

test("a key that arrives after the cancel is dropped", async () => {
  const controller = new AbortController();
  // Aborts while the response is being produced, so the request is already out and a key does come
  // back.
  const respond = () => {
    controller.abort();
    return { key: "k" };
  };
  await expect(run(respond, {}, controller.signal).key).rejects.toMatchObject({
    zoda: "cancelled",
  });
});

// Each row holds a function, so its sign-in starts inside its own test. Even the signal that is
// aborted beforehand must lead to one cleanup, because the first activity check stands inside the
// `try`.
test.each<[string, () => ReturnType<typeof run>, object]>([
  [
    "another state",
    () => run({}, { waitForCallback: async () => ({ state: "other", zoda: "x" }) }),
    { zoda: "invalid-callback" },
  ],
  ["an aborted signal", () => run({}, {}, AbortSignal.abort()), { zoda: "cancelled" }],
  [
    "a key in a refusal",
    () => run(Response.json({ key: "k" }, { status: 403 })),
    { zoda: "exchange-failed" },
  ],
  ["a blank key", () => run({ key: " " }), { zoda: "exchange-failed" }],
  [
    "an oversized response",
    () => run({ key: "k", padding: "x".repeat(65_536) }),
    { message: "The provider returned an oversized sign-in response." },
  ],
])("%s fails the sign-in and releases the transport", async (_name, start, expected) => {
  const { key, cleanup } = start();
  await expect(key).rejects.toMatchObject(expected);
  expect(cleanup).toHaveBeenCalledOnce();
});

test("the time limit is reported as one, although it cancels the wait", async () => {
  vi.useFakeTimers();
  const { key } = run(
    {},
    {
      waitForCallback: (state, signal) =>
        waitForCorrelatedAuthorizationMessage({
          state,
          signal,
          readState: () => "",
          subscribe: () => () => undefined,
        }),
    },
  );
  // The handler is attached before the clock moves, or the rejection would be unhandled. `run`
  // passes no limit, so the default of 300,000 ms applies. The listener is never called, so only
  // the signal can end the wait.
  const outcome = key.catch((error) => error.zoda);
  await vi.advanceTimersByTimeAsync(300_000);
  expect(await outcome).toBe("timeout");
});

test("a message that arrives while subscribing counts", async () => {
  const unsubscribe = vi.fn();
  const message = await waitForCorrelatedAuthorizationMessage<string>({
    state: "mine",
    signal: new AbortController().signal,
    readState: (text) => text,
    // Calls the listener before `unsubscribe` has been returned. The wait has to keep that early
    // match and still unsubscribe once afterwards; "other" is passed over because its state
    // differs.
    subscribe(listener) {
      listener("other");
      listener("mine");
      return unsubscribe;
    },
  });
  expect(message).toBe("mine");
  expect(unsubscribe).toHaveBeenCalledOnce();
});

// In a query `+` means a space, so `+a+` is trimmed to "a" while a lone `+` is blank and refused.
// Contradictory pairs, such as a code with an error, are refused too.
test.each<readonly [string, object]>([
  ["code=+a+", { zoda: "a" }],
  ["zoda=a", { zoda: "a" }],
  ["error=denied&error_description=x", { error: "denied" }],
  ...[
    "",
    "code=a&zoda=b",
    "code=a&error=b",
    "code=a&error_description=x",
    "code=+",
    `code=${"a".repeat(2049)}`,
  ].map((query) => [query, { error: "invalid_callback" }] as const),
])("callback query %#", (query, expected) => {
  expect(readAuthorizationCallback(new URLSearchParams(query), "s")).toEqual({
    state: "s",
    ...expected,
  });
});

test("weak random material is refused", async () => {
  await expect(createPkceAuthorizationMaterial(crypto, { stateBytes: 16 })).rejects.toThrow(
    "Secure PKCE is unavailable",
  );
  await expect(createPkceAuthorizationMaterial(crypto, { verifierBytes: 31 })).rejects.toThrow(
    "configuration is invalid",
  );
  // This source returns one byte whatever length is asked for, so the length of the result has to
  // be checked.
  await expect(
    createAuthorizationNonce({ ...crypto, randomBytes: () => new Uint8Array(1) }),
  ).rejects.toThrow("Secure random bytes are unavailable");
});
