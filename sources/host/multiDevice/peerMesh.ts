import {
  createSignalingProvider,
  DEFAULT_ICE_SERVERS,
  type IceServer,
  type PeerIdentity,
  type SignalingAuth,
  type SignalingError,
  type SignalingPeer,
} from "@zanvo/signaling";
import { onAbort } from "@zanvo/zoda/lib/abort";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { createListeners } from "@zanvo/zoda/lib/store";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { MeshPeer, type WebRtcClasses } from "./meshPeer";
import type { ChannelMessage } from "./messageBytes";
import { createRedialSchedule } from "./redialSchedule";

/** Receives background errors that no caller is awaiting. */
export type ReportError = (message: string, error?: unknown) => void;

export interface PeerMeshOptions {
  /** This device's id in the signaling room. */
  readonly deviceId: string;
  readonly baseUrl?: string;
  readonly signalingAuth: SignalingAuth;
  readonly iceServers?: readonly IceServer[] | undefined;
  /** Relay credentials expire, so each redial fetches new ones. */
  readonly refreshIceServers?: () => Promise<readonly IceServer[]>;
  readonly peerIdentity?: PeerIdentity;
  readonly onError?: ReportError | undefined;
  /** Called with true when a device falls silent, which can pass, and with false when it is heard again. */
  readonly onSilence?: ((deviceId: string, isSilent: boolean) => void) | undefined;
  /** Cancels the start-up only. To end an open mesh, call its `close`. */
  readonly signal?: AbortSignal | undefined;
}

export interface PeerChannelHandle {
  send(data: ChannelMessage): unknown;
  close(): void;
}

/**
 * WebRTC connections from this device to every other device in its signaling room. The optional
 * methods may be missing in another program's mesh.
 */
export interface PeerMesh {
  /** Fires when a device's channel opens, and again after each redial. */
  onPeer(listener: (deviceId: string, channel: PeerChannelHandle) => void): () => void;
  /** Fires when a device's open channel closes. What was under way on it is lost. */
  onPeerLost?(listener: (deviceId: string) => void): () => void;
  /** All listeners receive the same buffer. */
  onMessage(listener: (deviceId: string, message: Uint8Array<ArrayBuffer>) => void): () => void;
  /** Returns false when the device is currently unreachable. Any other result means "sent". */
  send(deviceId: string, data: ChannelMessage): unknown;
  /** Resolves when the device's send buffer has room; returns null if it already has. */
  drained?(deviceId: string): Promise<void> | null;
  broadcast(data: ChannelMessage): void;
  getPeers(): string[];
  getConnectedPeers(): string[];
  /** The identities that the other devices in the room announced. */
  getPeerInfo(): SignalingPeer[];
  close(): void;
}

export async function createPeerMesh(options: PeerMeshOptions): Promise<Required<PeerMesh>> {
  const webrtc = requireWebRtc();
  const { deviceId: ownId, onError: report = () => undefined } = options;
  const signaling = createSignalingProvider({
    kind: "cloudflare",
    baseUrl: options.baseUrl ?? buildSettings.signalingEndpoint,
  });
  const peerListeners = createListeners<[string, PeerChannelHandle]>();
  const lossListeners = createListeners<[string]>();
  const messageListeners = createListeners<[string, Uint8Array<ArrayBuffer>]>();
  const redials = createRedialSchedule((deviceId) => void redial(deviceId), report);

  const peers = new Map<string, MeshPeer>();
  /** Peers that the `onPeer` listeners have been notified of. */
  const announced = new Set<MeshPeer>();
  let peerInfo: SignalingPeer[] = [];
  let listed = new Set<string>();
  let iceServers = options.iceServers ?? DEFAULT_ICE_SERVERS;
  let closed = false;

  function dial(deviceId: string): MeshPeer | undefined {
    try {
      const peer = createPeer(deviceId);
      peers.set(deviceId, peer);
      return peer;
    } catch (error) {
      report(`Negotiation failed with peer ${deviceId}`, error);
      return undefined;
    }
  }

  function createPeer(deviceId: string): MeshPeer {
    const peer = new MeshPeer({
      webrtc,
      deviceId,
      iceServers,
      signaling,
      report,
      onOpen() {
        redials.connected(deviceId);
        if (announced.has(peer)) return;
        announced.add(peer);
        peerListeners.emit(deviceId, {
          send: (data) => peer.sendOnChannel(data),
          close: () => teardownPeer(peer),
        });
      },
      onClose() {
        redials.disconnected(deviceId);
        if (announced.has(peer)) lossListeners.emit(deviceId);
        if (!listed.has(deviceId)) teardownPeer(peer);
      },
      onMessage: (message) => messageListeners.emit(deviceId, message),
      onInvalidFragment(error) {
        report(`Peer ${deviceId} sent an invalid data-channel fragment`, error);
        teardownPeer(peer);
      },
      onConnectionFailed: () => dialAgain(peer),
      onSilence: (isSilent) => options.onSilence?.(deviceId, isSilent),
    });
    return peer;
  }

  function teardownPeer(peer: MeshPeer): void {
    const { deviceId } = peer;
    if (peers.get(deviceId) !== peer) return;
    peers.delete(deviceId);
    const wasAnnounced = announced.delete(peer);
    redials.disconnected(deviceId);
    peer.close();
    if (wasAnnounced) lossListeners.emit(deviceId);
  }

  function dialAgain(peer: MeshPeer): void {
    if (peers.get(peer.deviceId) !== peer) return;
    teardownPeer(peer);
    if (listed.has(peer.deviceId)) redials.scheduleRedial(peer.deviceId);
  }

  async function redial(deviceId: string): Promise<void> {
    const isNeeded = () => !closed && !peers.has(deviceId) && listed.has(deviceId);
    if (!isNeeded()) return;
    if (options.refreshIceServers) {
      try {
        iceServers = await options.refreshIceServers();
      } catch (error) {
        iceServers = DEFAULT_ICE_SERVERS;
        report("TURN credentials unavailable; retrying direct WebRTC", error);
      }
    }
    if (isNeeded()) dial(deviceId);
  }

  function handlePeerList(list: readonly SignalingPeer[]): void {
    peerInfo = list.filter(({ deviceId }) => deviceId !== ownId);
    listed = new Set(peerInfo.map(({ deviceId }) => deviceId));
    for (const deviceId of redials.scheduled()) {
      if (!listed.has(deviceId)) redials.forget(deviceId);
    }
    for (const peer of [...peers.values()]) {
      const isInUse = announced.has(peer) && peer.isOpen;
      if (!listed.has(peer.deviceId) && !isInUse) teardownPeer(peer);
    }
    for (const deviceId of listed) {
      if (!peers.has(deviceId)) dial(deviceId);
    }
  }

  /**
   * Two devices that see each other at the same moment both send an offer. The one whose id sorts
   * first yields, and starts over with a new connection: one whose offer was rolled back may never
   * gather ICE candidates.
   */
  function handleOfferFrom(deviceId: string, sdp: string): void {
    const peer = peers.get(deviceId);
    const polite = ownId < deviceId;
    if (peer?.isOffering) {
      if (!polite) {
        peer.refuseOffer();
        return;
      }
      teardownPeer(peer);
    }
    void (peers.get(deviceId) ?? dial(deviceId))?.handleOffer(sdp);
  }

  function handleSignalingError(error: SignalingError): void {
    report(`Signaling error: ${error.zoda} ${error.message}`, error);
    if (error.zoda === "peer_not_found") {
      const missing = peers.get(findMissingDevice(error.message, peers.keys()) ?? "");
      if (missing) dialAgain(missing);
    } else if (error.fatal) {
      // Pending negotiations cannot finish without signaling; established connections no longer
      // need it.
      for (const peer of [...peers.values()]) if (!announced.has(peer)) teardownPeer(peer);
    }
  }

  const whileOpen =
    <Event>(handle: (event: Event) => unknown) =>
    (event: Event): void => {
      if (!closed) handle(event);
    };
  signaling.onPeers(whileOpen(handlePeerList));
  signaling.onOffer(whileOpen(({ from, sdp }) => handleOfferFrom(from, sdp.sdp)));
  signaling.onAnswer(whileOpen(({ from, sdp }) => peers.get(from)?.handleAnswer(sdp.sdp)));
  signaling.onCandidate(
    whileOpen(({ from, candidate }) => peers.get(from)?.handleCandidate(candidate)),
  );
  signaling.onError(whileOpen(handleSignalingError));

  function close(): void {
    if (closed) return;
    closed = true;
    redials.close();
    listed.clear();
    for (const peer of [...peers.values()]) teardownPeer(peer);
    quietly(() => signaling.close());
  }

  const stopListening = onAbort(options.signal, close);
  try {
    await signaling.connect(
      options.signalingAuth,
      ownId,
      options.peerIdentity ?? identityOf(ownId),
    );
  } catch (error) {
    // The service may already have sent a peer list, and those peers were dialled at once.
    close();
    throw error;
  } finally {
    stopListening();
  }

  return {
    onPeer: peerListeners.subscribe,
    onPeerLost: lossListeners.subscribe,
    onMessage: messageListeners.subscribe,
    send: (deviceId, data) => peers.get(deviceId)?.sendOnChannel(data) ?? false,
    drained: (deviceId) => peers.get(deviceId)?.drained() ?? null,
    broadcast(data) {
      for (const peer of peers.values()) peer.sendOnChannel(data);
    },
    getPeers: () => [...peers.keys()],
    getConnectedPeers: () =>
      [...announced].filter((peer) => peer.isOpen).map(({ deviceId }) => deviceId),
    getPeerInfo: () => [...peerInfo],
    close,
  };
}

function requireWebRtc(): WebRtcClasses {
  const { RTCPeerConnection, RTCSessionDescription, RTCIceCandidate } =
    globalThis as Partial<WebRtcClasses>;
  if (!RTCPeerConnection || !RTCSessionDescription || !RTCIceCandidate) {
    throw new Error(
      "WebRTC is not available in this runtime. Install the platform's WebRTC module and register it, so that RTCPeerConnection is global.",
    );
  }
  return { RTCPeerConnection, RTCSessionDescription, RTCIceCandidate };
}

function identityOf(deviceId: string): PeerIdentity {
  return {
    peerKind: "client",
    clientDeviceId: deviceId,
    protocolVersion: 3,
    capabilities: ["webrtc-data", "zoda-client"],
  };
}

/**
 * Finds the device that an error message names as "device <id>". Ids may contain any character, so
 * match against the known ids, longest first in case one is a prefix of another.
 */
function findMissingDevice(message: string, knownIds: Iterable<string>): string | undefined {
  const [, named] = message.split(/\bdevice (.*)/s);
  return [...knownIds]
    .sort((first, second) => second.length - first.length)
    .find((id) => named?.startsWith(id) && !/^[\w-]/.test(named.slice(id.length)));
}
