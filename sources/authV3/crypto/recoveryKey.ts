import { decodeHex, encodeBase64Url, encodeHex, wipe } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, signingKeyPair } from "@zanvo/zoda/platform/crypto";
import { RECOVERY_ENCRYPTION_KEY_TAG, RECOVERY_SIGNING_KEY_TAG } from "./contextTags";
import { hkdfSha256, type Sha256 } from "./hkdfSha256";

/** The caller must wipe the private key and the encryption key after use. */
export interface RecoveryKeys {
  readonly signingPublicKey: Uint8Array;
  readonly signingPrivateKey: Uint8Array;
  readonly encryptionKey: Uint8Array;
}

/**
 * Derives two keys from the secret that the user writes down. The signing key proves to the server
 * that its holder may recover the account. The encryption key opens the sealed account key, which
 * the server cannot read.
 */
export async function deriveRecoveryKeys(
  recoverySeed: Uint8Array,
  sha256: Sha256,
): Promise<RecoveryKeys> {
  await cryptoReady();
  const noSalt = new Uint8Array(32);
  const signingSeed = await hkdfSha256(recoverySeed, noSalt, RECOVERY_SIGNING_KEY_TAG, sha256);
  try {
    const signing = signingKeyPair(signingSeed);
    return {
      signingPublicKey: signing.publicKey,
      signingPrivateKey: signing.privateKey,
      encryptionKey: await hkdfSha256(recoverySeed, noSalt, RECOVERY_ENCRYPTION_KEY_TAG, sha256),
    };
  } finally {
    wipe(signingSeed);
  }
}

/** Formats the 32-byte seed as eight groups of eight upper-case hex digits. */
export function formatRecoveryKey(recoverySeed: Uint8Array): string {
  const digits = encodeHex(recoverySeed).toUpperCase();
  return digits.match(/.{1,8}/g)?.join("-") ?? "";
}

export function parseRecoveryKey(text: string): Uint8Array {
  const seed = decodeHex(text.replace(/[-\s]/g, ""));
  if (seed?.length !== 32) {
    throw new Error(
      "That is not a recovery key. It is eight groups of eight characters, using 0–9 and A–F.",
    );
  }
  return seed;
}

export function formatRecoveryCredentialId(randomness: Uint8Array): string {
  if (randomness.length < 16) {
    throw new Error("Recovery credential identifiers require at least 128 bits of randomness.");
  }
  return `recovery-v3-${encodeBase64Url(randomness)}`;
}
