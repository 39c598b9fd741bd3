/*
 * Checks which account requests go through the desktop shell, which go to the page's own `fetch`,
 * and what the page gets to see of the answers. A fake shell answers commands by name and records
 * them, while a stubbed location and `fetch` stand for the page. Most tests change the shell's
 * answers, its presence or the page's scheme, and then compare the recorded requests with what was
 * expected. Every test starts with a new shell and a page on the `tauri:` scheme.
 */
import {
  installTestShell,
  removeTestShell,
  type TestShell,
} from "@zanvo/zoda/desktop/testing/testShell";
import { encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { isServerUnavailableError } from "./serverUnavailable";

const CELL = "https://cell.example";
const MEGABYTE = 1024 * 1024;

let transport: typeof import("./accountHttpTransport");
let shell: TestShell;
const pageFetch = vi.fn<typeof fetch>();

beforeEach(async () => {
  // The module caches the shell's transport for the life of the process.
  vi.resetModules();
  // Has to follow the reset: a static import would give all tests the same module instance and its
  // cached transport.
  transport = await import("./accountHttpTransport");
  // The header names are written in mixed case to show that secret ones are recognised regardless
  // of case.
  shell = installTestShell({
    get_account_http_transport: { origin: CELL },
    account_http_fetch: {
      status: 200,
      headers: [
        ["Set-Cookie", "session=secret"],
        ["AUTHORIZATION", "secret"],
        ["Content-Type", "text/plain"],
      ],
      bodyBase64: encodeBase64(encodeUtf8("from the shell")),
    },
  });
  // Neither `http:` nor `https:`, so the module asks the shell for its transport.
  vi.stubGlobal("location", new URL("tauri://localhost/app"));
  vi.stubGlobal("fetch", pageFetch.mockReset().mockResolvedValue(new Response("from the page")));
});
afterEach(() => {
  removeTestShell();
  vi.unstubAllGlobals();
});

/**
 * The requests that reached the shell, in order, without the queries for its transport.
 */
const sent = (): unknown[] =>
  shell.commands
    .filter(([command]) => command === "account_http_fetch")
    .map(([, argument]) => argument.request);

test("the shell sends requests to its cell and hides their secret headers", async () => {
  const response = await transport.accountFetch(`${CELL}/v3/x`, {
    method: "post",
    headers: { "X-Proof": "one", Accept: "text/plain" },
    body: "ä",
    credentials: "include",
  });
  expect(await response.text()).toBe("from the shell");
  expect([...response.headers.keys()]).toEqual(["content-type"]);

  await transport.accountFetch(new Request(`${CELL}/v3/y`));
  // `Request` lower-cases and sorts the header names and adds the content type of a text body. "ä"
  // is the two UTF-8 bytes C3 A4, in base64 "w6Q=". The second request has an empty body, sent as
  // null, and its default credentials mode "same-origin" becomes "omit".
  expect(sent()).toEqual([
    {
      url: `${CELL}/v3/x`,
      method: "POST",
      headers: [
        ["accept", "text/plain"],
        ["content-type", "text/plain;charset=UTF-8"],
        ["x-proof", "one"],
      ],
      bodyBase64: "w6Q=",
      credentials: "include",
    },
    { url: `${CELL}/v3/y`, method: "GET", headers: [], bodyBase64: null, credentials: "omit" },
  ]);
  expect(pageFetch).not.toHaveBeenCalled();
});

test("other requests go to the page's fetch unchanged", async () => {
  const init = { credentials: "include" } as const;
  await transport.accountFetch("https://other.example/x", init);
  expect(pageFetch).toHaveBeenLastCalledWith("https://other.example/x", init);

  // A page loaded from a web server has its own origin, even inside the shell.
  vi.stubGlobal("location", new URL("https://tauri.localhost/app"));
  expect(await transport.getAccountHttpTransport()).toBeNull();
  await transport.accountFetch(`${CELL}/x`, init);
  expect(pageFetch).toHaveBeenLastCalledWith(`${CELL}/x`, init);

  // Without a shell the page's `fetch` is used, and without a location an absolute address still
  // works. The relative "/x" then has no base to resolve against, so it rejects before any
  // `fetch`, leaving the count at three.
  removeTestShell();
  vi.stubGlobal("location", undefined);
  await transport.accountFetch(`${CELL}/x`, init);
  expect(pageFetch).toHaveBeenCalledTimes(3);
  await expect(transport.accountFetch("/x")).rejects.toThrow("Invalid URL");
  expect(sent()).toEqual([]);
});

test("the worker's requests cannot leave the cell, and their responses are not filtered", async () => {
  const request = { method: "GET", headers: [], bodyBase64: null, credentials: "omit" } as const;
  const answer = await transport.sendNativeAccountHttp({ ...request, url: `${CELL}/x` });
  // The raw answer keeps its cookies, unlike the `Response` that `accountFetch` builds.
  expect(answer.headers).toContainEqual(["Set-Cookie", "session=secret"]);
  const refusal = "Native account requests cannot leave the configured cell origin.";
  // An origin includes scheme and port, so a different port or plain HTTP on the same host is
  // refused.
  for (const url of ["https://cell.example:8443/x", "http://cell.example/x"]) {
    await expect(transport.sendNativeAccountHttp({ ...request, url })).rejects.toThrow(refusal);
  }
  // The shell's presence is checked before the cached transport is used, so removing the shell
  // leads to the same refusal although the origin matches.
  removeTestShell();
  await expect(transport.sendNativeAccountHttp({ ...request, url: `${CELL}/x` })).rejects.toThrow(
    refusal,
  );
  expect(sent()).toHaveLength(1);
});

test("the shell's transport is requested until it is known", async () => {
  shell.answers.get_account_http_transport = () => {
    throw new Error("no transport");
  };
  await expect(transport.accountFetch(`${CELL}/x`)).rejects.toThrow("no transport");
  shell.answers.get_account_http_transport = { origin: CELL };
  await Promise.all([transport.accountFetch(`${CELL}/x`), transport.accountFetch(`${CELL}/y`)]);
  // The failed query is not kept, hence the second one. The two parallel requests share its
  // promise, so there is no third.
  expect(shell.commands.map(([command]) => command)).toEqual([
    "get_account_http_transport",
    "get_account_http_transport",
    "account_http_fetch",
    "account_http_fetch",
  ]);
});

test("a request that the shell loses fails like a lost connection, without its address", async () => {
  shell.answers.account_http_fetch = () => Promise.reject(`error sending request for ${CELL}/x`);
  // `accountFetch` replaces the shell's text with a general `TypeError` and keeps the original
  // only as its cause, which `String` does not show. `sendNativeAccountHttp` passes the original
  // failure on, as the last check shows.
  const failure = await transport.accountFetch(`${CELL}/x`).catch((error: unknown) => error);
  expect(isServerUnavailableError(failure)).toBe(true);
  expect(String(failure)).not.toContain(CELL);
  await expect(
    transport.sendNativeAccountHttp({
      url: `${CELL}/x`,
      method: "GET",
      headers: [],
      bodyBase64: null,
      credentials: "omit",
    }),
  ).rejects.toThrow("error sending request");
});

test("an abort rejects at once, without waiting for the shell's response", async () => {
  // As with any `fetch`, the reason need not be an Error.
  const reason = "left the page";
  // A signal that is already aborted stops the request before it reaches the shell.
  await expect(
    transport.accountFetch(`${CELL}/x`, { signal: AbortSignal.abort(reason) }),
  ).rejects.toBe(reason);
  expect(sent()).toEqual([]);

  const controller = new AbortController();
  // The abort happens while the request is under way, and the shell's promise never settles. The
  // call can only end because it races the answer against the signal.
  shell.answers.account_http_fetch = () => {
    controller.abort(reason);
    return new Promise(() => undefined);
  };
  await expect(transport.accountFetch(`${CELL}/x`, { signal: controller.signal })).rejects.toBe(
    reason,
  );
});

test("bodies are bounded in both directions", { timeout: 60_000 }, async () => {
  // One byte more than the limit of 64 MiB. The size is checked before the request is handed to
  // the shell, so nothing is sent.
  const body = new Uint8Array(64 * MEGABYTE + 1);
  await expect(transport.accountFetch(`${CELL}/x`, { method: "POST", body })).rejects.toThrow(
    "Account request exceeds the native transport limit.",
  );
  expect(sent()).toEqual([]);

  const answer = (bodyBase64: string, status = 200): Response =>
    transport.nativeAccountHttpResponse({ status, headers: [], bodyBase64 });
  // The longest accepted text is ceil(67,108,864 / 3) * 4 = 89,478,488 characters, so the first
  // case is one character too long.
  const tooLarge = "Account response exceeds the native transport limit.";
  // This is not valid base64, so the error shows that the size is checked before decoding.
  expect(() => answer("*".repeat(89_478_489))).toThrow(tooLarge);
  // This text has exactly the permitted length but decodes to 67,108,866 bytes, two over the
  // limit. Only the second check, on the decoded size, catches it.
  expect(() => answer("A".repeat(89_478_488))).toThrow(tooLarge);
  expect(() => answer("A")).toThrow("Account response is not valid base64.");
  // "AAAA" decodes to three bytes, but a `Response` with status 204 must not have a body: its
  // constructor would throw, so the bytes are dropped.
  expect(answer("AAAA", 204).body).toBeNull();
});
