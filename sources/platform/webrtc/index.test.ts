/*
 * Checks that the installed peer connection corrects `bufferedAmount` on both kinds of data
 * channel: those it creates and those the peer opens. The phone's library is mocked, with a
 * channel that reports only what left since its last report.
 */
import { expect, test, vi } from "vitest";
import { installWebrtcGlobals } from "./index.native";

/** Reports as the phone's library does: how much left since the previous report. */
class LibraryChannel extends EventTarget {
  bufferedAmountLowThreshold = 0;
  private reported = 0;
  get bufferedAmount(): number {
    return this.reported;
  }
  send(_message: unknown): void {}
  reportSent(bytes: number): void {
    this.reported = bytes;
    if (bytes < this.bufferedAmountLowThreshold) this.dispatchEvent(new Event("bufferedamountlow"));
  }
}

/**
 * Vitest moves `vi.mock` above the imports, so the function its factory uses must be hoisted too.
 */
const libraryChannel = vi.hoisted(() => vi.fn());

vi.mock("react-native-webrtc", () => ({
  RTCPeerConnection: class extends EventTarget {
    createDataChannel() {
      return libraryChannel();
    }
  },
  RTCSessionDescription: class {},
  RTCIceCandidate: class {},
}));

test.each<[string, (connection: RTCPeerConnection, channel: LibraryChannel) => void]>([
  [
    "created",
    (connection, channel) => {
      libraryChannel.mockReturnValueOnce(channel);
      connection.createDataChannel("tunnel");
    },
  ],
  [
    "received",
    (connection, channel) =>
      connection.dispatchEvent(Object.assign(new Event("datachannel"), { channel })),
  ],
])("on the phone, bufferedAmount of a %s channel counts the unsent bytes", (_name, open) => {
  installWebrtcGlobals();
  const channel = new LibraryChannel();
  open(new RTCPeerConnection(), channel);
  channel.send(new Uint8Array(1000));
  channel.send("é");
  // The array has 1000 bytes and "é" takes two in UTF-8, which gives 1002. Two reports of 400 then
  // leave 202.
  expect(channel.bufferedAmount).toBe(1002);
  channel.reportSent(400);
  channel.reportSent(400);
  expect(channel.bufferedAmount).toBe(202);
});
