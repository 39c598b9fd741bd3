import type { SignalingSigner } from "@zanvo/signaling";
import { deriveKey } from "@zanvo/sync";
import { wipe } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, type KeyPair, sign, signingKeyPair } from "@zanvo/zoda/platform/crypto";

const SEED_BYTES = 32;

/** Names the key in the account's key tree. Every device of the account must use the same text. */
export const PAIRED_SIGNALING_KEY_USAGE = "Zanvo Paired Signaling v1";

/**
 * The key by which the devices of one account know each other at the signaling service. It comes
 * from the account content key, so whoever holds that can join the account's room.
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

/** The signer reads the key at each use; whoever owns the key wipes it. */
export function createPairedSignalingSigner(privateKey: Uint8Array): SignalingSigner["sign"] {
  return async (message) => {
    await cryptoReady();
    return sign(message, privateKey);
  };
}
