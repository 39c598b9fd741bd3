import type { SignalingCandidate } from "@zanvo/signaling";
import {
  DataChannelMessageReassembler,
  fragmentDataChannelMessage,
} from "@zanvo/zoda/host/multiDevice/dataChannelMessageFraming";
import { type RTCDataChannel, RTCPeerConnection } from "werift";

const LOOPBACK = "127.0.0.1";
const MAX_UNSENT_BYTES = 1_048_576;

/** A peer connection of this process that stays on the loopback address. */
export class LoopbackConnection extends RTCPeerConnection {
  constructor() {
    super({
      iceServers: [],
      iceUseIpv6: false,
      iceAdditionalHostAddresses: [LOOPBACK],
      iceFilterCandidatePair: ({ localCandidate, remoteCandidate }) =>
        localCandidate.host === LOOPBACK && remoteCandidate.host === LOOPBACK,
    });
    // Without servers, the library asks a public one for this host's address, and waits 5 s for it on
    // a host that is offline. The signaling state changes just before that.
    this.signalingStateChange.subscribe(() => {
      for (const transport of this.iceTransports) delete transport.connection.stunServer;
    });
  }
}

/** Returns what to send instead of the bytes: nothing, duplicates or forgeries. */
type Change = (bytes: Uint8Array) => readonly Uint8Array[];

/** How a test tampers with the data sent to the phone. */
export interface Tampering {
  readonly messages?: Change;
  /** Applies to a message's fragments on the data channel. */
  readonly fragments?: Change;
}

export interface LinkOptions {
  readonly onOpen: () => void;
  readonly onMessage: (message: Uint8Array) => void;
  readonly sendCandidate: (candidate: SignalingCandidate) => void;
  readonly tampering: () => Tampering;
}

/** The computer's end of a phone's peer connection. It uses only the loopback address. */
export interface Link {
  /** Takes the phone's SDP offer and returns the SDP answer. */
  accept(offer: string): Promise<string>;
  addCandidate(candidate: SignalingCandidate): void;
  readonly isOpen: boolean;
  /** Throws if the phone is not connected. */
  send(message: Uint8Array): void;
  drained(): Promise<void>;
  close(): void;
}

export function createLink(options: LinkOptions): Link {
  const connection = new LoopbackConnection();
  const reassembler = new DataChannelMessageReassembler();
  let channel: RTCDataChannel | undefined;
  let lastMessageId = 0;

  connection.onicecandidate = ({ candidate }) => {
    if (candidate?.candidate.includes(LOOPBACK)) options.sendCandidate(candidate);
  };
  connection.ondatachannel = (event) => {
    channel = event.channel;
    channel.onmessage = ({ data }) => {
      try {
        const message = reassembler.accept(Buffer.from(data));
        if (message) options.onMessage(message);
      } catch (error) {
        console.warn(`[paired computer] ${(error as Error).message}`);
      }
    };
    options.onOpen();
  };

  return {
    async accept(offer) {
      await connection.setRemoteDescription({ type: "offer", sdp: offer });
      await connection.setLocalDescription();
      const answer = connection.localDescription?.sdp ?? "";
      return answer.replace(/^a=candidate:.*\r\n/gm, (line) =>
        line.includes(LOOPBACK) ? line : "",
      );
    },
    addCandidate({ candidate, sdpMid, sdpMLineIndex }) {
      // After a cut, a phone may send the first candidates of its next connection before its offer.
      if (connection.connectionState === "closed") return;
      void connection.addIceCandidate({ candidate, sdpMid, sdpMLineIndex }).catch(console.warn);
    },
    get isOpen() {
      return channel?.readyState === "open";
    },
    send(message) {
      if (channel?.readyState !== "open") throw new Error("The phone is not connected.");
      const { messages = keep, fragments = keep } = options.tampering();
      for (const sent of messages(message)) {
        lastMessageId += 1;
        for (const fragment of fragmentDataChannelMessage(lastMessageId, sent)) {
          for (const piece of fragments(fragment)) channel.send(Buffer.from(piece));
        }
      }
    },
    async drained() {
      while (channel?.readyState === "open" && channel.bufferedAmount > MAX_UNSENT_BYTES) {
        await new Promise((resolve) => setTimeout(resolve, 1));
      }
    },
    close() {
      void connection.close();
    },
  };
}

function keep(bytes: Uint8Array): readonly Uint8Array[] {
  return [bytes];
}
