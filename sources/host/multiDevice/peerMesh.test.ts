import {
  DEFAULT_ICE_SERVERS,
  MemorySignalingHub,
  MemorySignalingProvider,
  type SignalingError,
  type SignalingPeer,
} from "@zanvo/signaling";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fragmentDataChannelMessage } from "./dataChannelMessageFraming";
import { createPeerMesh, type PeerMesh, type PeerMeshOptions } from "./peerMesh";
import { TestDescription, TestPeerConnection } from "./testing/testWebRtc";

/** A fake of one device's connection to the signaling service. */
class TestSignaling extends MemorySignalingProvider {
  refusal: Error | undefined;
  isClosed = false;

  override async connect(...args: Parameters<MemorySignalingProvider["connect"]>): Promise<void> {
    await super.connect(...args);
    if (this.refusal) throw this.refusal;
  }

  list(...deviceIds: string[]): void {
    this.replacePeers(deviceIds.map((deviceId) => ({ deviceId }) satisfies SignalingPeer));
  }

  emitError(error: SignalingError): void {
    this.events.error.emit(error);
  }

  override close(): void {
    this.isClosed = true;
    super.close();
  }
}

let signaling: TestSignaling;
vi.mock("@zanvo/signaling", async (load) => ({
  ...(await load<typeof import("@zanvo/signaling")>()),
  createSignalingProvider: () => signaling,
}));

const hub = new MemorySignalingHub();
const report = vi.fn<(message: string, error?: unknown) => void>();
const onPeer = vi.fn<(deviceId: string) => void>();
const onMessage = vi.fn<(deviceId: string, message: Uint8Array) => void>();
let mesh: Required<PeerMesh>;

async function join(options: Partial<PeerMeshOptions> = {}): Promise<void> {
  mesh = await createPeerMesh({
    deviceId: "m",
    signalingAuth: { accountPublicKey: new Uint8Array(32), sign: () => new Uint8Array(64) },
    onError: report,
    ...options,
  });
  mesh.onPeer(onPeer);
  mesh.onMessage(onMessage);
}

const connections = TestPeerConnection.all;
const latest = (): TestPeerConnection => connections.at(-1) as TestPeerConnection;
const settle = (): Promise<unknown> => vi.advanceTimersByTimeAsync(0);

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("RTCPeerConnection", TestPeerConnection);
  vi.stubGlobal("RTCSessionDescription", TestDescription);
  vi.stubGlobal("RTCIceCandidate", TestDescription);
  signaling = new TestSignaling(hub);
  connections.length = 0;
  for (const mock of [report, onPeer, onMessage]) mock.mockReset();
});

afterEach(() => {
  mesh?.close();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a peer is announced once, as soon as its channel is open", async () => {
  await join();
  signaling.list("m", "z");
  expect(mesh.getPeers()).toEqual(["z"]);
  expect(mesh.send("z", "early")).toBe(false);

  const connection = latest();
  const theirs = connection.bringChannel();
  expect(onPeer).not.toHaveBeenCalled();
  connection.channel.open();
  expect(onPeer).toHaveBeenCalledExactlyOnceWith("z", expect.anything());
  expect(mesh.getConnectedPeers()).toEqual(["z"]);
  expect(mesh.send("z", "hello")).toBe(true);
  expect(connection.channel.sent).toEqual(fragmentDataChannelMessage(1, Buffer.from("hello")));

  theirs.open();
  expect(mesh.send("z", "on")).toBe(true);
  expect(theirs.sent).toEqual(fragmentDataChannelMessage(2, Buffer.from("on")));
  expect(onPeer).toHaveBeenCalledOnce();
  expect(report).not.toHaveBeenCalled();
});

test("the loss of an open channel is reported once", async () => {
  await join();
  const onPeerLost = vi.fn();
  mesh.onPeerLost(onPeerLost);
  signaling.list("y", "z");
  latest().channel.open();
  for (const { channel } of connections) channel.close();
  expect(onPeerLost.mock.calls).toEqual([["z"]]);
});

test("a device that falls silent is reported but keeps its connection", async () => {
  const onSilence = vi.fn();
  await join({ onSilence });
  signaling.list("z");
  for (const state of ["disconnected", "connected"]) {
    latest().connectionState = state;
    latest().onconnectionstatechange?.();
  }
  expect(onSilence.mock.calls).toEqual([
    ["z", true],
    ["z", false],
  ]);
  expect(connections).toHaveLength(1);
});

test("messages arrive from every channel; an invalid fragment drops the peer", async () => {
  await join();
  signaling.list("z");
  const connection = latest();
  const theirs = connection.bringChannel();
  const [first, second] = fragmentDataChannelMessage(1, new Uint8Array(40_000).fill(5));
  theirs.onmessage?.({ data: second?.buffer });
  connection.channel.onmessage?.({ data: first });
  expect(onMessage).toHaveBeenCalledExactlyOnceWith("z", new Uint8Array(40_000).fill(5));

  theirs.onmessage?.({ data: second?.slice(0, -1) });
  expect(report).toHaveBeenCalledExactlyOnceWith(
    "Peer z sent an invalid data-channel fragment",
    expect.any(Error),
  );
  expect(connection.isClosed).toBe(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(connections).toHaveLength(1);
});

test("a message that is too long is reported and not sent", async () => {
  await join();
  signaling.list("z");
  latest().channel.open();
  expect(mesh.send("z", new Uint8Array(1_048_577))).toBe(false);
  expect(report).toHaveBeenCalledWith("Failed to send to peer z", expect.any(Error));
  mesh.send("z", "next");
  expect(latest().channel.sent).toEqual(fragmentDataChannelMessage(2, Buffer.from("next")));
});

test("drained() resolves when the send buffer has room again", async () => {
  await join();
  signaling.list("z");
  const { channel } = latest();
  channel.open();
  expect(mesh.drained("z")).toBeNull();
  channel.bufferedAmount = 2_000_000;
  const drained = vi.fn();
  void mesh.drained("z")?.then(drained);
  await vi.advanceTimersByTimeAsync(100);
  expect(drained).not.toHaveBeenCalled();
  channel.bufferedAmount = 1000;
  await vi.advanceTimersByTimeAsync(100);
  expect(drained).toHaveBeenCalled();
});

test.each([
  ["a", "is ignored", 0],
  ["z", "is answered", 1],
])("when both offer, the offer of %s %s", async (deviceId, _, answers) => {
  const other = new MemorySignalingProvider(hub);
  const onAnswer = vi.fn();
  other.onAnswer(onAnswer);
  await join();
  await other.connect(
    { accountPublicKey: new Uint8Array(), sign: () => new Uint8Array() },
    deviceId,
  );
  await settle();
  expect(latest().signalingState).toBe("have-local-offer");

  other.sendOffer("m", { type: "offer", sdp: "theirs" });
  other.sendCandidate("m", { candidate: "1", sdpMid: "0", sdpMLineIndex: null });
  other.sendCandidate("m", { candidate: "2", usernameFragment: "u" });
  await settle();
  expect(onAnswer).toHaveBeenCalledTimes(answers);
  expect(latest().candidates).toEqual(
    answers ? [{ candidate: "1", sdpMid: "0" }, { candidate: "2" }] : [],
  );
  // A connection whose offer was rolled back may never gather ICE candidates.
  expect(connections.filter(({ isClosed }) => isClosed)).toHaveLength(answers);
  expect(report).not.toHaveBeenCalled();
  other.close();
});

test("an abandoned negotiation sends nothing more", async () => {
  await join();
  signaling.list("z");
  const connection = latest();
  connection.onnegotiationneeded?.();
  signaling.list();
  connection.onicecandidate?.({ candidate: { candidate: "late" } });
  await settle();
  expect(connection.localDescription).not.toBeNull();
  // Any send would be reported as an error, since the hub does not know the device.
  expect(report).not.toHaveBeenCalled();
});

test("a failed connection is redialled with fresh relays and growing delays", async () => {
  vi.spyOn(Math, "random").mockReturnValue(0.999);
  const relay = { urls: "turn:relay" };
  const refreshIceServers = vi
    .fn()
    .mockResolvedValueOnce([relay])
    .mockRejectedValue(new Error("no relay"));
  await join({ refreshIceServers });
  signaling.list("z");
  latest().fail();
  expect(report).toHaveBeenLastCalledWith("Peer z unreachable; re-dialing in 2s");
  await vi.advanceTimersByTimeAsync(1990);
  expect(connections).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(10);
  expect(connections).toHaveLength(2);
  expect(latest().config).toMatchObject({ iceServers: [relay] });

  latest().fail();
  expect(report).toHaveBeenLastCalledWith("Peer z unreachable; re-dialing in 4s");
  await vi.advanceTimersByTimeAsync(4000);
  expect(report).toHaveBeenCalledWith(
    "TURN credentials unavailable; retrying direct WebRTC",
    expect.any(Error),
  );
  expect(latest().config).toMatchObject({ iceServers: DEFAULT_ICE_SERVERS });

  // A channel that stays open for a minute resets the failure count.
  latest().channel.open();
  await vi.advanceTimersByTimeAsync(60_000);
  for (const seconds of [2, 4, 8, 16, 32, 64, 128]) {
    latest().fail();
    expect(report).toHaveBeenLastCalledWith(`Peer z unreachable; re-dialing in ${seconds}s`);
    await vi.advanceTimersByTimeAsync(seconds * 1000);
  }
  latest().fail();
  expect(report).toHaveBeenLastCalledWith("Peer z repeatedly unreachable; re-dial paused for 15m");
});

test("a new peer list dials at once and cancels redials of devices that left", async () => {
  await join();
  signaling.list("y", "z");
  for (const connection of [...connections]) connection.fail();
  signaling.list("y");
  expect(mesh.getPeers()).toEqual(["y"]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(connections).toHaveLength(3);
});

test("a device that leaves the list keeps an open channel until it closes", async () => {
  await join();
  signaling.list("y", "z");
  const [y, z] = connections as [TestPeerConnection, TestPeerConnection];
  z.channel.open();
  signaling.list();
  expect([y.isClosed, z.isClosed]).toEqual([true, false]);
  z.channel.close();
  expect(z.isClosed).toBe(true);
  expect(mesh.getPeers()).toEqual([]);
});

test("a device that the service cannot find is redialled, whatever characters its id contains", async () => {
  await join();
  signaling.list("mach", "mach_123");
  const message = "The device mach_123 is not connected.";
  signaling.emitError({ zoda: "peer_not_found", message, fatal: false });
  expect(mesh.getPeers()).toEqual(["mach"]);
  expect(report).toHaveBeenLastCalledWith(
    expect.stringMatching(/^Peer mach_123 unreachable; re-dialing in [12]s$/),
  );
  await vi.advanceTimersByTimeAsync(2000);
  expect(mesh.getPeers()).toEqual(["mach", "mach_123"]);
});

test("when signaling is lost, only peers that are already connected remain", async () => {
  await join();
  signaling.list("y", "z");
  connections[1]?.channel.open();
  signaling.emitError({ zoda: "closed", message: "connection closed", fatal: true });
  expect(mesh.getPeers()).toEqual(["z"]);
  expect(report).toHaveBeenCalledWith(
    "Signaling error: closed connection closed",
    expect.anything(),
  );
});

test("a failed start leaves nothing open", async () => {
  const other = new MemorySignalingProvider(hub);
  await other.connect({ accountPublicKey: new Uint8Array(), sign: () => new Uint8Array() }, "z");
  signaling.refusal = new Error("4401: unauthorized");
  await expect(join()).rejects.toThrow("4401: unauthorized");
  expect(signaling.isClosed).toBe(true);
  expect(connections.map(({ isClosed }) => isClosed)).toEqual([true]);
  signaling.list("y");
  expect(connections).toHaveLength(1);
  other.close();
});

test("a runtime without WebRTC gets a clear error", async () => {
  vi.stubGlobal("RTCPeerConnection", undefined);
  await expect(join()).rejects.toThrow(/^WebRTC is not available in this runtime\./);
});

test("closing ends the peers, the signaling connection and pending redials", async () => {
  await join();
  signaling.list("y", "z");
  connections[0]?.fail();
  mesh.close();
  expect(connections.every(({ isClosed }) => isClosed)).toBe(true);
  expect(signaling.isClosed).toBe(true);
  expect(vi.getTimerCount()).toBe(0);
});
