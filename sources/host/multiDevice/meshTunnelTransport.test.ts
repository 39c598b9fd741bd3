/*
 * Runs createTunnelTransport and resolveDaemonPeer against an in-memory mesh whose state lives in
 * module variables. A test sets the listed peers, emits announcements and messages, and reads what
 * was sent as parsed frames. Being listed and being announced are separate steps here, because the
 * transport needs both before it sends. Timers are fake, so the 20-second limit passes without
 * real waiting.
 */
import type { SignalingPeer } from "@zanvo/signaling";
import { createListeners } from "@zanvo/zoda/lib/store";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTunnelTransport, resolveDaemonPeer, type TunnelMesh } from "./meshTunnelTransport";
import type { PeerChannelHandle } from "./peerMesh";
import { parseFrame, serializeFrame, type TunnelFrame } from "./tunnelFrames";

/**
 * The defaults meet every condition of resolveDaemonPeer, so a case that overrides one field shows
 * the effect of that field alone.
 */
const machine = (deviceId: string, changes: Partial<SignalingPeer> = {}): SignalingPeer => ({
  deviceId,
  peerKind: "machine",
  machineId: `machine of ${deviceId}`,
  protocolVersion: 3,
  capabilities: ["zoda-server-tunnel"],
  ...changes,
});

let peers: SignalingPeer[] = [];
let sent: [string, TunnelFrame | null][] = [];
let announcements = createListeners<[string, PeerChannelHandle]>();
let messages = createListeners<[string, Uint8Array<ArrayBuffer>]>();
const announce = (deviceId: string): void =>
  announcements.emit(deviceId, { send: () => undefined, close: () => undefined });

/** Another program's mesh, with no more than a tunnel needs. */
const mesh: TunnelMesh = {
  // The mesh reads these variables at call time, so it follows the fresh listeners and arrays that
  // beforeEach assigns.
  onPeer: (listener) => announcements.subscribe(listener),
  onMessage: (listener) => messages.subscribe(listener),
  send(deviceId, data): void {
    sent.push([deviceId, parseFrame(data)]);
  },
  getPeers: () => peers.map(({ deviceId }) => deviceId),
  getPeerInfo: () => peers,
};

beforeEach(() => {
  vi.useFakeTimers();
  [peers, sent] = [[], []];
  announcements = createListeners();
  messages = createListeners();
});
afterEach(() => vi.useRealTimers());

test.each([
  ["the only machine", [machine("a"), { deviceId: "phone" }], undefined, "a"],
  ["neither of two", [machine("a"), machine("b")], undefined, null],
  ["the one of that id", [machine("a"), machine("b")], "machine of b", "b"],
  ["the one of that device id", [machine("a"), machine("b")], "b", "b"],
  ["none of another version", [machine("a", { protocolVersion: 4 })], undefined, null],
  ["none without the tunnel", [machine("a", { capabilities: undefined })], undefined, null],
])("resolves the machine peer: %s", (_, listed, machineId, found) => {
  peers = listed;
  expect(resolveDaemonPeer(mesh, machineId)).toBe(found);
});

test("requests go to the current machine peer", async () => {
  const transport = createTunnelTransport(mesh);
  peers = [machine("a")];
  const first = transport.fetch("/1");
  await vi.advanceTimersByTimeAsync(1000);
  // The machine is listed but not yet announced, so the request is still waiting.
  expect(sent).toEqual([]);
  announce("a");
  await vi.waitFor(() => expect(sent).toMatchObject([["a", { t: "req", path: "/1" }]]));

  // Only a response from the machine itself is accepted.
  const id = sent[0]?.[1]?.id ?? "";
  const answer = (status: number) => serializeFrame({ t: "res", id, status, headers: {} });
  // This frame carries the right request id but the wrong sender. If it were accepted, the status
  // below would be 500 instead of 204.
  messages.emit("b", answer(500));
  messages.emit("a", answer(204));
  expect((await first).status).toBe(204);

  const unanswered = transport.fetch("/2");
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  peers = [machine("b")];
  announce("b");
  // Announcing b does not by itself end the request to a. The next request looks up the machine,
  // finds b, and disposes the client bound to a, which rejects the unanswered one.
  void transport.fetch("/3");
  await expect(unanswered).rejects.toThrow("Tunnel peer changed.");
  await vi.waitFor(() => expect(sent[2]).toMatchObject(["b", { path: "/3" }]));
});

test("times out when no machine connects", async () => {
  for (const [machineId, message] of [
    ["m", "Machine peer m did not connect within 20000ms."],
    [undefined, "No daemon peer connected within 20000ms."],
  ] as const) {
    const waiting = createTunnelTransport(mesh, { machineId }).fetch("/");
    // The rejection happens while the timers advance, before the assertion below attaches its
    // handler. Without this one it would count as unhandled.
    waiting.catch(() => undefined);
    await vi.advanceTimersByTimeAsync(20_000);
    await expect(waiting).rejects.toThrow(message);
  }

  const transport = createTunnelTransport(mesh);
  const waiting = transport.fetch("/");
  // No timer advances here, so the rejection comes from closing and not from the time limit.
  transport.close();
  await expect(waiting).rejects.toThrow("Tunnel transport closed.");
  await expect(transport.fetch("/")).rejects.toThrow("Tunnel transport closed.");
});
