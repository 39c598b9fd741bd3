/** The protected tunnel's binding, and the hashes and keys derived from it. */
import { concatBytes, encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { isRecord } from "@zanvo/zoda/lib/records";
import { sha256 } from "@zanvo/zoda/platform/crypto";
import { TUNNEL_BINDING_TAG, TUNNEL_FRAME_TAG, TUNNEL_HANDSHAKE_TAG } from "../crypto/contextTags";
import { hkdfSha256, hmacSha256 } from "../crypto/hkdfSha256";

export const PROTECTED_TUNNEL_VERSION = 3;
export const PROTECTED_TUNNEL_SUITE = "xchacha20-poly1305-hkdf-sha256-v1";

/**
 * The parameters that both ends must agree on. They are hashed into the keys, so one tunnel's keys
 * and frames are invalid in any other.
 */
export interface ProtectedTunnelBinding {
  readonly serverIdentity: string;
  /** The signaling room in which both ends meet. */
  readonly roomId: string;
  readonly clientDeviceId: string;
  /** Also the machine's peer id in the mesh. */
  readonly machineId: string;
  readonly clientTicketId: string;
  readonly machineTicketId: string;
  readonly expiresAtMs: number;
  /** Order does not matter. */
  readonly capabilities: readonly string[];
}

export type TunnelDirection = "client-to-machine" | "machine-to-client";

const TEXT_FIELDS = [
  "serverIdentity",
  "roomId",
  "clientDeviceId",
  "machineId",
  "clientTicketId",
  "machineTicketId",
] as const;

const REQUIRED_CAPABILITIES = ["webrtc-data", "zoda-server-tunnel", PROTECTED_TUNNEL_SUITE];

export function isUsableBinding(binding: ProtectedTunnelBinding): boolean {
  return (
    TEXT_FIELDS.every((field) => binding[field].trim() !== "") &&
    binding.expiresAtMs > Date.now() &&
    REQUIRED_CAPABILITIES.every((capability) => binding.capabilities.includes(capability))
  );
}

/** Compares our binding with the one that the other end sent. */
export function isSameBinding(binding: ProtectedTunnelBinding, received: unknown): boolean {
  if (!isRecord(received) || !Array.isArray(received.capabilities)) return false;
  const expected = [...binding.capabilities].sort();
  const capabilities = [...received.capabilities].sort();
  return (
    [...TEXT_FIELDS, "expiresAtMs" as const].every((key) => received[key] === binding[key]) &&
    capabilities.length === expected.length &&
    capabilities.every((capability, index) => capability === expected[index])
  );
}

export function hashBinding(binding: ProtectedTunnelBinding): Promise<Uint8Array> {
  const lines = [
    TUNNEL_BINDING_TAG,
    PROTECTED_TUNNEL_VERSION,
    PROTECTED_TUNNEL_SUITE,
    ...TEXT_FIELDS.map((field) => binding[field].trim()),
    binding.expiresAtMs,
    [...binding.capabilities].sort().join(","),
  ];
  return sha256(encodeUtf8(lines.join("\n")));
}

export function deriveTunnelKey(
  sharedSecret: Uint8Array,
  salt: Uint8Array,
  tag: string,
): Promise<Uint8Array> {
  return hkdfSha256(sharedSecret, salt, tag, sha256);
}

/**
 * Computes the MAC that proves possession of the handshake key. Pass the client's nonce first, then
 * the machine's.
 */
export function authenticateHandshake(
  handshakeKey: Uint8Array,
  kind: "hello" | "welcome",
  bindingHash: Uint8Array,
  ...nonces: readonly Uint8Array[]
): Promise<Uint8Array> {
  const lines = [
    TUNNEL_HANDSHAKE_TAG,
    kind,
    encodeBase64(bindingHash),
    nonces.map(encodeBase64).join(","),
  ];
  return hmacSha256(handshakeKey, encodeUtf8(lines.join("\n")), sha256);
}

/** Ties the traffic keys to this one handshake. */
export function hashTranscript(
  bindingHash: Uint8Array,
  clientNonce: Uint8Array,
  machineNonce: Uint8Array,
): Promise<Uint8Array> {
  return sha256(concatBytes(bindingHash, clientNonce, machineNonce));
}

/** Builds the associated data for encrypting a frame. */
export function frameContext(
  bindingHash: Uint8Array,
  direction: TunnelDirection,
  sequence: number,
  streamId: string,
): string {
  return [
    TUNNEL_FRAME_TAG,
    encodeBase64(bindingHash),
    direction,
    sequence,
    encodeBase64(encodeUtf8(streamId)),
  ].join("\n");
}
