import type * as Crypto from "@zanvo/zoda/platform/crypto";

/** Every key that a flow has made or opened, as it lies in memory. */
const keys: Uint8Array[] = [];

/** The cryptography for `vi.mock` to put in place of the real one. */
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

/** Those that were not wiped. The next call starts anew. */
export function takeKeysLeftBehind(): Uint8Array[] {
  return keys.splice(0).filter((key) => key.some((byte) => byte !== 0));
}
