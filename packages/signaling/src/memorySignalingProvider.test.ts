/*
 * Runs two memory providers through one hub to check peer lists, routing and the error for an
 * absent peer, then checks the provider factory.
 */
import { expect, it, vi } from "vitest";
import { createSignalingProvider, MemorySignalingHub, MemorySignalingProvider } from "./index";

/**
 * The memory provider ignores its auth, so this only satisfies the type.
 */
const auth = { ticket: "", createProof: () => "" };

it("connects the devices of one hub", async () => {
  const hub = new MemorySignalingHub();
  const phone = new MemorySignalingProvider(hub);
  const machine = new MemorySignalingProvider(hub);
  const answers = vi.fn();
  const errors = vi.fn();
  phone.onError(errors);
  machine.onAnswer(answers);

  await phone.connect(auth, "phone");
  await machine.connect(auth, "machine");
  // Both joins can fall in the same millisecond; the sort is stable, so insertion order then
  // decides.
  expect(phone.getPeers().map(({ deviceId }) => deviceId)).toEqual(["phone", "machine"]);
  expect(phone.getPeers()).toEqual(machine.getPeers());

  phone.sendAnswer("machine", { type: "answer", sdp: "v=0" });
  expect(answers).toHaveBeenCalledWith({ from: "phone", sdp: { type: "answer", sdp: "v=0" } });

  machine.close();
  expect(phone.getPeers()).toHaveLength(1);
  // The machine has left, so the error goes to the sender, with the missing device id as its
  // message.
  phone.sendOffer("machine", { type: "offer", sdp: "v=0" });
  expect(errors).toHaveBeenCalledWith({ zoda: "peer_not_found", message: "machine", fatal: false });
});

it("creates the known kinds of provider and rejects others", () => {
  expect(createSignalingProvider({ kind: "memory" })).toBeInstanceOf(MemorySignalingProvider);
  expect(() => createSignalingProvider({ kind: "pigeon" })).toThrow(
    "unknown signaling provider kind: pigeon",
  );
});
