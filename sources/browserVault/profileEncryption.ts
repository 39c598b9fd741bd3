/** Encrypts a profile's secrets under a random profile key, and that key under a wrapping key. */
import {
  PROFILE_PAYLOAD_TAG,
  PROFILE_WRAPPED_KEY_TAG,
} from "@zanvo/zoda/authV3/crypto/contextTags";
import { decodeBase64, decodeUtf8, encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { parseJson } from "@zanvo/zoda/lib/records";
import { filledText } from "@zanvo/zoda/lib/schemas";
import { argon2id, randomBytes } from "@zanvo/zoda/platform/crypto";
import { subtle } from "@zanvo/zoda/platform/crypto/subtle";
import * as v from "valibot";
import type { BrowserProfileSecrets } from "./profileTypes";

type Bytes = Uint8Array<ArrayBuffer>;

export const PIN_SALT_BYTES = 16;

export const encryptedBytesSchema = v.object({ iv: filledText, ciphertext: filledText });

/** AES-256-GCM with the tag behind the ciphertext. Both fields are standard base64. */
export type EncryptedBytes = v.InferOutput<typeof encryptedBytesSchema>;

export interface SealedSecrets {
  readonly payload: EncryptedBytes;
  readonly wrappedProfileKey: EncryptedBytes;
}

/** The key is wrong or the data is damaged; AES-GCM cannot tell which. */
export class ProfileDecryptionError extends Error {
  constructor() {
    super("The profile could not be unlocked.");
  }
}

/** The device could not hash the PIN, mostly for want of memory. That says nothing about the PIN. */
export class PinHashingError extends Error {
  constructor(cause: unknown) {
    super("This device could not check the PIN. Close some other tabs and try again.", { cause });
  }
}

export async function sealSecrets(
  profileId: string,
  secrets: BrowserProfileSecrets,
  wrappingKey: CryptoKey,
): Promise<SealedSecrets> {
  const profileKey = randomBytes(32);
  const plaintext = encodeUtf8(JSON.stringify(secrets));
  try {
    const payloadKey = await importAesKey(profileKey);
    return {
      payload: await encryptBytes(plaintext, payloadKey, payloadContext(profileId)),
      wrappedProfileKey: await encryptBytes(profileKey, wrappingKey, PROFILE_WRAPPED_KEY_TAG),
    };
  } finally {
    wipe(profileKey, plaintext);
  }
}

/** The decrypted JSON value, which each vault checks by its own rule. */
export async function openSecrets(
  profileId: string,
  { payload, wrappedProfileKey }: SealedSecrets,
  wrappingKey: CryptoKey,
): Promise<unknown> {
  const profileKey = await decryptBytes(wrappedProfileKey, wrappingKey, PROFILE_WRAPPED_KEY_TAG);
  let plaintext: Bytes | undefined;
  try {
    const payloadKey = await importAesKey(profileKey);
    plaintext = await decryptBytes(payload, payloadKey, payloadContext(profileId));
    // JSON.parse would quote the secrets in its error.
    const secrets = parseJson(decodeUtf8(plaintext) ?? "");
    if (secrets === undefined) throw new ProfileDecryptionError();
    return secrets;
  } finally {
    wipe(profileKey, plaintext);
  }
}

/** Argon2id with 64 MiB and three passes. Wipes `password`. */
export async function derivePasswordKey(password: Bytes, salt: Uint8Array): Promise<CryptoKey> {
  try {
    const hash = { password, salt, passes: 3, memoryKibibytes: 65_536, length: 32 };
    const key = await argon2id(hash).catch((error: unknown) => {
      throw new PinHashingError(error);
    });
    return await importWrappingKey(key);
  } finally {
    wipe(password);
  }
}

/** Wipes `bytes`. */
export async function importWrappingKey(bytes: Uint8Array): Promise<CryptoKey> {
  const copy = new Uint8Array(bytes);
  try {
    return await importAesKey(copy);
  } finally {
    wipe(bytes, copy);
  }
}

/** Decodes a stored salt or id. Damaged text fails like any other undecryptable record. */
export function decodeStoredBytes(text: string): Bytes {
  const bytes = decodeBase64(text);
  if (!bytes) throw new ProfileDecryptionError();
  return bytes;
}

function importAesKey(bytes: Bytes): Promise<CryptoKey> {
  return subtle.importKey("raw", bytes, "AES-GCM", false, ["encrypt", "decrypt"]);
}

function payloadContext(profileId: string): string {
  return `${PROFILE_PAYLOAD_TAG}\0${profileId}`;
}

async function encryptBytes(
  bytes: Bytes,
  key: CryptoKey,
  context: string,
): Promise<EncryptedBytes> {
  const iv = randomBytes(12);
  const ciphertext = await subtle.encrypt(aesGcm(iv, context), key, bytes);
  return { iv: encodeBase64(iv), ciphertext: encodeBase64(new Uint8Array(ciphertext)) };
}

async function decryptBytes(
  sealed: EncryptedBytes,
  key: CryptoKey,
  context: string,
): Promise<Bytes> {
  const parameters = aesGcm(decodeStoredBytes(sealed.iv), context);
  try {
    return new Uint8Array(
      await subtle.decrypt(parameters, key, decodeStoredBytes(sealed.ciphertext)),
    );
  } catch {
    throw new ProfileDecryptionError();
  }
}

function aesGcm(iv: Bytes, context: string): AesGcmParams {
  return { name: "AES-GCM", iv, additionalData: encodeUtf8(context), tagLength: 128 };
}
