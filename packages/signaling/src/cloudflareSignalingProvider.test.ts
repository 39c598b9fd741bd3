/*
 * Runs `CloudflareSignalingProvider` against servers in the same process: the development
 * signaling service, or a scripted one that sends chosen frames. A test that needs a server
 * assigns the shared `server` before it calls `join`, which takes its default URL from there.
 * `join` also records each provider in `open`, so that the hook after each test can close the
 * providers and then the server. One test replaces the socket class instead, to control when the
 * socket opens.
 */
import { cryptoReady, sign, signingKeyPair } from "@zanvo/zoda/platform/crypto";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { type RunningServer, type Service, serve } from "../../../dev/platform/serve";
import { createSignalingService } from "../../../dev/platform/signalingService";
import { CloudflareSignalingProvider } from "./cloudflareSignalingProvider";
import { fetchPairedIceServers, preparePairedSignalingAuth } from "./pairedSignalingAuth";
import type { SignalingError, SignalingProvider } from "./signalingProvider";

let server: RunningServer;
const open: SignalingProvider[] = [];

beforeEach(async () => {
  // The provider takes its socket class from the global scope, which is also how a later test
  // substitutes its own.
  vi.stubGlobal("WebSocket", WebSocket);
  await cryptoReady();
});

afterEach(async () => {
  // `splice(0)` empties the list while returning its content, so the next test does not close
  // these providers again.
  for (const provider of open.splice(0)) provider.close();
  await server.close();
});

/**
 * The seed fixes the key pair: two calls with 1 stand for the same account, and a call with 2 for
 * another.
 */
function account(seed: number) {
  const keys = signingKeyPair(new Uint8Array(32).fill(seed));
  return {
    accountPublicKey: keys.publicKey,
    sign: (message: Uint8Array) => sign(message, keys.privateKey),
  };
}

function join(baseUrl = server.origin) {
  const provider = new CloudflareSignalingProvider({ baseUrl });
  open.push(provider);
  const errors: SignalingError[] = [];
  // Registered before any `connect`, so errors raised during the handshake are collected too.
  provider.onError((error) => errors.push(error));
  return { provider, errors };
}

/** A signaling service that replies to every hello with these frames. */
function scripted(...frames: unknown[]): Service & { closed: number[] } {
  const closed: number[] = [];
  return {
    closed,
    connect(socket) {
      socket.on("close", (status) => closed.push(status));
      // Strings go out as they are, which allows a frame that is not JSON. Without frames the
      // service stays silent.
      socket.on("message", () => {
        for (const frame of frames) {
          socket.send(typeof frame === "string" ? frame : JSON.stringify(frame));
        }
      });
      return true;
    },
  };
}

it("connects the devices of one account to each other and to no other account", async () => {
  server = await serve([await createSignalingService()]);
  const phone = join();
  // The phone uses the plain origin, the machine a `ws` URL ending in `/connect/`. They have to
  // meet all the same.
  const machine = join(`${server.origin.replace("http", "ws")}/connect/`);
  const stranger = join();
  const offers = vi.fn();
  const candidates = vi.fn();
  machine.provider.onOffer(offers);
  machine.provider.onCandidate(candidates);

  await phone.provider.connect(account(1), "phone");
  await machine.provider.connect(await preparePairedSignalingAuth(account(1)), "machine", {
    peerKind: "machine",
    machineId: "machine",
    protocolVersion: 4,
    capabilities: ["zoda-server-tunnel"],
  });
  await stranger.provider.connect(account(2), "stranger");
  // The list includes the phone itself. With the stranger connected as well, 2 instead of 3 shows
  // that accounts are kept apart.
  await vi.waitFor(() => expect(phone.provider.getPeers()).toHaveLength(2));
  expect(phone.provider.getPeers()[1]).toMatchObject({ deviceId: "machine", peerKind: "machine" });

  phone.provider.sendOffer("machine", { type: "offer", sdp: "v=0" });
  phone.provider.sendCandidate("machine", { candidate: "candidate:1", sdpMid: "0" });
  // The offer was sent before the candidate on the same connection, so once the candidate has
  // arrived the offer needs no waiting.
  await vi.waitFor(() => expect(candidates).toHaveBeenCalled());
  expect(offers).toHaveBeenCalledWith({ from: "phone", sdp: { type: "offer", sdp: "v=0" } });

  // A device of another account gets the same reply as one that does not exist, and the connection
  // survives it.
  phone.provider.sendAnswer("stranger", { type: "answer", sdp: "v=0" });
  await vi.waitFor(() =>
    expect(phone.errors).toEqual([
      { zoda: "peer_not_found", message: "device stranger", fatal: false },
    ]),
  );

  machine.provider.close();
  await vi.waitFor(() => expect(phone.provider.getPeers()).toHaveLength(1));
  expect(machine.errors).toEqual([]);
});

it("is refused when the account's key did not sign the handshake", async () => {
  server = await serve([await createSignalingService()]);
  // Presents the public key of account 1 with signatures made by the key of account 2.
  const forged = { ...account(1), sign: account(2).sign };
  const { provider } = join();
  await expect(provider.connect(forged, "phone")).rejects.toThrow(
    "connection closed before welcome",
  );
  // Preparing the handshake succeeds, since it only signs; the refusal comes from the service,
  // here as an HTTP status.
  const { handshake } = await preparePairedSignalingAuth(forged);
  await expect(fetchPairedIceServers(server.origin, handshake)).rejects.toThrow("(401)");
});

it("joins with a ticket and a proof made for that exact URL", async () => {
  const admitTicket = vi.fn(async () => "room");
  server = await serve([await createSignalingService(admitTicket)]);
  const { provider } = join();
  // The proof spells out its method and URI, so the expectation below can compare them with the
  // URI the service saw.
  const createProof = ({ method, uri }: { method: string; uri: string }) => `${method} ${uri}`;
  await provider.connect({ ticket: "a ticket", createProof }, "phone");
  const uri = `${server.origin}/v3/connect`;
  expect(admitTicket).toHaveBeenCalledWith({ ticket: "a ticket", proof: `GET ${uri}`, uri });
});

it("skips malformed frames", async () => {
  const peers = [{ deviceId: "machine" }];
  // The valid list precedes the frame without one, so `getPeers()` also shows that the bad frame
  // did not clear it. The welcome comes last, so `connect` resolves after the others have been
  // handled.
  server = await serve([
    scripted("no json", { type: "peers", peers }, { type: "peers" }, { type: "welcome" }),
  ]);
  const { provider, errors } = join();
  await provider.connect(account(1), "phone");
  expect(provider.getPeers()).toEqual(peers);
  expect(errors).toEqual([]);
});

it("closes the socket after a fatal error and ignores its later messages", async () => {
  // The first error is not fatal, so the provider must read on to the second. The peers after that
  // one must be dropped.
  const service = scripted(
    { type: "error", zoda: "rate_limited", message: "later", fatal: false },
    { type: "error", zoda: "unauthorized", message: "unknown account", fatal: true },
    { type: "peers", peers: [{ deviceId: "machine" }] },
  );
  server = await serve([service]);
  const { provider, errors } = join();
  const peers = vi.fn();
  provider.onPeers(peers);
  await expect(provider.connect(account(1), "phone")).rejects.toThrow(
    "unauthorized: unknown account",
  );
  // 1000 is the status of a normal closure, and a single entry means that the socket was closed
  // once.
  await vi.waitFor(() => expect(service.closed).toEqual([1000]));
  expect(peers).not.toHaveBeenCalled();
  await vi.waitFor(() =>
    expect(errors.map(({ zoda }) => zoda)).toEqual(["rate_limited", "unauthorized", "closed"]),
  );
});

it("reports a lost connection, unless a newer connection has replaced it", async () => {
  server = await serve([await createSignalingService()]);
  const { provider, errors } = join();
  await provider.connect(account(1), "phone");
  // Replaces the first connection, whose end must not be reported as a loss.
  await provider.connect(account(1), "phone");
  expect(errors).toEqual([]);
  await server.close();
  await vi.waitFor(() =>
    expect(errors).toContainEqual({ zoda: "closed", message: "connection closed", fatal: true }),
  );
});

it("times out when the service never sends a welcome", async () => {
  server = await serve([scripted()]);
  // Set before `connect`, so that its timeout runs on the fake clock. Only these two functions are
  // replaced, because the connection itself uses a real socket.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const { provider } = join();
    // Not awaited yet: the promise cannot settle until the clock moves, and the handler has to be
    // attached before it rejects.
    const outcome = expect(provider.connect(account(1), "phone")).rejects.toThrow(
      "connection timed out before welcome",
    );
    await vi.advanceTimersByTimeAsync(15_000);
    await outcome;
  } finally {
    vi.useRealTimers();
  }
});

it("closes a socket that opens after close(), as sockets on the phone do", async () => {
  const sockets: PhoneSocket[] = [];
  // A socket that opens only when the test says so and counts as connecting, state 0, until then.
  class PhoneSocket extends EventTarget {
    static readonly OPEN = 1;
    readyState = 0;
    readonly send = vi.fn();

    constructor() {
      super();
      sockets.push(this);
    }

    open() {
      this.readyState = PhoneSocket.OPEN;
      this.dispatchEvent(new Event("open"));
    }

    close() {
      // Closing before the opening has no effect and fires no event, so the provider has to close
      // the socket again once it opens.
      if (this.readyState === PhoneSocket.OPEN) this.dispatchEvent(new Event("close"));
    }
  }
  vi.stubGlobal("WebSocket", PhoneSocket);
  const { provider, errors } = join("wss://signaling.test");
  const outcome = expect(provider.connect(account(1), "phone")).rejects.toThrow(
    "connection closed before welcome",
  );
  await vi.waitFor(() => expect(sockets).toHaveLength(1));
  // The order is the point of the test: the socket exists, the provider is closed, and only then
  // does the socket open.
  provider.close();
  sockets[0]?.open();
  await outcome;
  // No hello may go out on the late socket, and a deliberate close is not reported as an error.
  expect(sockets[0]?.send).not.toHaveBeenCalled();
  expect(errors).toEqual([]);
});

it("requires a base URL, and a connection before sending", () => {
  expect(() => new CloudflareSignalingProvider({ baseUrl: "" })).toThrow(
    "CloudflareSignalingProvider requires config.baseUrl",
  );
  // The constructor refuses an empty URL but accepts one without a scheme, as nothing connects
  // yet.
  const provider = new CloudflareSignalingProvider({ baseUrl: "signaling.test" });
  expect(() => provider.sendOffer("machine", { type: "offer", sdp: "v=0" })).toThrow(
    "connect() must be called first",
  );
});
