import { openAesGcmKey } from "@zanvo/zoda/platform/crypto/aesGcm";
import { decodeBase64, encodeBase64 } from "./codecs";

export async function encryptAESGCMString(plaintext: string, keyText: string): Promise<string> {
  return (await openAesGcmKey(keyText)).encryptText(plaintext);
}

/** For JSON alone: white space around the plaintext is lost. */
export async function decryptAESGCMString(ciphertext: string, keyText: string): Promise<string> {
  return (await (await openAesGcmKey(keyText)).decryptText(ciphertext)).trim();
}

/** What is sealed is the base64 text of the bytes, since records on the wire hold nothing but text. */
export async function encryptAESGCM(plaintext: Uint8Array, keyText: string): Promise<Uint8Array> {
  return (await openAesGcmKey(keyText)).seal(encodeBase64(plaintext));
}

/** Null when the bytes do not open; so do sealed empty bytes. */
export async function decryptAESGCM(
  ciphertext: Uint8Array,
  keyText: string,
): Promise<Uint8Array | null> {
  try {
    const text = await (await openAesGcmKey(keyText)).open(ciphertext);
    return text ? decodeBase64(text) : null;
  } catch {
    return null;
  }
}
