/*
 * Adds length checks and tunnel-specific errors to the platform's X25519 functions, so a caller
 * gets either a key or an exception.
 */
import { exchangePublicKey, exchangeSecret } from "@zanvo/zoda/platform/crypto";

const KEY_BYTES = 32;

export function deriveX25519PublicKey(privateKey: Uint8Array): Uint8Array {
  // Checked outside the `try` block, so a wrong length keeps its own message.
  if (privateKey.length !== KEY_BYTES) {
    throw new Error("The Auth V3 protected tunnel requires a 32-byte X25519 private key.");
  }
  try {
    return exchangePublicKey(privateKey);
  } catch {
    throw new Error("The Auth V3 protected tunnel rejected an invalid X25519 private key.");
  }
}

export function deriveX25519SharedSecret(
  privateKey: Uint8Array,
  publicKey: Uint8Array,
): Uint8Array {
  if (privateKey.length !== KEY_BYTES || publicKey.length !== KEY_BYTES) {
    throw new Error("The Auth V3 protected tunnel requires 32-byte X25519 keys.");
  }
  const secret = exchangeSecret(privateKey, publicKey);
  // Failure arrives as an empty result, not an exception.
  if (!secret) {
    throw new Error("The Auth V3 protected tunnel rejected an invalid X25519 shared secret.");
  }
  return secret;
}
