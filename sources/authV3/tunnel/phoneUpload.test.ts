/** Uploads through the whole tunnel over a slow channel that behaves as the phone's library does. */
import { createHash, randomBytes } from "node:crypto";
import { MemorySignalingHub, MemorySignalingProvider } from "@zanvo/signaling";
import {
  DataChannelMessageReassembler,
  fragmentDataChannelMessage,
} from "@zanvo/zoda/host/multiDevice/dataChannelMessageFraming";
import { createPeerMesh } from "@zanvo/zoda/host/multiDevice/peerMesh";
import { createTunnelTransportForChannel } from "@zanvo/zoda/host/multiDevice/tunnelTransport";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import { installWebrtcGlobals } from "@zanvo/zoda/platform/webrtc/index.native";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  createComputerChannel,
  createExchangeKeyPair,
} from "../../../dev/platform/pairedComputerChannel";
import { createExchanges } from "../../../dev/platform/pairedComputerExchanges";
import { pairedBinding } from "../nativeExactPeerTunnel";
import { createProtectedTunnelClient } from "../protectedTunnelChannel";
import { decodeKey } from "./nativeExactPeerTunnelMachine";

const MEBIBYTE = 1_048_576;
const NATIVE_QUEUE_BYTES = 16 * MEBIBYTE;

/** Discards what does not fit its queue, and reports the bytes sent as `bufferedAmount`. */
class LibraryChannel extends EventTarget {
  readyState = "open";
  bufferedAmountLowThreshold = 0;
  onopen = (): void => undefined;
  onmessage = (_event: { data: Uint8Array }): void => undefined;
  peakQueuedBytes = 0;
  private queuedBytes = 0;
  private sentBytes = 0;
  private readonly queue: Uint8Array[] = [];

  get bufferedAmount(): number {
    return this.sentBytes;
  }

  send(fragment: Uint8Array): void {
    if (this.queuedBytes + fragment.length > NATIVE_QUEUE_BYTES) return;
    this.queue.push(fragment);
    this.queuedBytes += fragment.length;
    this.peakQueuedBytes = Math.max(this.peakQueuedBytes, this.queuedBytes);
  }

  /** Takes the fragments that leave the phone next. */
  transmit(count: number): Uint8Array[] {
    const fragments = this.queue.splice(0, count);
    this.sentBytes = fragments.reduce((sum, { length }) => sum + length, 0);
    this.queuedBytes -= this.sentBytes;
    if (this.sentBytes < this.bufferedAmountLowThreshold) {
      this.dispatchEvent(new Event("bufferedamountlow"));
    }
    return fragments;
  }

  close(): void {}
}

const channel = new LibraryChannel();
const hub = new MemorySignalingHub();

vi.mock("react-native-webrtc", () => ({
  RTCPeerConnection: class extends EventTarget {
    createDataChannel() {
      return channel;
    }
    close() {}
  },
  RTCSessionDescription: class {},
  RTCIceCandidate: class {},
}));
vi.mock("@zanvo/signaling", async (load) => ({
  ...(await load<typeof import("@zanvo/signaling")>()),
  createSignalingProvider: () => new MemorySignalingProvider(hub),
}));

const digestOf = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

/** Opens a tunnel to a computer that responds to every request with the digest of its body. */
async function openTunnel() {
  const [phoneKeys, machineKeys] = [createExchangeKeyPair(), createExchangeKeyPair()];
  const computer = createComputerChannel({
    roomId: "room",
    machineId: "machine",
    exchangeKeys: machineKeys,
    clientDeviceId: "phone",
    clientExchangePublicKey: () => phoneKeys.publicKey,
    send(message) {
      for (const data of fragmentDataChannelMessage(1, message)) channel.onmessage({ data });
    },
    onFrame: (frame) => exchanges.receive(frame),
  });
  const exchanges = createExchanges({
    services: [
      {
        fetch: async (request) =>
          new Response(digestOf(new Uint8Array(await request.arrayBuffer()))),
      },
    ],
    serverUrl: "http://machine",
    send: computer.send,
    drained: async () => undefined,
  });
  const reassembler = new DataChannelMessageReassembler();
  const transmit = (): void => {
    for (const fragment of channel.transmit(4)) {
      const message = reassembler.accept(fragment);
      if (message) computer.receive(message);
    }
  };

  installWebrtcGlobals();
  const signalingAuth = { ticket: "", createProof: () => "" };
  await new MemorySignalingProvider(hub).connect(signalingAuth, "machine");
  const peerMesh = await createPeerMesh({ deviceId: "phone", signalingAuth });
  channel.onopen();
  const client = await createProtectedTunnelClient({
    peerMesh,
    machineDeviceId: "machine",
    binding: pairedBinding("phone", "machine", "room"),
    clientExchangePrivateKey: decodeKey(phoneKeys.privateKey),
    machineExchangePublicKey: decodeKey(machineKeys.publicKey),
  });
  await vi.waitFor(() => {
    transmit();
    expect(client.isAuthenticated).toBe(true);
  });

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  // About 3 Mbit/s.
  setInterval(transmit, 300);
  return createTunnelTransportForChannel(client);
}

test("a large upload arrives whole and lets other requests through", {
  timeout: 120_000,
}, async () => {
  await cryptoReady();
  vi.spyOn(console, "info").mockReturnValue(undefined);
  const transport = await openTunnel();
  const post = (body: Uint8Array<ArrayBuffer>) => {
    const onSettled = vi.fn();
    transport
      .fetch("/", { method: "POST", body })
      .then((response) => response.text())
      .then(onSettled, onSettled);
    return onSettled;
  };

  const file = randomBytes(17 * MEBIBYTE);
  const upload = post(file);
  await vi.advanceTimersByTimeAsync(1000);
  const message = randomBytes(100);
  const messageRequest = post(message);
  await vi.advanceTimersByTimeAsync(5000);
  expect(messageRequest).toHaveBeenCalledWith(digestOf(message));

  // The upload takes longer than the idle limit of a request.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(upload).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(upload).toHaveBeenCalledWith(digestOf(file));
  expect(channel.peakQueuedBytes).toBeLessThan(2 * MEBIBYTE);
});
