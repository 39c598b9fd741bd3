import { openAesGcmKey } from "@zanvo/zoda/platform/crypto/aesGcm";
import { decodeBase64, encodeBase64 } from "./codecs";

export async function encryptAESGCMString(plaintext: string, keyText: string): Promise<string> {
  return (await openAesGcmKey(keyText)).encryptText(plaintext);
}

/** Use only for JSON: whitespace around the plaintext is trimmed. */
export async function decryptAESGCMString(ciphertext: string, keyText: string): Promise<string> {
  return (await (await openAesGcmKey(keyText)).decryptText(ciphertext)).trim();
}

/** Encrypts the base64 form of the bytes, because records on the wire hold only strings. */
export async function encryptAESGCM(plaintext: Uint8Array, keyText: string): Promise<Uint8Array> {
  return (await openAesGcmKey(keyText)).seal(encodeBase64(plaintext));
}

/** Returns null when decryption fails, and also when the plaintext is empty. */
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
