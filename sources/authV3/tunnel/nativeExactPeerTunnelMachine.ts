/** Waits for the paired machine to join the signaling room and verifies its identity. */
import {
  buildPrincipalIdentityMessage,
  SIGNALING_PROTOCOL_VERSION,
  type SignalingPeer,
} from "@zanvo/signaling";
import type { PeerMesh } from "@zanvo/zoda/host/multiDevice/peerMesh";
import { throwIfAborted } from "@zanvo/zoda/lib/abort";
import { decodeAnyBase64, encodeUtf8, equalBytes, wipe } from "@zanvo/zoda/lib/bytes";
import { verifySignature } from "@zanvo/zoda/platform/crypto";
import { MACHINE_OFFLINE, pause, STARTUP_CANCELLED } from "../handshakeRetry";
import { PROTECTED_TUNNEL_SUITE } from "./protectedTunnelChannelKeys";

/**
 * The capabilities that the phone announces, requires of the machine and includes in the tunnel
 * binding.
 */
export const TUNNEL_CAPABILITIES: readonly string[] = [
  "webrtc-data",
  "zoda-server-tunnel",
  PROTECTED_TUNNEL_SUITE,
];

const MACHINE_LIMIT_MS = 20_000;
const MACHINE_CHECK_MS = 100;

/** The computer's identity, as the phone stored it during pairing. */
export interface PairedMachine {
  readonly machineId: string;
  /** Ed25519 */
  readonly signingPublicKey: Uint8Array;
  /** X25519 */
  readonly exchangePublicKey: Uint8Array;
}

/** Resolves once the machine is in the signaling room and has proved that it is the paired one. */
export async function waitForMachineIdentity(
  mesh: Pick<PeerMesh, "getPeerInfo">,
  machine: PairedMachine,
  signal?: AbortSignal,
): Promise<void> {
  const deadline = Date.now() + MACHINE_LIMIT_MS;
  while (Date.now() < deadline) {
    throwIfAborted(signal, STARTUP_CANCELLED);
    const peer = mesh.getPeerInfo().find(({ deviceId }) => deviceId === machine.machineId);
    if (peer && isPairedMachine(peer, machine)) return;
    if (peer) throw new Error("The selected signaling peer is not the paired Auth V3 machine.");
    await pause(MACHINE_CHECK_MS, signal);
  }
  throw new Error(MACHINE_OFFLINE);
}

/**
 * Anyone with the account's signaling key can claim to be the machine, so verify the machine's own
 * signature.
 */
function isPairedMachine(peer: SignalingPeer, machine: PairedMachine): boolean {
  const exchangeKey = decodeKey(peer.keyExchangePublicKey);
  const signingKey = decodeKey(peer.principalSigningPublicKey);
  const signature = decodeKey(peer.principalSignature);
  try {
    return (
      peer.peerKind === "machine" &&
      peer.machineId === machine.machineId &&
      peer.protocolVersion === SIGNALING_PROTOCOL_VERSION &&
      equalBytes(signingKey, machine.signingPublicKey) &&
      equalBytes(exchangeKey, machine.exchangePublicKey) &&
      signature.length === 64 &&
      verifySignature(
        signature,
        encodeUtf8(buildPrincipalIdentityMessage(peer.deviceId, peer)),
        signingKey,
      ) &&
      TUNNEL_CAPABILITIES.every((capability) => peer.capabilities?.includes(capability))
    );
  } finally {
    wipe(exchangeKey, signingKey, signature);
  }
}

/** Missing or invalid base64 yields an empty array. */
export function decodeKey(text: string | null | undefined): Uint8Array {
  return decodeAnyBase64(text ?? "") ?? new Uint8Array();
}
