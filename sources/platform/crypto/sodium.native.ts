/*
 * Gives the phone the native sodium library and random bytes drawn from it; `loadSodium` waits for
 * its `ready` promise.
 */
import sodium from "react-native-libsodium";

export { sodium };

export function loadSodium(): Promise<void> {
  return sodium.ready;
}

export function secureRandomBytes(length: number): Uint8Array<ArrayBuffer> {
  // Zero yields an empty array without calling the library.
  return length === 0
    ? new Uint8Array()
    : (sodium.randombytes_buf(length) as Uint8Array<ArrayBuffer>);
}
