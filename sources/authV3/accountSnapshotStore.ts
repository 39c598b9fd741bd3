/**
 * Stores an encrypted snapshot of account state between runs: one file per profile, holding the
 * nonce and then the ciphertext. The caller owns the 32-byte key.
 */
import { concatBytes, decodeUtf8, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import {
  cryptoReady,
  openSecretBox,
  randomBytes,
  sealSecretBox,
} from "@zanvo/zoda/platform/crypto";
import { type DocumentFile, openDocument } from "@zanvo/zoda/platform/documents";

const NONCE_BYTES = 24;

/** Resolves to null when the snapshot is missing or unreadable. */
export async function readAccountSnapshot(profileId: string, key: Uint8Array): Promise<unknown> {
  try {
    const file = snapshotFile(profileId);
    if (!file?.exists()) return null;
    const content = await file.read();
    await cryptoReady();
    const nonce = content.subarray(0, NONCE_BYTES);
    const plaintext = openSecretBox(content.subarray(NONCE_BYTES), nonce, key);
    const envelope = plaintext && parseJson(decodeUtf8(plaintext) ?? "");
    wipe(plaintext);
    // Two profile ids can share a file name.
    if (!isRecord(envelope) || envelope.profileId !== profileId) return null;
    return envelope.snapshot ?? null;
  } catch {
    return null;
  }
}

export async function writeAccountSnapshot(
  profileId: string,
  key: Uint8Array,
  snapshot: unknown,
): Promise<void> {
  const plaintext = encodeUtf8(JSON.stringify({ profileId, snapshot }));
  // Copy the key, because the caller may wipe its own while we await.
  const ownKey = Uint8Array.from(key);
  try {
    await cryptoReady();
    const file = snapshotFile(profileId);
    if (!file) throw new Error("This device keeps no account snapshots.");
    const nonce = randomBytes(NONCE_BYTES);
    file.replace(concatBytes(nonce, sealSecretBox(plaintext, nonce, ownKey)));
  } finally {
    wipe(ownKey, plaintext);
  }
}

/** Never throws: removing a profile must not depend on its snapshot. */
export function forgetAccountSnapshot(profileId: string): void {
  try {
    const file = snapshotFile(profileId);
    if (file?.exists()) file.remove();
  } catch {
    // The file is encrypted, so leaving it behind reveals nothing.
  }
}

function snapshotFile(profileId: string): DocumentFile | null {
  return openDocument(`account-snapshot-${profileId.replace(/[^A-Za-z0-9._-]/g, "_")}.bin`);
}
