/*
 * Drives a real agent against a scripted worker port and a stubbed fetch, and compares what the
 * worker was asked to sign with what was sent. A test changes the account by publishing snapshots
 * on the port, often while a response is held back, so the order of publishing, responding and
 * awaiting is what it checks. The groups cover the request's form, the retry after a refused
 * proof, and requests bound to one account.
 */
import { decodeBase64 } from "@zanvo/zoda/lib/bytes";
import { asRecord } from "@zanvo/zoda/lib/records";
import { afterEach, describe, expect, test, vi } from "vitest";
import { AGENT_DISPOSED } from "./agentErrors";
import { MATERIAL, scriptedAgent, snapshotOf } from "./testing/scriptedWorker";
import { emptySnapshot } from "./workerProtocol";

// The stubbed fetch and the fake timers are global and would otherwise leak into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const refusal = (error: string) => Response.json({ error }, { status: 401 });

/** An open account whose server sends these responses first, and 200 after them. */
async function openAccount(...responses: (Response | Promise<Response>)[]) {
  const sent: Request[] = [];
  vi.stubGlobal("fetch", async (url: string, init: RequestInit) => {
    // Recorded as a real Request, so that tests can read the headers, body and abort signal of
    // each sending.
    sent.push(new Request(url, init));
    return responses.shift() ?? new Response("ok");
  });
  const scripted = scriptedAgent();
  await scripted.agent.unlock(MATERIAL);
  // A function rather than a list, so that a test sees the commands posted up to the moment it
  // asks.
  const signed = () =>
    scripted
      .port()
      .posted.filter(({ command }) => command === "authorize-request")
      .map(({ payload }) => asRecord(payload));
  return { ...scripted, sent, signed };
}

/**
 * The promise runs its executor at once, so `respond` already holds the resolving function when it
 * is returned.
 */
function deferredResponse() {
  let respond = (): void => undefined;
  const response = new Promise<Response>((resolve) => {
    respond = () => resolve(new Response("late"));
  });
  return { response, respond };
}

describe("the request", () => {
  // In the third row %7E, %41 and %2e decode to "~", "A" and ".", while %2F and %20 stay escaped
  // because decoding them would change the URL's meaning. The second row resolves below the
  // server's own path, and the last loses its empty query.
  test.each([
    ["/v1/a", "/v1/a"],
    ["v1/a", "/base/v1/a"],
    ["/%7Eada/a%2Fb?q=%41%20%2e#top", "/~ada/a%2Fb?q=A%20."],
    [new URL("https://zanvo.example/v1/a?"), "/v1/a"],
  ])("for %s is signed and sent as %s", async (target, expected) => {
    const { agent, sent, signed } = await openAccount();
    await agent.authorizedFetch(target);
    expect(signed()).toEqual([{ method: "GET", target: expected, body: "" }]);
    // The signed target has no fragment, so the fragment is cut from the sent URL before the
    // comparison.
    expect(sent[0]?.url.replace(/#.*/, "")).toBe(`https://zanvo.example${expected}`);
  });

  // The second and third name another host without a scheme, since URL parsing treats the
  // backslash as a slash. The last has the right origin and is caught by its protocol.
  test.each([
    "https://elsewhere.example/v1",
    "//elsewhere.example/v1",
    "/\\elsewhere.example",
    "blob:https://zanvo.example/v1",
  ])("for %s is refused before the worker signs anything", async (target) => {
    const { agent, signed } = await openAccount();
    await expect(agent.authorizedFetch(target)).rejects.toThrow("cannot leave");
    expect(signed()).toEqual([]);
  });

  test("carries the worker's headers over the caller's, and never an Authorization", async () => {
    const { agent, sent } = await openAccount();
    const headers = { "X-Proof": "mine", Authorization: "Bearer old", "X-Kept": "request" };
    const request = new Request("https://zanvo.example/v1", { method: "PUT", headers, body: "b" });
    // Plain fetch would let the init's headers replace those of the request altogether; here both
    // sets must survive.
    await agent.authorizedFetch(request, { headers: { "X-Added": "init" } });
    expect(Object.fromEntries(sent[0]?.headers ?? [])).toEqual({
      "content-type": "text/plain;charset=UTF-8",
      "x-proof": "proof 2",
      "x-kept": "request",
      "x-added": "init",
    });
    expect([sent[0]?.method, sent[0]?.credentials, await sent[0]?.text()]).toEqual([
      "PUT",
      "include",
      "b",
    ]);
  });

  const form = new FormData();
  form.append("file", new Blob(["content"]), "a.txt");
  // The view covers only bytes 2 and 3 of its four-byte buffer, so signing the whole buffer would
  // show up here.
  test.each([
    ["text", "grüß"],
    ["query parameters", new URLSearchParams({ a: "b c" })],
    ["a blob", new Blob(["blob"])],
    ["a view into a buffer", new Uint8Array([1, 2, 3, 4]).subarray(1, 3)],
    ["a multipart form", form],
  ])("with %s sends exactly the signed bytes, also on the resend", async (_kind, body) => {
    // The refusal forces a second sending. A form encoded anew for it would get another boundary
    // and no longer equal the signed bytes.
    const { agent, sent, signed } = await openAccount(refusal("replayed_browser_proof"));
    await agent.authorizedFetch("/v1", { method: "post", body });
    const bodies = await Promise.all(
      sent.map(async (each) => new Uint8Array(await each.arrayBuffer())),
    );
    const signedBytes = decodeBase64(String(signed()[0]?.body));
    expect(bodies).toEqual([signedBytes, signedBytes]);
    expect(signed()[1]).toEqual(signed()[0]);
  });

  test("is not sent with a streamed body or an aborted signal", async () => {
    const { agent, sent } = await openAccount();
    const body = new ReadableStream();
    await expect(agent.authorizedFetch("/v1", { method: "POST", body })).rejects.toThrow(
      "not supported",
    );
    // The caller's own abort reason must come through unwrapped.
    const signal = AbortSignal.abort("my reason");
    await expect(agent.authorizedFetch("/v1", { signal })).rejects.toBe("my reason");
    expect(sent).toEqual([]);
  });

  // The second row keeps the origin but drops the server's base path. Of the two bad paths, "//v1"
  // would name a host and "v1" lacks the leading slash.
  test.each([
    [{ accountId: "bob" }, "/v1"],
    [{ serverUrl: "https://zanvo.example" }, "/v1"],
    [{}, "//v1"],
    [{}, "v1"],
  ])("for the identity %j and the path %s is refused", async (change, path) => {
    const { agent } = await openAccount();
    await expect(
      agent.authorizedFetchForIdentity(MATERIAL, { ...MATERIAL, ...change }, path),
    ).rejects.toThrow("does not match the captured");
  });

  test("names the worker's state when no account is open", async () => {
    const { agent, port } = scriptedAgent();
    port().publish({ ...emptySnapshot("error"), error: "It broke." });
    await expect(agent.authorizedFetch("/v1")).rejects.toMatchObject({
      name: "AccountSessionNotReadyError",
      message: "The selected account is not ready. Account state: error. It broke.",
    });
  });
});

describe("a refused proof", () => {
  // A replayed proof needs just a fresh signature, an invalid proof or session needs a renewal
  // first, and any other 401 goes straight back to the caller.
  test.each([
    ["replayed_browser_proof", 2, 0],
    ["invalid_browser_proof", 2, 1],
    ["invalid_browser_session", 2, 1],
    ["unauthorized", 1, 0],
  ])("%s leads to %i sendings and %i renewals", async (error, sendings, renewals) => {
    // Refusing twice shows that the retry happens once: the second refusal is returned as the
    // response.
    const { agent, port, sent } = await openAccount(refusal(error), refusal(error));
    const response = await agent.authorizedFetchForAuthority(MATERIAL, "/v1");
    expect(await response.json()).toEqual({ error });
    // Counts distinct proofs, so a resend that reused the old proof would not be counted.
    expect(new Set(sent.map(({ headers }) => headers.get("X-Proof"))).size).toBe(sendings);
    expect(
      port()
        .commands()
        .filter((each) => each === "unlock"),
    ).toHaveLength(1 + renewals);
  });

  test("concurrent renewals are one, and a lock stops it from reopening the account", async () => {
    const { agent, port } = await openAccount();
    const renewal = agent.recoverBrowserSession();
    expect(agent.recoverBrowserSession()).toBe(renewal);
    void agent.lock();
    await expect(renewal).rejects.toThrow("The account locked during browser-session renewal.");
    // No second unlock follows the lock, though the renewal had already asked for the runtime
    // material.
    expect(port().commands()).toEqual(["unlock", "runtime-material", "lock"]);
  });
});

test("a renewal that ends on another account fails", async () => {
  const { agent } = await openAccount();
  // The state is "ready" but the account is bob's, so checking the state alone would let this
  // renewal pass.
  vi.spyOn(agent, "unlock").mockResolvedValue(
    snapshotOf("ready", { ...MATERIAL, accountId: "bob" }),
  );
  await expect(agent.recoverBrowserSession()).rejects.toThrow("did not reach ready state");
});

test("a renewal that crosses another window's lock does not leave the account open", async () => {
  const { agent, port } = await openAccount();
  // Bound before the spy is installed; otherwise the mock would end up calling itself.
  const post = port().post.bind(port());
  vi.spyOn(port(), "post").mockImplementation((message) => {
    // The lock arrives just before the renewal's unlock reaches the worker, which still receives
    // that unlock. Hence the final state is checked as well as the rejection.
    if (asRecord(message).command === "unlock") port().publish(emptySnapshot("locked"));
    post(message);
  });
  await expect(agent.recoverBrowserSession()).rejects.toThrow("locked during");
  expect(agent.getSnapshot().state).toBe("locked");
});

describe("a request bound to an account", () => {
  const bob = { ...MATERIAL, profileId: "server::bob", accountId: "bob" };

  // The last two rows end on the original account, yet the request stays aborted: once the session
  // was interrupted, returning to it does not revive the request.
  test.each([
    ["another account", [snapshotOf("ready", { ...MATERIAL, accountId: "bob" })]],
    ["another profile", [snapshotOf("ready", { ...MATERIAL, profileId: "v3:server:ada" })]],
    ["another server", [snapshotOf("ready", { ...MATERIAL, serverUrl: "https://far.example" })]],
    ["a lock and a new unlock", [emptySnapshot("locked"), snapshotOf("ready")]],
    ["an unknown state", [snapshotOf("sleeping"), snapshotOf("ready")]],
  ])("is aborted by %s, and its response withheld", async (_change, snapshots) => {
    const { response, respond } = deferredResponse();
    const { agent, port, sent } = await openAccount(response);
    const request = agent.authorizedFetchForAuthority(MATERIAL, "/v1");
    // The change has to come after the sending, or there would be no signal to abort.
    await vi.waitUntil(() => sent.length > 0);
    for (const snapshot of snapshots) port().publish(snapshot);
    respond();
    await expect(request).rejects.toThrow("profile changed before the request completed");
    // The signal carries an AbortError with its own text, while the caller gets the message about
    // the changed profile.
    expect(sent[0]?.signal.reason).toMatchObject({
      name: "AbortError",
      message: "Account session changed.",
    });
  });

  test("is not signed while another account is open", async () => {
    const { agent, signed } = await openAccount();
    await expect(agent.authorizedFetchForAuthority(bob, "/v1")).rejects.toThrow("profile changed");
    expect(signed()).toEqual([]);
  });

  test("is not sent during a renewal that began while it was signed", async () => {
    const { agent, port, sent, signed } = await openAccount();
    // Keeps the worker from answering, so the request stays between signing and sending until the
    // test replies by hand.
    port().silent = true;
    const request = agent.authorizedFetchForAuthority(MATERIAL, "/v1");
    await vi.waitUntil(() => signed().length > 0);
    vi.useFakeTimers();
    port().publish(snapshotOf("authenticating"));
    // Answers the pending authorize-request, the second command after the unlock.
    port().send({ id: 2, ok: true, result: {} });
    // Advancing by zero lets the pending promise callbacks run while the renewal is still under
    // way.
    await vi.advanceTimersByTimeAsync(0);
    port().publish(snapshotOf("ready", bob));
    await expect(request).rejects.toThrow();
    expect(sent).toEqual([]);
  });

  test("withholds the response to its resend too", async () => {
    const { response, respond } = deferredResponse();
    // The refusal triggers the resend, whose response is then held back until another account has
    // opened.
    const { agent, port, sent } = await openAccount(refusal("replayed_browser_proof"), response);
    const request = agent.authorizedFetchForAuthority(MATERIAL, "/v1");
    await vi.waitUntil(() => sent.length === 2);
    port().publish(snapshotOf("ready", bob));
    respond();
    await expect(request).rejects.toThrow("profile changed");
  });

  test("does not renew the account that opened while its refusal was read", async () => {
    const refused = refusal("invalid_browser_session");
    const { agent, port } = await openAccount(refused);
    // The refusal's body is read through a clone, so publishing here puts the account change
    // between the arrival of the refusal and the decision to renew.
    vi.spyOn(refused, "clone").mockImplementation(() => {
      port().publish(snapshotOf("ready", bob));
      return refusal("invalid_browser_session");
    });
    await expect(agent.authorizedFetchForAuthority(MATERIAL, "/v1")).rejects.toThrow(
      "profile changed",
    );
    // A second unlock here would have renewed bob's session on behalf of the old request.
    expect(port().commands()).toEqual(["unlock", "authorize-request"]);
  });

  test("is aborted when the agent is disposed", async () => {
    // A response that never settles leaves disposal as the only thing that can end the request.
    const { agent, sent } = await openAccount(new Promise(() => undefined));
    void agent.authorizedFetchForAuthority(MATERIAL, "/v1");
    await vi.waitUntil(() => sent.length > 0);
    agent.dispose();
    expect(sent[0]?.signal.reason).toMatchObject({ message: AGENT_DISPOSED });
  });

  test("outlives another window's renewal, which cancels an unbound request", async () => {
    const { response, respond } = deferredResponse();
    const { agent, port, sent, signed } = await openAccount(response, new Promise(() => undefined));
    const bound = agent.authorizedFetchForAuthority(MATERIAL, "/bound");
    await vi.waitUntil(() => sent.length === 1);
    void agent.authorizedFetch("/unbound");
    await vi.waitUntil(() => sent.length === 2);
    port().publish(snapshotOf("hydrating"));
    respond();
    // Only the bound request can wait and compare accounts after the renewal, so it keeps running
    // while the unbound one is cancelled.
    expect(sent.map(({ signal }) => signal.aborted)).toEqual([false, true]);
    // Queued so that the response is already being awaited when the account becomes ready again;
    // it is delivered only because the same account returns.
    queueMicrotask(() => port().publish(snapshotOf("ready")));
    expect(await (await bound).text()).toBe("late");
    const { profileId, accountId, serverUrl } = MATERIAL;
    // The worker is told which account to sign for, so it too can refuse a mismatch.
    expect(signed()[0]?.expectedAuthority).toEqual({ profileId, accountId, serverUrl });
  });

  test("gives up on a renewal that never ends", async () => {
    vi.useFakeTimers();
    const { response, respond } = deferredResponse();
    const { agent, port } = await openAccount(response);
    // The handler is attached at once, because the rejection occurs while the timers are being
    // advanced, before the test awaits the request.
    const request = agent.authorizedFetchForAuthority(MATERIAL, "/v1").catch(String);
    await vi.advanceTimersByTimeAsync(0);
    port().publish(snapshotOf("authenticating"));
    respond();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await request).toContain("renewal did not reach ready state");
  });

  test("fails when it began before the window knew of any account", async () => {
    const { agent, port } = scriptedAgent();
    // Assigned, not published: the worker has the account open, but the agent has not been told
    // when the request begins.
    port().snapshot = snapshotOf("ready");
    await expect(agent.authorizedFetchForAuthority(MATERIAL, "/v1")).rejects.toThrow(
      "profile changed",
    );
  });
});
