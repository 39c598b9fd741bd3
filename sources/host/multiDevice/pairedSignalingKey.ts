import type { SignalingSigner } from "@zanvo/signaling";
import { deriveKey } from "@zanvo/sync";
import { wipe } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, type KeyPair, sign, signingKeyPair } from "@zanvo/zoda/platform/crypto";

const SEED_BYTES = 32;

/** The key's usage tag in the account's key tree. All devices must use the same string. */
export const PAIRED_SIGNALING_KEY_USAGE = "Zanvo Paired Signaling v1";

/**
 * Derives the key with which an account's devices authenticate to the signaling service. Anyone who
 * holds the account content key can therefore join the account's room.
 */
export async function derivePairedSignalingKeypair(
  accountContentKey: Uint8Array,
  dependencies = { deriveKey },
): Promise<KeyPair> {
  if (accountContentKey.length !== 32) {
    throw new Error("Account content key must contain 32 bytes.");
  }
  await cryptoReady();
  const derived = await dependencies.deriveKey(accountContentKey, PAIRED_SIGNALING_KEY_USAGE, []);
  try {
    if (derived.length < SEED_BYTES) {
      throw new Error("Paired signaling key derivation returned too few bytes.");
    }
    return signingKeyPair(derived.subarray(0, SEED_BYTES));
  } finally {
    wipe(derived);
  }
}

/**
 * The signer keeps a reference to the key, not a copy; the caller remains responsible for wiping
 * it.
 */
export function createPairedSignalingSigner(privateKey: Uint8Array): SignalingSigner["sign"] {
  return async (message) => {
    await cryptoReady();
    return sign(message, privateKey);
  };
}
