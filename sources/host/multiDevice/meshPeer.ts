import type { IceServer, SignalingCandidate, SignalingProvider } from "@zanvo/signaling";
import { delay } from "@zanvo/zoda/lib/abort";
import {
  DataChannelMessageReassembler,
  fragmentDataChannelMessage,
} from "./dataChannelMessageFraming";
import { type ChannelMessage, messageBytes } from "./messageBytes";
import { TUNNEL_CHANNEL_LABEL } from "./tunnelFrames";

const MAX_MESSAGE_ID = 0xffffffff;

/** A browser's data channel rejects all sends once 16 MiB are buffered, so stay well below that. */
const MAX_UNSENT_BYTES = 1_048_576;
const UNSENT_CHECK_MS = 10;

export interface WebRtcClasses {
  readonly RTCPeerConnection: typeof RTCPeerConnection;
  readonly RTCSessionDescription: typeof RTCSessionDescription;
  readonly RTCIceCandidate: typeof RTCIceCandidate;
}

export interface MeshPeerOptions {
  readonly webrtc: WebRtcClasses;
  readonly deviceId: string;
  readonly iceServers: readonly IceServer[];
  readonly signaling: Pick<SignalingProvider, "sendOffer" | "sendAnswer" | "sendCandidate">;
  readonly report: (message: string, error?: unknown) => void;
  /** Called when the channel that this side sends on has opened. */
  readonly onOpen: () => void;
  readonly onClose: () => void;
  readonly onMessage: (message: Uint8Array<ArrayBuffer>) => void;
  readonly onInvalidFragment: (error: unknown) => void;
  readonly onConnectionFailed: () => void;
  /** The device is silent, which can pass or end in a failure; false once it is heard again. */
  readonly onSilence: (isSilent: boolean) => void;
}

export function peerConnectionConfig(iceServers: readonly IceServer[]) {
  return {
    // Copy each entry, because the phone's WebRTC library mutates them.
    iceServers: iceServers.map((server) => ({ ...server })),
    continualGatheringPolicy: "gather_continually",
  };
}

/** One peer connection with its data channel. */
export class MeshPeer {
  private readonly pc: RTCPeerConnection;
  private readonly ownChannel: RTCDataChannel;
  /** The channel that this side currently sends on. */
  private channel: RTCDataChannel | null;
  /** On the phone, a closed connection still finishes pending operations and fires events. */
  private closed = false;

  private makingOffer = false;
  private ignoreOffer = false;
  private isAnswerer = false;
  private pendingCandidates: SignalingCandidate[] = [];

  private room: Promise<void> | null = null;
  private wireMessageSequence = 0;
  private readonly wireMessageReassembler = new DataChannelMessageReassembler();

  readonly deviceId: string;

  constructor(private readonly options: MeshPeerOptions) {
    this.deviceId = options.deviceId;
    const { webrtc, deviceId, signaling, iceServers } = options;
    const pc = new webrtc.RTCPeerConnection(peerConnectionConfig(iceServers));
    this.pc = pc;
    pc.onnegotiationneeded = () => {
      // Our answer also negotiates our own channel, so no offer is needed after it. On the phone
      // this event may fire late.
      if (!this.isAnswerer) void this.makeOffer();
    };
    pc.onicecandidate = ({ candidate }) => {
      if (!candidate || this.closed) return;
      const { sdpMid, sdpMLineIndex, usernameFragment } = candidate;
      signaling.sendCandidate(deviceId, {
        candidate: candidate.candidate,
        sdpMid,
        sdpMLineIndex,
        usernameFragment,
      });
    };
    pc.onconnectionstatechange = () => {
      const { connectionState } = pc;
      if (connectionState === "failed") options.onConnectionFailed();
      if (connectionState === "disconnected") options.onSilence(true);
      if (connectionState === "connected") options.onSilence(false);
    };
    pc.ondatachannel = ({ channel }) => this.handleRemoteChannel(channel);
    this.ownChannel = pc.createDataChannel(TUNNEL_CHANNEL_LABEL, { ordered: true });
    this.channel = this.ownChannel;
    this.listenTo(this.ownChannel);
  }

  get isOpen(): boolean {
    return this.channel?.readyState === "open";
  }

  /** Returns false when the channel is not open or sending threw. */
  sendOnChannel(data: ChannelMessage): boolean {
    const { channel } = this;
    if (channel?.readyState !== "open") return false;
    try {
      const bytes = messageBytes(data);
      this.wireMessageSequence =
        this.wireMessageSequence === MAX_MESSAGE_ID ? 1 : this.wireMessageSequence + 1;
      for (const fragment of fragmentDataChannelMessage(this.wireMessageSequence, bytes)) {
        channel.send(fragment);
      }
      return true;
    } catch (error) {
      this.options.report(`Failed to send to peer ${this.deviceId}`, error);
      return false;
    }
  }

  /** Resolves when the send buffer has room; returns null if it already has. */
  drained(): Promise<void> | null {
    if (this.hasRoom()) return null;
    // Senders share one wait. With a timer each, the first would refill the buffer before the
    // others look, and a large upload would block every other request body until it ends.
    this.room ??= this.waitForRoom();
    return this.room;
  }

  /** True while our own offer is being made or awaits its answer. */
  get isOffering(): boolean {
    return this.makingOffer || this.pc.signalingState !== "stable";
  }

  /** Ignores the peer's offer in favour of ours. Errors from its candidates are then expected. */
  refuseOffer(): void {
    this.ignoreOffer = true;
  }

  async handleOffer(sdp: string): Promise<void> {
    this.ignoreOffer = false;
    this.isAnswerer = true;
    await this.attempt("Failed to handle offer from peer", async () => {
      await this.setRemoteDescription("offer", sdp);
      await this.pc.setLocalDescription();
      const answer = this.pc.localDescription;
      if (answer && !this.closed) {
        this.options.signaling.sendAnswer(this.deviceId, { type: "answer", sdp: answer.sdp });
      }
    });
  }

  async handleAnswer(sdp: string): Promise<void> {
    await this.attempt("Failed to handle answer from peer", () =>
      this.setRemoteDescription("answer", sdp),
    );
  }

  async handleCandidate(candidate: SignalingCandidate): Promise<void> {
    if (!this.pc.remoteDescription) {
      this.pendingCandidates.push(candidate);
      return;
    }
    try {
      await this.addCandidate(candidate);
    } catch (error) {
      if (this.ignoreOffer || this.closed) return;
      const line = JSON.stringify(candidate.candidate);
      this.options.report(
        `Failed to add ICE candidate from peer ${this.deviceId} (candidate=${line})`,
        error,
      );
    }
  }

  close(): void {
    this.closed = true;
    this.wireMessageReassembler.clear();
    for (const part of [this.channel, this.pc]) {
      try {
        part?.close();
      } catch {
        // It is already closed.
      }
    }
    this.channel = null;
  }

  private async makeOffer(): Promise<void> {
    this.makingOffer = true;
    await this.attempt("Negotiation failed with peer", async () => {
      await this.pc.setLocalDescription();
      const offer = this.pc.localDescription;
      if (offer && !this.closed) {
        this.options.signaling.sendOffer(this.deviceId, { type: "offer", sdp: offer.sdp });
      }
    });
    this.makingOffer = false;
  }

  private async setRemoteDescription(type: "offer" | "answer", sdp: string): Promise<void> {
    const { RTCSessionDescription } = this.options.webrtc;
    await this.pc.setRemoteDescription(new RTCSessionDescription({ type, sdp }));
    await this.flushPendingCandidates();
  }

  private async flushPendingCandidates(): Promise<void> {
    const candidates = this.pendingCandidates;
    this.pendingCandidates = [];
    for (const candidate of candidates) {
      await this.attempt("Failed to apply buffered ICE candidate from", () =>
        this.addCandidate(candidate),
      );
    }
  }

  private async addCandidate({ candidate, sdpMid, sdpMLineIndex }: SignalingCandidate) {
    const { RTCIceCandidate } = this.options.webrtc;
    await this.pc.addIceCandidate(
      new RTCIceCandidate({
        candidate,
        ...(sdpMid != null && { sdpMid }),
        ...(sdpMLineIndex != null && { sdpMLineIndex }),
      }),
    );
  }

  /**
   * Handles the peer's channel. When both sides created one, each switches to the other's once it
   * is open.
   */
  private handleRemoteChannel(channel: RTCDataChannel): void {
    this.listenTo(channel);
    // Some platforms deliver the channel already open and never fire `open`.
    if (channel.readyState === "open") this.channelOpened(channel);
  }

  private listenTo(channel: RTCDataChannel): void {
    channel.binaryType = "arraybuffer";
    channel.onopen = () => this.channelOpened(channel);
    channel.onclose = () => {
      if (this.closed || this.channel !== channel) return;
      this.channel = null;
      this.options.onClose();
    };
    channel.onmessage = ({ data }) => this.receive(data);
  }

  private channelOpened(channel: RTCDataChannel): void {
    if (this.closed) return;
    if (channel !== this.ownChannel) this.channel = channel;
    if (this.isOpen) this.options.onOpen();
  }

  private receive(data: unknown): void {
    if (this.closed) return;
    let message: Uint8Array<ArrayBuffer> | undefined;
    try {
      message = this.wireMessageReassembler.accept(messageBytes(data));
    } catch (error) {
      this.options.onInvalidFragment(error);
      return;
    }
    if (message) this.options.onMessage(message);
  }

  private hasRoom(): boolean {
    return !this.isOpen || (this.channel?.bufferedAmount ?? 0) < MAX_UNSENT_BYTES;
  }

  private async waitForRoom(): Promise<void> {
    while (!this.hasRoom()) await delay(UNSENT_CHECK_MS);
    this.room = null;
  }

  /** Runs a step and reports its error, unless the peer was closed in the meantime. */
  private async attempt(failure: string, step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      if (!this.closed) this.options.report(`${failure} ${this.deviceId}`, error);
    }
  }
}
