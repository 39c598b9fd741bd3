/*
 * Exercises the pairing relay client over real local HTTP and WebSocket connections, with the
 * development relay where the protocol should work and hand-written services where an answer must
 * be wrong. Mailbox tests publish and claim an offer by code; session tests put a relay between a
 * simulated phone and a fake local server and check what crosses it in both directions. Servers
 * and sessions are collected in one shared list, which is emptied after each test.
 */
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { WebSocket } from "ws";
import { createPairingRelay } from "../../dev/platform/pairingRelay";
import { type RunningServer, type Service, serve } from "../../dev/platform/serve";
import {
  claimCloudPairingMailbox,
  createPairingRelaySession,
  type PairingRelaySession,
  publishCloudPairingMailbox,
  resolvePairingRelayUrl,
} from "./cloudPairingRelay";
import type { DevicePairingOobPayload } from "./devicePairingOffer";
import { createLocalPairingProxy, type LocalPairingProxy } from "./localPairingProxy";
import { derivePairingTranscriptZoda } from "./pairingCodes";

/**
 * These five fields make up a complete claim. Tests below add one or drop one to show that any
 * other shape is not forwarded.
 */
const claimant = {
  signingPublicKey: "signing",
  keyExchangePublicKey: "exchange",
  product: "zanvo-code",
  label: "Phone",
  platform: "android",
};

const open: { close(): unknown }[] = [];

// Code that opens a socket through the global WebSocket gets the client of the ws package for the
// whole run of these tests.
beforeAll(() => vi.stubGlobal("WebSocket", WebSocket));

afterEach(async () => {
  // Closing in reverse order ends a session before the servers it talks to, since those were
  // started first. splice(0) empties the list up front, so the next test does not close the same
  // things again.
  for (const opened of open.splice(0).reverse()) await opened.close();
});

async function start(service: Service): Promise<RunningServer> {
  const server = await serve([service]);
  open.push(server);
  return server;
}

/**
 * The fixed "local-pairing" and "local-secret" differ from what the relay hands out, so an
 * assertion can tell which side's credentials were used.
 */
function offerOf(serverUrl: string): DevicePairingOobPayload {
  return {
    serverUrl,
    serverIdentity: "srv",
    protocolVersion: 3,
    pairingId: "local-pairing",
    claimSecret: "local-secret",
  };
}

/**
 * A function, so that the minute counts from the call and not from when the tests are collected.
 */
const inAMinute = () => Date.now() + 60_000;

describe("an offer in a mailbox", () => {
  const offer = offerOf("https://zanvo.test");

  it("can be claimed once, with its code", async () => {
    const { origin } = await start(createPairingRelay());
    // The trailing slash is deliberate: the returned relayUrl must be the bare origin, so that
    // paths can be appended to it.
    const { zoda, relayUrl } = await publishCloudPairingMailbox(offer, inAMinute(), `${origin}/`);
    expect(relayUrl).toBe(origin);
    // Imitates a person's typing: a code ABCDEFGHJK would become " abcde-fghjk ". Claiming
    // uppercases it and strips everything but letters and digits, which restores the original.
    const typed = ` ${zoda.slice(0, 5)}-${zoda.slice(5)} `.toLowerCase();
    expect(await claimCloudPairingMailbox(typed, origin)).toEqual(offer);
    // The first claim used up the mailbox, so the same code is now unknown to the relay.
    await expect(claimCloudPairingMailbox(typed, origin)).rejects.toThrow(
      "Cloud pairing failed: This pairing code has expired or is unknown.",
    );
  });

  // The first case returns a well-formed offer, but ABCDEFGHJK is not the code derived from it.
  // The second fails the shape check before a code is derived. The third has no JSON message to
  // quote, so the error falls back to the HTTP status. A Response body can be read once, which
  // suffices because each row serves a single request.
  it.each([
    ["gives another offer", Response.json({ payload: offer }), "because the code does not match"],
    ["gives no offer", Response.json({ payload: {} }), "returned an invalid payload."],
    [
      "fails without a word",
      new Response("<p>", { status: 502 }),
      "Cloud pairing failed: HTTP 502",
    ],
  ])("is rejected when the relay %s", async (_name, answer, sentence) => {
    const { origin } = await start({ fetch: () => answer });
    await expect(claimCloudPairingMailbox("ABCDEFGHJK", origin)).rejects.toThrow(sentence);
  });

  // The typed text reduces to ABCDE, five characters where six are the minimum. No relay is named,
  // and the relay URL is resolved before the length is checked, so this test needs a valid URL in
  // the build settings; otherwise another error would come first.
  it("is not requested until the code is long enough", async () => {
    await expect(claimCloudPairingMailbox("ab-c.d e")).rejects.toThrow(
      "Enter the cloud pairing code from the other device.",
    );
  });

  // A success status is not enough: the relay must repeat the code that was derived from the
  // offer, so OTHER is refused. For the 429 the relay's own message ends up in the error.
  it.each([
    [
      "names another code",
      Response.json({ zoda: "OTHER", expiresAtMs: 1 }),
      "Cloud pairing relay returned an invalid mailbox.",
    ],
    [
      "is full",
      Response.json({ message: "Too many codes." }, { status: 429 }),
      "Cloud pairing publish failed: Too many codes.",
    ],
  ])("is not published by a relay that %s", async (_name, answer, sentence) => {
    const { origin } = await start({ fetch: () => answer });
    await expect(publishCloudPairingMailbox(offer, inAMinute(), origin)).rejects.toThrow(sentence);
  });
});

it.each(["", "relay", "http://relay.test"])(
  "rejects the build's relay URL %j",
  (pairingRelayUrl) => {
    const { pairingRelayUrl: configured } = buildSettings;
    // Registered before the setting is changed, so the shared settings object is restored even
    // when the expectation fails.
    onTestFinished(() => void Object.assign(buildSettings, { pairingRelayUrl: configured }));
    Object.assign(buildSettings, { pairingRelayUrl });
    expect(() => resolvePairingRelayUrl()).toThrow("Cloud pairing relay is not configured.");
  },
);

// Plain HTTP passes here although the same address is refused when it comes from the build
// settings. Spaces and the trailing slash are removed, and a blank argument counts as not
// configured.
it("takes any relay URL that a caller names", () => {
  expect(resolvePairingRelayUrl(" http://relay.test/ ")).toBe("http://relay.test");
  expect(() => resolvePairingRelayUrl(" ")).toThrow("Cloud pairing relay is not configured.");
});

describe("a relay session", () => {
  /** Opens a session whose local server responds according to the last path segment. */
  async function openSession(answers: Record<string, () => Response>) {
    const relay = await start(createPairingRelay());
    const requests: { path: string; body: unknown }[] = [];
    const local = await start({
      async fetch(request) {
        // The path is recorded before an answer is looked up, so a request without a prepared
        // answer still shows in the list. A test can therefore prove that nothing arrived.
        const path = new URL(request.url).pathname;
        // Parsing JSON from a request without a body would throw, so the body is read for POST
        // alone.
        const body = request.method === "POST" ? await request.json() : undefined;
        requests.push({ path, body });
        return answers[path.split("/").at(-1) ?? ""]?.() ?? null;
      },
    });
    const onVerificationZoda = vi.fn();
    const session = await createPairingRelaySession(
      offerOf(local.origin),
      inAMinute(),
      onVerificationZoda,
      relay.origin,
    );
    // Added after both servers, and therefore closed before them.
    open.push(session);
    return { session, requests, onVerificationZoda };
  }

  /** Sends a request as a phone would, knowing only the relay's offer. */
  async function ask({ payload }: PairingRelaySession, action: string, body: object = {}) {
    // These are the relay's URL, pairing id and secret. The local ones stay unknown to the phone,
    // and the proxy has to swap them in.
    const { serverUrl, pairingId, claimSecret } = payload;
    const response = await fetch(`${serverUrl}/v3/device-pairings/${pairingId}/${action}`, {
      method: "POST",
      body: JSON.stringify({ claimSecret, ...body }),
    });
    return { status: response.status, body: await response.json() };
  }

  // Computed once, so the fake answers and the expectations hold the same number.
  const expiresAtMs = inAMinute();

  it("lets a phone claim the local pairing and exposes nothing else about it", async () => {
    // The answer functions read this variable at request time, so changing it later in the test
    // moves the local server to the next state.
    let state = "claimed";
    const { session, requests, onVerificationZoda } = await openSession({
      claim: () => Response.json({ state, expiresAtMs, verificationZoda: "LOCAL", secret: 1 }),
      "claim-status": () =>
        Response.json({
          state,
          expiresAtMs,
          encryptedContentKey: "sealed",
          deviceId: "d",
          secret: 1,
        }),
    });
    // The code is derived from the relay's offer and the claimant's fields. The local server's
    // "LOCAL" must not reach the phone or the callback, because it belongs to the local offer.
    const verificationZoda = derivePairingTranscriptZoda(session.payload, claimant);
    const claimed = { status: 200, body: { state, expiresAtMs, verificationZoda } };
    expect(await ask(session, "claim", claimant)).toEqual(claimed);
    expect(onVerificationZoda).toHaveBeenCalledExactlyOnceWith(verificationZoda);
    // The local server sees its own pairing id and secret, with the claimant's fields passed on
    // unchanged.
    expect(requests).toEqual([
      {
        path: "/v3/device-pairings/local-pairing/claim",
        body: { claimSecret: "local-secret", ...claimant },
      },
    ]);
    // The local answer already contains the sealed key and the device id, yet neither is passed on
    // while the state is still "claimed". The extra secret field is dropped in both states.
    expect(await ask(session, "claim-status")).toEqual(claimed);
    state = "approved";
    expect((await ask(session, "claim-status")).body).toEqual({
      ...claimed.body,
      state,
      encryptedContentKey: "sealed",
      deviceId: "d",
    });
  });

  // The deviceId is left out on purpose. An approved state without it is replaced by an error, so
  // the phone never sees a half-finished approval.
  it("does not report an approval that lacks the key or the device id", async () => {
    const { session } = await openSession({
      claim: () => Response.json({ state: "claimed", expiresAtMs }),
      "claim-status": () =>
        Response.json({ state: "approved", expiresAtMs, encryptedContentKey: "sealed" }),
    });
    await ask(session, "claim", claimant);
    expect((await ask(session, "claim-status")).body).toEqual({ error: "invalid_local_response" });
  });

  it("keeps the claimant that the local server accepted", async () => {
    let isClaimed = false;
    const { session, onVerificationZoda } = await openSession({
      claim() {
        // The local server accepts the first claim and refuses later ones with 409, so it decides
        // who the claimant is.
        if (isClaimed) return Response.json({ error: "claimed" }, { status: 409 });
        isClaimed = true;
        return Response.json({ state: "claimed", expiresAtMs });
      },
      "claim-status": () => Response.json({ state: "claimed", expiresAtMs }),
    });
    const other = { ...claimant, keyExchangePublicKey: "relay" };
    await ask(session, "claim", other);
    expect(await ask(session, "claim", claimant)).toEqual({
      status: 409,
      body: { error: "invalid_local_response" },
    });
    // The code still belongs to the first claimant after the second was refused: the callback ran
    // once, and the status keeps returning the first code.
    const verificationZoda = derivePairingTranscriptZoda(session.payload, other);
    expect(onVerificationZoda).toHaveBeenCalledExactlyOnceWith(verificationZoda);
    expect((await ask(session, "claim-status")).body).toMatchObject({ verificationZoda });
  });

  it("does not follow a redirect with the local claim secret", async () => {
    const { session, requests } = await openSession({
      // Status 307 repeats the method and body at the new address, so following it would post the
      // claim secret to /elsewhere. A request count of one shows that this did not happen.
      claim: () => new Response(null, { status: 307, headers: { location: "/elsewhere" } }),
    });
    expect((await ask(session, "claim", claimant)).status).toBe(502);
    expect(requests).toHaveLength(1);
  });

  it("shows no code for a claim that is accepted after it was closed", async () => {
    const onVerificationZoda = vi.fn();
    const { origin } = await start({
      fetch() {
        // Runs while the claim is in flight: the proxy is told to forget before the local server's
        // acceptance reaches it. The proxy is declared further down, which works because this
        // handler first runs when the claim is sent.
        proxy.forget();
        return Response.json({ state: "claimed", expiresAtMs });
      },
    });
    const offer = offerOf(origin);
    const proxy: LocalPairingProxy = createLocalPairingProxy(offer, offer, onVerificationZoda);
    // The phone still gets the accepted claim, but the callback that would show the code stays
    // silent.
    expect((await proxy.answer({ action: "claim", body: claimant })).status).toBe(200);
    expect(onVerificationZoda).not.toHaveBeenCalled();
  });

  it("forwards only the server capabilities that a phone reads", async () => {
    const { session } = await openSession({
      capabilities: () =>
        Response.json({
          serverIdentity: "srv",
          protocolVersions: ["3", 1, 2, 3, 4, 5, 6, 7, 8, 9],
          pairedTransports: ["webrtc"],
          directEndpoint: "http://10.0.0.2",
        }),
    });
    // A GET has no body for the claim secret, so it travels in a header.
    const response = await fetch(`${session.payload.serverUrl}/v3/capabilities`, {
      headers: { "X-Zanvo-Pairing-Capability": session.payload.claimSecret },
    });
    // The string "3" and the version 9 are dropped, leaving 1 to 8. The direct endpoint is
    // removed, and the absent signaling endpoint is reported as null.
    expect(await response.json()).toEqual({
      serverIdentity: "srv",
      protocolVersions: [1, 2, 3, 4, 5, 6, 7, 8],
      pairedTransports: ["webrtc"],
      pairedSignalingEndpoint: null,
    });
  });

  // JSON.stringify omits a field that is undefined, so the last case really sends a claim without
  // a label. All three are answered with 502 before the local server is contacted, hence the empty
  // request list.
  it.each([
    ["a status that nobody has claimed", "claim-status", {}],
    ["a claim with a field too many", "claim", { ...claimant, admin: "yes" }],
    ["a claim with a field too few", "claim", { ...claimant, label: undefined }],
  ])("does not forward %s", async (_name, action, body) => {
    const { session, requests } = await openSession({});
    expect(await ask(session, action, body)).toEqual({
      status: 502,
      body: { error: "local_pairing_unavailable" },
    });
    expect(requests).toEqual([]);
  });
});

describe("a misbehaving relay", () => {
  /** Grants a session with these overrides, and sends the computer these frames. */
  async function openAt(change: object, frames: unknown[] = []) {
    const sent: unknown[] = [];
    const service: Service = {
      fetch(request) {
        const { origin, host } = new URL(request.url);
        // The path and the lengths of the ids and secrets below form a grant that is accepted;
        // overrides are spread last, so a test changes just the part it is about.
        const path = `/v2/sessions/${"s".repeat(24)}`;
        return Response.json({
          serverUrl: origin + path,
          desktopWebSocketUrl: `ws://${host}${path}/desktop`,
          pairingId: "p".repeat(24),
          claimSecret: "c".repeat(43),
          desktopSecret: "d".repeat(43),
          expiresAtMs: 1,
          ...change,
        });
      },
      connect(socket) {
        // Records what the computer sends, starting with its authentication, so a test can compare
        // the whole conversation.
        socket.on("message", (data) => sent.push(JSON.parse(data.toString())));
        for (const frame of frames) socket.send(JSON.stringify(frame));
        return true;
      },
    };
    const { origin } = await start(service);
    // No local server is started for this offer. The one valid request asks for the status of an
    // unclaimed pairing, which is not forwarded.
    const session = await createPairingRelaySession(
      offerOf("http://127.0.0.1:9"),
      inAMinute(),
      undefined,
      origin,
    );
    open.push(session);
    return { session, sent };
  }

  // The short secret has 42 characters where 43 are expected. "Another origin" changes both URLs
  // consistently, so they agree with each other but not with the relay that was asked, while
  // "another socket" changes one of them.
  it.each([
    ["a key too many", { extra: 1 }],
    ["a server URL that does not parse", { serverUrl: `http://[/v2/sessions/${"s".repeat(24)}` }],
    ["a short secret", { claimSecret: "c".repeat(42) }],
    [
      "another origin",
      {
        serverUrl: `https://other.test/v2/sessions/${"s".repeat(24)}`,
        desktopWebSocketUrl: `wss://other.test/v2/sessions/${"s".repeat(24)}/desktop`,
      },
    ],
    ["another socket", { desktopWebSocketUrl: "wss://other.test/desktop" }],
  ])("a session grant with %s is rejected", async (_name, change) => {
    // The message says HTTP 200 because the request itself succeeded and the content of the grant
    // was refused.
    await expect(openAt(change)).rejects.toThrow("Secure pairing relay session failed: HTTP 200");
  });

  it("gets no response to a malformed request", async () => {
    const request = { type: "proxy_request", action: "claim-status", body: {} };
    // The first three requests are malformed: an id of 15 characters, an extra key, and a body of
    // 49,152 characters. The valid one follows them, so its response shows that the earlier ones
    // had been passed over.
    const { session, sent } = await openAt({}, [
      { ...request, requestId: "r".repeat(15) },
      { ...request, requestId: "r".repeat(16), extra: 1 },
      { ...request, requestId: "f".repeat(16), body: "f".repeat(49_152) },
      { ...request, requestId: "q".repeat(16) },
      { type: "ready", expiresAtMs: 1 },
    ]);
    expect(session.expiresAtMs).toBe(1);
    // The response comes back over the socket some time later, so the comparison is repeated until
    // it holds. Comparing the full list also proves that no other message was sent.
    await vi.waitFor(() =>
      expect(sent).toEqual([
        { type: "authenticate", desktopSecret: "d".repeat(43) },
        {
          type: "proxy_response",
          requestId: "q".repeat(16),
          status: 502,
          body: { error: "local_pairing_unavailable" },
        },
      ]),
    );
  });
});
