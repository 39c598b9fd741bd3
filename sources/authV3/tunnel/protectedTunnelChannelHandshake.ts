/*
 * Performs the client's side of the tunnel handshake: it derives a handshake key, authenticates a
 * hello with it, and turns the machine's welcome into one traffic key per direction.
 * `deriveHandshakeKeys` comes first, as its result feeds both other functions. `readWelcome` needs
 * the same client nonce that went into the hello, because the welcome's MAC and the traffic keys
 * depend on it.
 */
import { encodeBase64, equalBytes, wipe } from "@zanvo/zoda/lib/bytes";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import {
  TUNNEL_CLIENT_KEY_TAG,
  TUNNEL_HANDSHAKE_KEY_TAG,
  TUNNEL_MACHINE_KEY_TAG,
} from "../crypto/contextTags";
import { deriveX25519SharedSecret } from "../x25519";
import { readKeyMaterial } from "./protectedTunnelChannelFrames";
import {
  authenticateHandshake,
  deriveTunnelKey,
  hashBinding,
  hashTranscript,
  isSameBinding,
  PROTECTED_TUNNEL_SUITE,
  PROTECTED_TUNNEL_VERSION,
  type ProtectedTunnelBinding,
} from "./protectedTunnelChannelKeys";

export const HANDSHAKE_NONCE_BYTES = 32;
const MAC_BYTES = 32;

/** The optional protocol features that this client supports. */
export const CLIENT_TUNNEL_FEATURES = ["bin1", "gzip1"];

/**
 * Keep these buffers intact until `readWelcome` has finished, which still derives the traffic keys
 * from `sharedSecret`.
 */
export interface HandshakeKeys {
  readonly bindingHash: Uint8Array;
  readonly sharedSecret: Uint8Array;
  readonly handshakeKey: Uint8Array;
}

export interface TrafficKeys {
  readonly send: Uint8Array;
  readonly receive: Uint8Array;
}

export async function deriveHandshakeKeys(
  binding: ProtectedTunnelBinding,
  privateKey: Uint8Array,
  publicKey: Uint8Array,
): Promise<HandshakeKeys> {
  const bindingHash = await hashBinding(binding);
  const sharedSecret = deriveX25519SharedSecret(privateKey, publicKey);
  // The binding hash is the salt, so two ends with different bindings get different handshake keys
  // and fail each other's MAC check.
  const handshakeKey = await deriveTunnelKey(sharedSecret, bindingHash, TUNNEL_HANDSHAKE_KEY_TAG);
  return { bindingHash, sharedSecret, handshakeKey };
}

export async function writeHello(
  binding: ProtectedTunnelBinding,
  { handshakeKey, bindingHash }: HandshakeKeys,
  clientNonce: Uint8Array,
): Promise<string> {
  const mac = await authenticateHandshake(handshakeKey, "hello", bindingHash, clientNonce);
  const hello = {
    type: "auth-v3-channel-hello",
    protocolVersion: PROTECTED_TUNNEL_VERSION,
    suite: PROTECTED_TUNNEL_SUITE,
    binding,
    features: CLIENT_TUNNEL_FEATURES,
    nonce: encodeBase64(clientNonce),
    mac: encodeBase64(mac),
  };
  wipe(mac);
  return JSON.stringify(hello);
}

/**
 * Verifies the welcome and derives the traffic keys. Returns null when the sender does not hold the
 * machine's key.
 */
export async function readWelcome(
  binding: ProtectedTunnelBinding,
  keys: HandshakeKeys,
  clientNonce: Uint8Array,
  welcome: UnknownRecord,
): Promise<TrafficKeys | null> {
  // A mismatch in these plain fields throws, whereas a wrong MAC further down returns null, so
  // callers can tell the two apart.
  if (
    welcome.protocolVersion !== PROTECTED_TUNNEL_VERSION ||
    welcome.suite !== PROTECTED_TUNNEL_SUITE ||
    !isSameBinding(binding, welcome.binding)
  ) {
    throw new Error(
      "The daemon protected-channel acknowledgement does not match this ticket binding.",
    );
  }
  const { handshakeKey, bindingHash, sharedSecret } = keys;
  const nonce = readKeyMaterial(welcome.nonce, HANDSHAKE_NONCE_BYTES);
  const mac = readKeyMaterial(welcome.mac, MAC_BYTES);
  // The MAC covers the word "welcome" and both nonces, so a hello's MAC, or a welcome made for
  // another client nonce, does not match.
  const expectedMac = await authenticateHandshake(
    handshakeKey,
    "welcome",
    bindingHash,
    clientNonce,
    nonce,
  );
  const transcript = await hashTranscript(bindingHash, clientNonce, nonce);
  try {
    if (!equalBytes(mac, expectedMac)) return null;
    // Both keys are awaited inside the `try`; returning pending promises would let `finally` wipe
    // the transcript while it is still in use.
    return {
      send: await deriveTunnelKey(sharedSecret, transcript, TUNNEL_CLIENT_KEY_TAG),
      receive: await deriveTunnelKey(sharedSecret, transcript, TUNNEL_MACHINE_KEY_TAG),
    };
  } finally {
    wipe(nonce, mac, expectedMac, transcript);
  }
}
