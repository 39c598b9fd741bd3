/*
 * Opens real tunnels to a paired computer that runs in the same process, through a local signaling
 * server. The WebRTC globals are replaced before anything starts, and the crypto module is spied
 * on so that key buffers can be inspected after use. All tests share one server, one computer and
 * one content key. A test that tampers with the computer, turns it off or disables the relays must
 * therefore restore it for the tests that follow. Raw tunnels take keys directly, while profile
 * tunnels take them from an unlocked profile and send requests through a session agent.
 */
import { encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import {
  cryptoReady,
  exchangeKeyPair,
  exchangeSecret,
  randomBytes,
  sign,
} from "@zanvo/zoda/platform/crypto";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { RTCIceCandidate } from "werift";
import { type PairedComputer, startPairedComputer } from "../../dev/platform/pairedComputer";
import { LoopbackConnection } from "../../dev/platform/pairedComputerLink";
import { type RunningServer, type Service, serve } from "../../dev/platform/serve";
import { createSignalingService } from "../../dev/platform/signalingService";
import { createNativeExactPeerTunnel, createNativePairedRawTunnel } from "./nativeExactPeerTunnel";
import type { NativeAccountSessionAgent } from "./session/sessionAgent";
import { decodeKey } from "./tunnel/nativeExactPeerTunnelMachine";
import type { AccountProfileHeader } from "./vault/profileRecords";
import { UnlockedAccountProfile } from "./vault/unlockedProfile";

// With the spy option the real functions still run, but their calls are recorded. The first test
// needs this to reach buffers inside the tunnel code.
vi.mock("@zanvo/zoda/platform/crypto", { spy: true });

/** Responds with two copies of the request body, and echoes the path and token as headers. */
const echo: Service = {
  async fetch(request) {
    const { pathname, search } = new URL(request.url);
    const body = new Uint8Array(await request.arrayBuffer());
    return new Response(Buffer.concat([body, body]), {
      headers: {
        "x-path": pathname + search,
        "x-token": request.headers.get("authorization") ?? "",
      },
    });
  },
};

/**
 * Shared by the whole file: the test that sets it to false must set it back.
 */
let hasRelays = true;
const relaySwitch: Service = {
  // Only the relay request is refused, and only while relays are off. Null leaves any other
  // request to the signaling service, which comes next in the list.
  fetch: ({ url }) =>
    hasRelays || new URL(url).pathname !== "/ice-servers"
      ? null
      : new Response(null, { status: 503 }),
};

let server: RunningServer;
let computer: PairedComputer;
let accountContentKey: Uint8Array;
let signalingEndpoint: string;

beforeAll(async () => {
  await cryptoReady();
  vi.stubGlobal("RTCPeerConnection", LoopbackConnection);
  vi.stubGlobal("RTCIceCandidate", RTCIceCandidate);
  // A plain holder is enough here: it copies the fields of the description it is given.
  vi.stubGlobal(
    "RTCSessionDescription",
    class {
      constructor(description: object) {
        Object.assign(this, description);
      }
    },
  );
  vi.spyOn(console, "info").mockReturnValue(undefined);
  accountContentKey = randomBytes(32);
  server = await serve([relaySwitch, await createSignalingService()]);
  // Only the first "http" is replaced, so the host and port stay the same and the scheme becomes
  // "ws".
  signalingEndpoint = server.origin.replace("http", "ws");
  // The computer gets the same content key that the phone options and the profile carry.
  computer = await startPairedComputer({
    accountContentKey,
    signalingEndpoint,
    serverUrl: "http://computer",
    services: [echo],
  });
});

afterAll(async () => {
  computer.close();
  await server.close();
  vi.unstubAllGlobals();
});

/**
 * Builds fresh key buffers for each call, because opening a tunnel wipes the ones it receives. The
 * slice protects the shared content key, which later tests still need.
 */
function rawTunnelOptions() {
  const { id, metadata } = computer.machine;
  return {
    accountContentKey: accountContentKey.slice(),
    clientExchangePrivateKey: exchangeKeyPair().privateKey,
    machineSigningPublicKey: decodeKey(String(metadata?.signingPublicKey)),
    machineExchangePublicKey: decodeKey(String(metadata?.keyExchangePublicKey)),
    clientDeviceId: "phone",
    machineId: id,
    signalingEndpoint,
  };
}

/**
 * Builds a profile that is paired with the shared computer. The changes either remove the pairing
 * or keep it and prefer a direct connection.
 */
function openProfile(changes: { transportPreference?: "direct"; unpaired?: boolean } = {}) {
  const { clientExchangePrivateKey } = rawTunnelOptions();
  const { id, metadata } = computer.machine;
  return new UnlockedAccountProfile(
    { transportPreference: changes.transportPreference ?? "webrtc" } as AccountProfileHeader,
    {
      signingSeed: "",
      dpopSigningSeed: "",
      refreshToken: "",
      cacheEncryptionKey: "",
      transportTickets: {},
      accountContentKey: encodeBase64Url(accountContentKey),
      keyExchangePrivateKey: encodeBase64Url(clientExchangePrivateKey),
      pairedWebRtc: changes.unpaired
        ? undefined
        : {
            clientDeviceId: "profile",
            machineId: id,
            signalingEndpoint,
            machineSigningPublicKey: String(metadata?.signingPublicKey),
            machineExchangePublicKey: String(metadata?.keyExchangePublicKey),
          },
    },
    new Uint8Array(32),
  );
}

/** A fake session agent that adds authorization and sends over the transport it was given. */
function createAgent() {
  // Read at each call, so a transport set later takes effect. Until then, requests would go to the
  // global fetch and miss the tunnel.
  let send: typeof fetch = fetch;
  return {
    useTransport(transport: typeof fetch) {
      send = transport;
    },
    authorizedFetch: (path: string) => send(path, { headers: { authorization: "DPoP token" } }),
  } as unknown as NativeAccountSessionAgent;
}

test("a phone reaches its computer over WebRTC, and the keys are wiped afterwards", async () => {
  const options = rawTunnelOptions();
  const tunnel = await createNativePairedRawTunnel(options);
  const keys = [
    options.accountContentKey,
    options.clientExchangePrivateKey,
    options.machineSigningPublicKey,
    options.machineExchangePublicKey,
  ];
  // The wipe covers the public keys as well as the secret ones, and it has happened by the time
  // the tunnel is open.
  expect(keys).toEqual(Array(4).fill(new Uint8Array(32)));
  // The spy holds a reference to the buffer, not a snapshot of it, so the zeros show that the
  // buffer was wiped after the call.
  const copyOfExchangeKey = vi.mocked(exchangeSecret).mock.lastCall?.[0];
  expect(copyOfExchangeKey).toEqual(new Uint8Array(32));
  // Taken now, because a later signature would replace the last recorded call. Its content is
  // checked after the tunnel closes.
  const signalingKey = vi.mocked(sign).mock.lastCall?.[1];

  // The values depend on the position and wrap at 256: index 9 gives 279, which is stored as 23.
  // Lost or swapped bytes therefore show up in the comparison.
  const body = new Uint8Array(100_000).map((_, index) => index * 31);
  const answer = await tunnel.transport.fetch("http://127.0.0.1/a?b", { method: "POST", body });
  expect(answer.headers.get("x-path")).toBe("/a?b");
  const received = Buffer.from(await answer.arrayBuffer());
  // The echo doubles the body, so 200,000 bytes are compared. A result of 0 means that they are
  // equal.
  expect(received.compare(Buffer.concat([body, body]))).toBe(0);
  tunnel.close();
  expect(signalingKey).toEqual(new Uint8Array(64));
  // A request after closing must reject instead of waiting for an answer that cannot come.
  await expect(tunnel.transport.fetch("/")).rejects.toThrow("Tunnel transport closed.");
});

test("a profile's requests go through the tunnel with its authorization", async () => {
  const tunnel = await createNativeExactPeerTunnel({
    profile: openProfile(),
    agent: createAgent(),
    machineId: computer.machine.id,
  });
  const answer = await tunnel.transport.fetch("/v3/capabilities");
  expect(answer.headers.get("x-path")).toBe("/v3/capabilities");
  // The token is added by the agent, so its arrival shows that the agent's requests were routed
  // through the tunnel.
  expect(answer.headers.get("x-token")).toBe("DPoP token");
  tunnel.close();
});

test("a tampered connection reports an error", async () => {
  const onError = vi.fn<(message: string, error?: unknown) => void>();
  const { transport, close } = await createNativePairedRawTunnel({
    ...rawTunnelOptions(),
    onError,
  });
  // Each message arrives twice. The first copy is accepted, so the request succeeds, and the
  // second is reported as a replay.
  computer.tamper({ messages: (message) => [message, message] });
  expect((await transport.fetch("/a")).status).toBe(200);
  await vi.waitFor(() =>
    expect(onError).toHaveBeenCalledWith(
      "Protected tunnel rejected a daemon frame.",
      new Error("The daemon sent a replayed protected frame."),
    ),
  );

  // Cutting off the last byte makes the payload disagree with the length that the fragment states.
  computer.tamper({ fragments: (fragment) => [fragment.subarray(0, -1)] });
  // The outcome of this request does not matter here. The catch keeps its rejection from failing
  // the run as unhandled.
  void transport.fetch("/b").catch(() => undefined);
  await vi.waitFor(() =>
    expect(onError).toHaveBeenLastCalledWith(
      `Peer ${computer.machine.id} sent an invalid data-channel fragment`,
      new Error("Data-channel fragment payload length is invalid."),
    ),
  );
  // Unlike a replayed message, a malformed fragment ends the connection, so later requests fail.
  await expect(transport.fetch("/c")).rejects.toThrow("The machine is not connected.");
  // Called without changes to restore normal traffic, because the next tests use the same
  // computer.
  computer.tamper();
  close();
});

test("another computer with the machine's id is refused at once", async () => {
  // The id still matches, but the expected signing key is random, so the check of the peer's
  // identity must fail.
  const options = { ...rawTunnelOptions(), machineSigningPublicKey: randomBytes(32) };
  await expect(createNativePairedRawTunnel(options)).rejects.toThrow(
    "The selected signaling peer is not the paired Auth V3 machine.",
  );
  // The key buffers are wiped when opening fails, too.
  expect(options.accountContentKey).toEqual(new Uint8Array(32));
});

test("a retry finds a computer that wakes up late, even without relays", async () => {
  const onError = vi.fn<(message: string, error?: unknown) => void>();
  hasRelays = false;
  await computer.setOn(false);
  const options = { ...rawTunnelOptions(), clientDeviceId: "patient phone", onError };
  const opening = createNativePairedRawTunnel(options);
  // Each poll moves the mocked date 20 seconds ahead, so that waits measured by the clock run out
  // quickly. The check passes once the second retry message is reported, which proves that earlier
  // attempts failed while the computer was off.
  const hasGivenUp = (): void => {
    vi.setSystemTime(Date.now() + 20_000);
    expect(onError).toHaveBeenLastCalledWith(
      "Retrying the machine tunnel handshake (attempt 2).",
      new Error("The paired machine is offline or could not complete WebRTC rendezvous."),
    );
  };
  // Poll slowly: the signaling service rejects a handshake that is minutes old.
  await vi.waitFor(hasGivenUp, { timeout: 5000, interval: 200 });
  // Turned on only after that report, so the success below must come from a later attempt.
  await computer.setOn(true);
  const { transport, close } = await opening;
  expect((await transport.fetch("/a")).status).toBe(200);
  // The missing relays are the last thing reported: the attempt that succeeded went on without
  // them, and no error followed.
  expect(onError).toHaveBeenLastCalledWith(
    "TURN credentials unavailable; trying direct WebRTC",
    new Error("WebRTC ICE configuration is unavailable (503)."),
  );
  close();
  // Both the relay switch and the mocked date would otherwise affect the tests below.
  hasRelays = true;
  vi.useRealTimers();
});

test("a cancelled start-up does not wait for an unresponsive signaling service", async () => {
  const controller = new AbortController();
  const reason = new Error("Another profile was opened.");
  const onClose = vi.fn();
  // This service accepts the socket but never answers. Aborting on connection ensures that the
  // start-up has already reached the signaling step.
  const silent = await serve([
    {
      connect(socket) {
        socket.on("close", onClose);
        controller.abort(reason);
        return true;
      },
    },
  ]);
  const opening = createNativePairedRawTunnel({
    ...rawTunnelOptions(),
    signalingEndpoint: silent.origin.replace("http", "ws"),
    signal: controller.signal,
  });
  // The caller gets the very error object that was passed to abort, not a wrapped one.
  await expect(opening).rejects.toBe(reason);
  // The socket must be closed as well, or the abandoned start-up would keep its connection. The
  // server notices this a little later, hence the wait.
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled());
  await silent.close();
});

test("invalid key material is rejected", async () => {
  // One byte short of the 32 that a key needs.
  const options = { ...rawTunnelOptions(), clientExchangePrivateKey: new Uint8Array(31) };
  await expect(createNativePairedRawTunnel(options)).rejects.toThrow(
    "The paired profile has invalid Auth V3 key material.",
  );
});

test("only an open profile that is paired with the machine opens a tunnel", async () => {
  const agent = createAgent();
  const { id: machineId } = computer.machine;
  const notPaired =
    "This native profile is not paired for WebRTC. Pair it again from a desktop machine.";
  // A missing pairing and a preference for another transport are refused with the same message.
  for (const changes of [{ unpaired: true }, { transportPreference: "direct" as const }]) {
    const profile = openProfile(changes);
    await expect(createNativeExactPeerTunnel({ profile, agent, machineId })).rejects.toThrow(
      notPaired,
    );
  }
  const profile = openProfile();
  await expect(
    createNativeExactPeerTunnel({ profile, agent, machineId: "another" }),
  ).rejects.toThrow("The paired WebRTC machine identity does not match the selected machine.");
  // The reason is a plain string, so the general cancellation text is thrown instead.
  await expect(
    createNativeExactPeerTunnel({ profile, agent, machineId, signal: AbortSignal.abort("no") }),
  ).rejects.toThrow("WebRTC startup was cancelled.");
  // Closing comes last because the two checks above need the same profile open.
  profile.close();
  await expect(createNativeExactPeerTunnel({ profile, agent, machineId })).rejects.toThrow(
    "Account profile is locked.",
  );
});
