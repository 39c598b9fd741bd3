/*
 * Forwards requests and event streams to a peer channel, but only while the channel's security
 * record matches this server and has not expired. The constructor checks the record once, and both
 * sending methods check it again before they touch the channel, so a channel that expires in use
 * stops accepting new work. The base class holds the open state and tracks the outcome of each
 * call.
 */
import { isFilledText } from "@zanvo/zoda/lib/records";
import {
  AUTH_V3_BROKER_PROTOCOL_VERSION,
  BrokerConnection,
  type BrokerEventStream,
  type BrokerStreamListener,
  type BrokerTransport,
} from "./brokerTransport";

/**
 * Compared as an exact string, so a channel that reports any other protection is refused.
 */
const FRAME_PROTECTION = "xchacha20-poly1305-hkdf-sha256-v1";

/** What binds a channel to exactly one peer of one server. */
export interface BrokerChannelSecurity {
  readonly protocolVersion: number;
  readonly frameProtection: string;
  readonly serverIdentity: string;
  readonly roomId: string;
  readonly ticketId: string;
  readonly sourcePeerId: string;
  readonly targetPeerId: string;
  readonly frameKeyId: string;
  /**
   * Milliseconds on the same clock as `now`. The binding has already ended when the two are equal.
   */
  readonly expiresAtMs: number;
}

export interface ExactPeerBrokerChannel
  extends Pick<BrokerTransport, "request" | "openEventStream" | "close"> {
  /**
   * Optional in the type only: the constructor throws for a channel that has none.
   */
  readonly security?: BrokerChannelSecurity;
}

/** Reaches the account server over a protected peer channel, whose binding it checks at every use. */
export class WebRtcBrokerTransport extends BrokerConnection implements BrokerTransport {
  constructor(
    serverIdentity: string,
    private readonly channel: ExactPeerBrokerChannel,
    private readonly now: () => number = Date.now,
  ) {
    super("webrtc", serverIdentity, "connected");
    // Must follow super, because the channel and the clock become fields only after it returns.
    this.assertBinding();
  }

  async request(path: string, init?: RequestInit): Promise<Response> {
    this.assertUsable(path);
    return this.trackConnection(() => this.channel.request(path, init));
  }

  async openEventStream(
    path: string,
    init: RequestInit | undefined,
    listener: BrokerStreamListener,
  ): Promise<BrokerEventStream> {
    this.assertUsable(path);
    return this.trackConnection(() => this.channel.openEventStream(path, init, listener));
  }

  override close(): void {
    super.close();
    this.channel.close();
  }

  private assertUsable(path: string): void {
    this.assertOpen();
    // A path such as "//other/x" begins with a slash too, but a URL parser would read "other" as
    // the host.
    if (!path.startsWith("/") || path.startsWith("//"))
      throw new Error("WebRTC broker requests require a server-relative path.");
    this.assertBinding();
  }

  private assertBinding(): void {
    const { security } = this.channel;
    // Without a security record the first comparison is already false, so the later ones can read
    // its fields directly.
    const isValid =
      security?.protocolVersion === AUTH_V3_BROKER_PROTOCOL_VERSION &&
      security.frameProtection === FRAME_PROTECTION &&
      security.serverIdentity === this.serverIdentity &&
      [
        security.roomId,
        security.ticketId,
        security.sourcePeerId,
        security.targetPeerId,
        security.frameKeyId,
      ].every(isFilledText) &&
      security.sourcePeerId !== security.targetPeerId &&
      Number.isSafeInteger(security.expiresAtMs) &&
      security.expiresAtMs > this.now();
    if (!isValid)
      throw new Error(
        "WebRTC broker channel is not protected by a valid Auth V3 exact-peer binding.",
      );
  }
}
