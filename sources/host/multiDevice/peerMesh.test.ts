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

/** The signaling service as one device sees it. */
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

  tellError(error: SignalingError): void {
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
let mesh: PeerMesh;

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

test("a peer is told once, as soon as it can be sent to", async () => {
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

test("messages of all channels arrive; a bad fragment ends the peer", async () => {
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

test("a sender of much data hears when there is room", async () => {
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
  // An offer that is taken back leaves a connection that may never look for a way.
  expect(connections.filter(({ isClosed }) => isClosed)).toHaveLength(answers);
  expect(report).not.toHaveBeenCalled();
  other.close();
});

test("a negotiation that was given up says no more", async () => {
  await join();
  signaling.list("z");
  const connection = latest();
  connection.onnegotiationneeded?.();
  signaling.list();
  connection.onicecandidate?.({ candidate: { candidate: "late" } });
  await settle();
  expect(connection.localDescription).not.toBeNull();
  // Anything sent would come back, since the hub does not know the device.
  expect(report).not.toHaveBeenCalled();
});

test("a failed connection is dialled again with fresh relays, ever later", async () => {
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

  // A channel that has stayed open for a minute starts the count again.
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

test("a new list dials at once, and nobody who has left", async () => {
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

test("a device that the service misses is dialled again, whatever its id is made of", async () => {
  await join();
  signaling.list("mach", "mach_123");
  const message = "The device mach_123 is not connected.";
  signaling.tellError({ zoda: "peer_not_found", message, fatal: false });
  expect(mesh.getPeers()).toEqual(["mach"]);
  expect(report).toHaveBeenLastCalledWith(
    expect.stringMatching(/^Peer mach_123 unreachable; re-dialing in [12]s$/),
  );
  await vi.advanceTimersByTimeAsync(2000);
  expect(mesh.getPeers()).toEqual(["mach", "mach_123"]);
});

test("without the service, only peers that are connected already remain", async () => {
  await join();
  signaling.list("y", "z");
  connections[1]?.channel.open();
  signaling.tellError({ zoda: "closed", message: "connection closed", fatal: true });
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

test("a runtime without WebRTC is told so", async () => {
  vi.stubGlobal("RTCPeerConnection", undefined);
  await expect(join()).rejects.toThrow(/^WebRTC is not available in this runtime\./);
});

test("closing ends the peers, the service and what was to come", async () => {
  await join();
  signaling.list("y", "z");
  connections[0]?.fail();
  mesh.close();
  expect(connections.every(({ isClosed }) => isClosed)).toBe(true);
  expect(signaling.isClosed).toBe(true);
  expect(vi.getTimerCount()).toBe(0);
});
