import { concatBytes, decodeBase64, encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { randomBytes } from "./index";
import { subtle } from "./subtle";

type Bytes = Uint8Array<ArrayBuffer>;

/**
 * AES-256-GCM for strings. The output is a random 12-byte nonce, the ciphertext and the 16-byte
 * tag; every client that reads the same records uses this layout.
 */
export interface AesGcmKey {
  seal(plaintext: string): Promise<Bytes>;
  /** Rejects when the bytes were altered or encrypted with another key. */
  open(sealed: Uint8Array): Promise<string>;
  /** Like `seal`, in standard base64. */
  encryptText(plaintext: string): Promise<string>;
  /** Like `open`, from standard base64. */
  decryptText(sealed: string): Promise<string>;
}

const NONCE_BYTES = 12;

/**
 * Imports a 32-byte key from standard base64. Reuse the result: importing costs as much as
 * encrypting a short message.
 */
export async function openAesGcmKey(keyText: string): Promise<AesGcmKey> {
  const material = decodeBase64(keyText);
  if (material?.length !== 32) throw new Error("The encryption key is invalid.");
  const key = await subtle.importKey("raw", material, "AES-GCM", false, ["encrypt", "decrypt"]);
  wipe(material);
  const decoder = new TextDecoder();

  async function seal(plaintext: string): Promise<Bytes> {
    const iv = randomBytes(NONCE_BYTES);
    const ciphertext = await subtle.encrypt({ name: "AES-GCM", iv }, key, encodeUtf8(plaintext));
    return concatBytes(iv, new Uint8Array(ciphertext));
  }

  async function open(sealed: Uint8Array): Promise<string> {
    const iv = sealed.subarray(0, NONCE_BYTES) as Bytes;
    const ciphertext = sealed.subarray(NONCE_BYTES) as Bytes;
    return decoder.decode(await subtle.decrypt({ name: "AES-GCM", iv }, key, ciphertext));
  }

  return {
    seal,
    open,
    encryptText: async (plaintext) => encodeBase64(await seal(plaintext)),
    async decryptText(sealed) {
      const bytes = decodeBase64(sealed);
      if (!bytes) throw new Error("The encrypted text is not valid base64.");
      return open(bytes);
    },
  };
}
