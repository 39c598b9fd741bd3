/*
 * Offers the browser's own Web Crypto object, and Argon2id through the lazily loaded sodium
 * library.
 */
import { loadSodium, sodium } from "./sodium";

export const subtle: SubtleCrypto = globalThis.crypto.subtle;

export interface PasswordHash {
  readonly password: Uint8Array;
  readonly salt: Uint8Array;
  readonly passes: number;
  readonly memoryKibibytes: number;
  readonly length: number;
}

/** Argon2id version 1.3 with one lane. */
export async function argon2id(hash: PasswordHash): Promise<Uint8Array> {
  // `sodium` is undefined until this resolves, so the hash must come after it.
  await loadSodium();
  // The library takes bytes: 65536 KiB becomes 67,108,864.
  return sodium.crypto_pwhash(
    hash.length,
    hash.password,
    hash.salt,
    hash.passes,
    hash.memoryKibibytes * 1024,
    sodium.crypto_pwhash_ALG_ARGON2ID13,
  );
}
