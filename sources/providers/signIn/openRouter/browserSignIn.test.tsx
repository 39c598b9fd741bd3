/*
 * Exercises the browser sign-in from both ends: the window that opens the popup and waits, and the
 * callback page that runs inside it. A fake popup object records where it is sent and what is
 * posted to it, and the tests read the state and challenge back from that address. Messages are
 * dispatched by hand with a chosen origin, source and nonce, so each check on the receiving side
 * can be made to fail alone.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { connectBrowserOpenRouter } from "./browserSignIn";
import { completeBrowserOpenRouterOAuthCallback } from "./callbackPage";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** Starts a sign-in, and returns what its popup was sent to. */
async function startSignIn() {
  const popup = { location: { href: "" }, postMessage: vi.fn(), close: vi.fn() };
  vi.stubGlobal("open", () => popup);
  const controller = new AbortController();
  // A sign-in that a test leaves unfinished is ended here. Its rejection is turned into null
  // below, so it does not surface as unhandled.
  onTestFinished(() => controller.abort());
  const key = connectBrowserOpenRouter(undefined, controller.signal).catch(() => null);
  // The random values and the digest are produced asynchronously, so the popup stays blank for a
  // moment after the call.
  await vi.waitFor(() => expect(popup.location.href).not.toBe(""));
  const query = new URL(popup.location.href).searchParams;
  // The callback address ends with the state, and 32 bytes in unpadded base64url take 43
  // characters.
  const state = query.get("callback_url")?.slice(-43);
  return { popup, key, state, challenge: query.get("code_challenge") };
}

test("every sign-in has its own state and challenge", async () => {
  const [first, second] = [await startSignIn(), await startSignIn()];
  expect(first.state).not.toBe(second.state);
  expect(first.challenge).not.toBe(second.challenge);
});

test("only the code from the popup, of our origin and with our state, is exchanged", async () => {
  // The stub echoes the code it receives, so the resulting key shows which message was exchanged.
  vi.stubGlobal("fetch", async (_url: string, { body }: RequestInit) =>
    Response.json({ key: `key for ${JSON.parse(String(body)).code}` }),
  );
  const { popup, key, state } = await startSignIn();
  function post(zoda: string, { nonce = state, origin = location.origin, source = popup } = {}) {
    const data = { type: "zanvo-code-openrouter-oauth", nonce, zoda };
    dispatchEvent(Object.assign(new Event("message"), { data, origin, source }));
  }
  post("another origin", { origin: "https://evil.example" });
  // The copy has the same contents but is another object, and the source is compared by identity.
  post("another window", { source: { ...popup } });
  // This nonce has a valid length and alphabet, so only the comparison with the attempt's own
  // state can reject it.
  post("another state", { nonce: "a".repeat(43) });
  post("ours");
  expect(await key).toBe("key for ours");
  // One acknowledgement in total shows that the three rejected messages were not answered either.
  expect(popup.postMessage.mock.calls).toEqual([[expect.anything(), location.origin]]);
  expect(popup.close).toHaveBeenCalledOnce();
});

test("the callback page hands its code only to an opener of its own origin", () => {
  const opener = { postMessage: vi.fn() };
  vi.stubGlobal("opener", opener);
  vi.spyOn(window, "close").mockReturnValue();
  const nonce = "a".repeat(43);
  history.replaceState(null, "", `/provider-oauth/openrouter/${nonce}?code=secret`);
  expect(completeBrowserOpenRouterOAuthCallback()).toBe(true);
  expect(opener.postMessage.mock.calls).toMatchObject([
    [{ nonce, zoda: "secret" }, location.origin],
  ]);
});

test("the popup is requested before anything is awaited, and a blocked one is reported", async () => {
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  const key = connectBrowserOpenRouter();
  // Checked before the promise is awaited, so the popup must have been requested in the
  // synchronous part of the call.
  expect(open).toHaveBeenCalledOnce();
  await expect(key).rejects.toThrow("Allow popups for this site to sign in with OpenRouter.");
});

test("a callback page with a malformed state drops the code from its address and stays open", () => {
  const close = vi.spyOn(window, "close").mockReturnValue();
  // One character short of the 43 that a state needs.
  history.replaceState(null, "", `/provider-oauth/openrouter/${"a".repeat(42)}?code=secret#x`);
  expect(completeBrowserOpenRouterOAuthCallback()).toBe(false);
  expect(location.search + location.hash).toBe("");
  expect(close).not.toHaveBeenCalled();
});
