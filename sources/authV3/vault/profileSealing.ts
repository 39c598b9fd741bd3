/** Encrypts and decrypts the parts of a stored profile. */
import {
  decodeAnyBase64,
  decodeUtf8,
  encodeBase64Url,
  encodeUtf8,
  wipe,
} from "@zanvo/zoda/lib/bytes";
import { parseJson } from "@zanvo/zoda/lib/records";
import { AEAD_NONCE_BYTES, openAead, randomBytes, sealAead } from "@zanvo/zoda/platform/crypto";
import { PROFILE_PAYLOAD_TAG } from "../crypto/contextTags";
import type { SealedPayload } from "./profileRecords";

export function encryptBytes(
  plaintext: Uint8Array,
  key: Uint8Array,
  associatedData: string,
): SealedPayload {
  // A fresh random nonce for each call lets one key seal a payload again after every change. It is
  // stored beside the ciphertext because opening needs it.
  const nonce = randomBytes(AEAD_NONCE_BYTES);
  return {
    nonce: encodeBase64Url(nonce),
    ciphertext: encodeBase64Url(sealAead(plaintext, associatedData, nonce, key)),
  };
}

export function decryptBytes(
  sealed: SealedPayload,
  key: Uint8Array,
  associatedData: string,
): Uint8Array {
  const nonce = decodeAnyBase64(sealed.nonce);
  const ciphertext = decodeAnyBase64(sealed.ciphertext);
  // A field that does not decode skips openAead and ends in the same error as a wrong key or wrong
  // associated data.
  const plaintext = nonce && ciphertext && openAead(ciphertext, associatedData, nonce, key);
  if (!plaintext) throw unlockFailure();
  return plaintext;
}

export function encryptJson(
  value: unknown,
  key: Uint8Array,
  associatedData: string,
): SealedPayload {
  const plaintext = encodeUtf8(JSON.stringify(value));
  try {
    return encryptBytes(plaintext, key, associatedData);
  } finally {
    // encryptBytes is synchronous, so the ciphertext is complete before this runs. It also runs
    // when encryption throws.
    wipe(plaintext);
  }
}

export function decryptJson(
  sealed: SealedPayload,
  key: Uint8Array,
  associatedData: string,
): unknown {
  const plaintext = decryptBytes(sealed, key, associatedData);
  const value = parseJson(decodeUtf8(plaintext) ?? "");
  // Wiping before the check below clears the bytes on the failure path too.
  wipe(plaintext);
  // The error from JSON.parse would quote the secrets, so throw our own.
  if (value === undefined) throw unlockFailure();
  return value;
}

/** The associated data that binds a payload to its profile. */
export function profileAad(profileId: string): string {
  // The NUL marks where the tag ends and the profile id begins.
  return `${PROFILE_PAYLOAD_TAG}\0${profileId}`;
}

function unlockFailure(): Error {
  return new Error("Account profile unlock failed.");
}
