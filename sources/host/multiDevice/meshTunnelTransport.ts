/*
 * Carries tunnel requests over a mesh to the peer that is the machine when each request looks it
 * up. Peer announcements and the mesh's current list together decide which machine is ready, and a
 * lookup waits up to 20 seconds for one. One client is bound at a time and is reused until the
 * lookup gives another peer id. Closing ends both the waiting lookups and the bound client.
 */
import { createListeners } from "@zanvo/zoda/lib/store";
import { findInTime } from "./findInTime";
import type { PeerMesh } from "./peerMesh";
import { createTunnelClient, type TunnelClient, type TunnelMessageChannel } from "./tunnelClient";
import {
  createClientTransport,
  TUNNEL_CLOSED,
  type TunnelTransport,
  type TunnelTransportOptions,
} from "./tunnelTransport";

const PEER_LIMIT_MS = 20_000;

/** What a tunnel needs of a mesh. It uses the other members where they exist. */
export type TunnelMesh = Partial<PeerMesh> &
  Pick<PeerMesh, "getPeers" | "getPeerInfo" | "onPeer" | "onMessage" | "send">;

/** Returns the id of the only peer that serves tunnels; null if there is none or more than one. */
export function resolveDaemonPeer(
  mesh: Pick<PeerMesh, "getPeerInfo">,
  machineId?: string,
): string | null {
  const machines = mesh
    .getPeerInfo()
    .filter(
      (peer) =>
        peer.peerKind === "machine" &&
        peer.protocolVersion === 3 &&
        peer.capabilities?.includes("zoda-server-tunnel") &&
        (!machineId || peer.machineId === machineId || peer.deviceId === machineId),
    );
  // With two matching machines and no id given, the result is null, so a request is never sent to
  // an arbitrary one.
  return machines.length === 1 ? (machines[0]?.deviceId ?? null) : null;
}

/** Creates a transport that sends each request to whichever peer is currently the machine. */
export function createTunnelTransport(
  mesh: TunnelMesh,
  options: TunnelTransportOptions & { readonly machineId?: string } = {},
): TunnelTransport {
  const { machineId } = options;
  const absence = machineId
    ? `Machine peer ${machineId} did not connect`
    : "No daemon peer connected";
  // Channels that opened before this transport subscribed are taken from the mesh. If it lacks
  // that method, the set starts empty and only later announcements fill it.
  const readyPeers = new Set(mesh.getConnectedPeers?.());
  const changes = createListeners<[]>();
  let bound: { readonly peerId: string; readonly client: TunnelClient } | null = null;
  let closed = false;

  const stopListening = mesh.onPeer((peerId) => {
    readyPeers.add(peerId);
    changes.emit();
  });

  function findReadyMachine(): string | null {
    if (closed) throw new Error(TUNNEL_CLOSED);
    const present = mesh.getPeers();
    // A peer that has left loses its ready mark, so it must be announced again after it returns.
    for (const peerId of readyPeers) if (!present.includes(peerId)) readyPeers.delete(peerId);
    const peerId = resolveDaemonPeer(mesh, machineId);
    return peerId && readyPeers.has(peerId) ? peerId : null;
  }

  async function getClient(): Promise<TunnelClient> {
    const peerId = await findInTime(
      findReadyMachine,
      changes,
      PEER_LIMIT_MS,
      `${absence} within ${PEER_LIMIT_MS}ms.`,
    );
    // The transport can close between the end of the lookup and this line. A client created then
    // would never be disposed.
    if (closed) throw new Error(TUNNEL_CLOSED);
    if (bound?.peerId !== peerId) {
      bound?.client.dispose(new Error("Tunnel peer changed."));
      bound = { peerId, client: createTunnelClient(channelTo(mesh, peerId)) };
    }
    return bound.client;
  }

  function close(): void {
    if (closed) return;
    closed = true;
    stopListening();
    // Wakes the waiting lookups. The flag is already set, so findReadyMachine throws instead of
    // letting them run to the time limit.
    changes.emit();
    bound?.client.dispose(new Error(TUNNEL_CLOSED));
    bound = null;
  }

  return createClientTransport(getClient, close, options);
}

function channelTo(mesh: TunnelMesh, peerId: string): TunnelMessageChannel {
  return {
    send(message) {
      // Only an explicit false counts as failure, since a mesh's send may return nothing.
      if (mesh.send(peerId, message) === false) throw new Error("The machine is not connected.");
    },
    onData: (listener) =>
      mesh.onMessage((senderId, message) => {
        // The mesh delivers messages from all its peers, so those of other senders are dropped
        // here.
        if (senderId === peerId) listener(message);
      }),
    onLost: (listener) =>
      mesh.onPeerLost?.((lostId) => {
        if (lostId === peerId) listener();
      }) ?? (() => undefined),
    drained: () => mesh.drained?.(peerId) ?? null,
  };
}
