/** Tracks key buffers so that a test can assert that a flow wiped them all. */
import type * as Crypto from "@zanvo/zoda/platform/crypto";

/** The buffer of every key that a flow has generated or decrypted. */
const keys: Uint8Array[] = [];

/** Wraps the crypto module, for use in `vi.mock`. */
export function watchKeys(crypto: typeof Crypto): typeof Crypto {
  const watch = <Bytes extends Uint8Array | null>(bytes: Bytes): Bytes => {
    // Nonces and ids are shorter.
    if (bytes && bytes.length >= 32) keys.push(bytes);
    return bytes;
  };
  const watchPair = (pair: Crypto.KeyPair): Crypto.KeyPair => {
    watch(pair.privateKey);
    return pair;
  };
  return {
    ...crypto,
    randomBytes: (length) => watch(crypto.randomBytes(length)),
    signingKeyPair: (seed) => watchPair(crypto.signingKeyPair(seed)),
    exchangeKeyPair: () => watchPair(crypto.exchangeKeyPair()),
    openAead: (...sealed) => watch(crypto.openAead(...sealed)),
  };
}

/** Returns the keys that were not wiped, and resets the list. */
export function takeKeysLeftBehind(): Uint8Array[] {
  return keys.splice(0).filter((key) => key.some((byte) => byte !== 0));
}
