import sodium from "libsodium-wrappers-sumo";

export { sodium };

/** The most that `getRandomValues` fills in one call. */
const RANDOM_BLOCK_BYTES = 65_536;

/** Uses the platform's generator: libsodium's is thousands of times slower per byte. */
export function secureRandomBytes(length: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(length);
  for (let offset = 0; offset < length; offset += RANDOM_BLOCK_BYTES) {
    globalThis.crypto.getRandomValues(bytes.subarray(offset, offset + RANDOM_BLOCK_BYTES));
  }
  return bytes;
}
