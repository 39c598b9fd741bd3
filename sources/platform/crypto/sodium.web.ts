import sodium from "libsodium-wrappers-sumo";

export { sodium };

/** The most that browsers give at once. */
const RANDOM_BLOCK_BYTES = 65_536;

/** The platform's own generator: the library's costs thousands of times as much for each byte. */
export function secureRandomBytes(length: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(length);
  for (let offset = 0; offset < length; offset += RANDOM_BLOCK_BYTES) {
    globalThis.crypto.getRandomValues(bytes.subarray(offset, offset + RANDOM_BLOCK_BYTES));
  }
  return bytes;
}
