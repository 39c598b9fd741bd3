import type Sodium from "libsodium-wrappers-sumo";
import { loadPart } from "../browser/loadPart";

/** Undefined until `loadSodium` has resolved. */
export let sodium: typeof Sodium;

/** The library is a third of the client's script, and the first screen does not need it. */
export async function loadSodium(): Promise<void> {
  const library = await loadPart("sodium", () => import("libsodium-wrappers-sumo"));
  await library.default.ready;
  sodium = library.default;
}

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
