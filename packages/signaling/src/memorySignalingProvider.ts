/*
 * Connects devices within one process, without a network. Providers that share a hub join it under
 * a device id, and joining or leaving sends the full peer list to those in the room. Offers,
 * answers and candidates are delivered by emitting on the target provider's own events, without
 * serialization. Connecting sets the device id that sending and closing rely on.
 */
import type {
  PeerIdentity,
  SignalingCandidate,
  SignalingDescription,
  SignalingPeer,
} from "./signalingProtocol";
import { type SignalingAuth, SignalingEvents, type SignalingProvider } from "./signalingProvider";

export interface MemorySignalingHubEntry {
  readonly deviceId: string;
  readonly joinedAt: number;
  readonly identity: PeerIdentity;
  readonly provider: MemorySignalingProvider;
}

/** An in-process signaling room. */
export class MemorySignalingHub {
  private readonly entries = new Map<string, MemorySignalingHubEntry>();

  join(provider: MemorySignalingProvider, deviceId: string, identity: PeerIdentity): void {
    // A second join with the same device id replaces the first entry, so that id then routes to
    // the new provider.
    this.entries.set(deviceId, { deviceId, joinedAt: Date.now(), identity, provider });
    this.broadcastPeers();
  }

  leave(deviceId: string): void {
    // An unknown id changes nothing, so no list is sent.
    if (this.entries.delete(deviceId)) this.broadcastPeers();
  }

  /** The devices in the room, earliest first. */
  peers(): SignalingPeer[] {
    return [...this.entries.values()]
      .sort((first, second) => first.joinedAt - second.joinedAt)
      .map(({ deviceId, joinedAt, identity }) => ({ ...identity, deviceId, joinedAt }));
  }

  /** Returns false when the device is not in the room. */
  route(deviceId: string, deliver: (provider: MemorySignalingProvider) => void): boolean {
    const entry = this.entries.get(deviceId);
    if (!entry) return false;
    deliver(entry.provider);
    return true;
  }

  broadcastPeers(): void {
    const peers = this.peers();
    // Iterates over a copy, because a listener may join or leave while the lists are being
    // delivered, which would alter the live map.
    for (const { provider } of [...this.entries.values()]) provider._deliverPeers(peers);
  }
}

export class MemorySignalingProvider extends SignalingEvents implements SignalingProvider {
  constructor(private readonly hub: MemorySignalingHub) {
    super();
  }

  async connect(
    _auth: SignalingAuth,
    deviceId: string,
    identity: PeerIdentity = {
      peerKind: "client",
      clientDeviceId: deviceId,
      protocolVersion: 3,
      capabilities: ["webrtc-data"],
    },
  ): Promise<void> {
    this.deviceId = deviceId;
    this.hub.join(this, deviceId, identity);
  }

  sendOffer(to: string, sdp: SignalingDescription<"offer">): void {
    const from = this.requireDevice();
    this.route(to, (provider) => provider.events.offer.emit({ from, sdp }));
  }

  sendAnswer(to: string, sdp: SignalingDescription<"answer">): void {
    const from = this.requireDevice();
    this.route(to, (provider) => provider.events.answer.emit({ from, sdp }));
  }

  sendCandidate(to: string, candidate: SignalingCandidate): void {
    const from = this.requireDevice();
    this.route(to, (provider) => provider.events.candidate.emit({ from, candidate }));
  }

  close(): void {
    if (this.deviceId === null) return;
    this.hub.leave(this.deviceId);
    // Cleared so that a second close returns early and cannot remove a device that has since
    // joined under the same id.
    this.deviceId = null;
  }

  /** Only the hub calls this. */
  _deliverPeers(peers: readonly SignalingPeer[]): void {
    this.replacePeers(peers);
  }

  private route(to: string, deliver: (provider: MemorySignalingProvider) => void): void {
    if (this.hub.route(to, deliver)) return;
    // Reported on the sender's own events, and not fatal: the sender stays in the room.
    this.events.error.emit({ zoda: "peer_not_found", message: to, fatal: false });
  }
}
