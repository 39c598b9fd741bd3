/** Makes and recovers the key that wraps a profile key, for each kind of protection. */
import { PROFILE_PIN_PEPPER_TAG } from "@zanvo/zoda/authV3/crypto/contextTags";
import type { ProfileProtection } from "@zanvo/zoda/authV3/vault/profileRecords";
import { concatBytes, encodeBase64, encodeUtf8, wipe } from "@zanvo/zoda/lib/bytes";
import { randomBytes } from "@zanvo/zoda/platform/crypto";
import { subtle } from "@zanvo/zoda/platform/crypto/subtle";
import { decodeStoredBytes, derivePasswordKey, PIN_SALT_BYTES } from "../profileEncryption";
import { createPasskeyWrappingKey, getPasskeyWrappingKey } from "./passkeyWrappingKey";
import {
  type BrowserProfileProtector,
  type BrowserProfileRecord,
  validateNewPin,
  validatePin,
} from "./profileRecord";
import { readKey, type VaultKeys } from "./vaultDatabase";

export interface NewProtector {
  readonly protector: BrowserProfileProtector;
  readonly wrappingKey: CryptoKey;
  /** To be stored together with the record. */
  readonly keys: VaultKeys;
}

/**
 * Only the device kind stores the wrapping key itself. The PIN kind stores a pepper key and
 * derives the rest, and the passkey kind stores no key at all.
 */
export async function createProtector(
  profileId: string,
  protection: ProfileProtection,
  pin?: string | null,
): Promise<NewProtector> {
  switch (protection) {
    case "device": {
      const keyId = `device:${profileId}`;
      // False makes the key non-extractable: the database can hold the key object, but scripts
      // cannot read its bytes.
      const wrappingKey = await subtle.generateKey({ name: "AES-GCM", length: 256 }, false, [
        "encrypt",
        "decrypt",
      ]);
      const keys = new Map([[keyId, wrappingKey]]);
      return { protector: { kind: "device", keyId }, wrappingKey, keys };
    }
    case "pin": {
      const pepperKeyId = `pin-pepper:${profileId}`;
      const pepperKey = await generateHmacKey(["sign"]);
      const salt = randomBytes(PIN_SALT_BYTES);
      return {
        protector: { kind: "pin", salt: encodeBase64(salt), pepperKeyId },
        wrappingKey: await derivePinWrappingKey(validateNewPin(pin), salt, pepperKey, profileId),
        keys: new Map([[pepperKeyId, pepperKey]]),
      };
    }
    case "passkey": {
      // The wrapping key is split off so that the rest, the credential id and salt, can be spread
      // into the protector without putting the key into the record.
      const { wrappingKey, ...passkey } = await createPasskeyWrappingKey(profileId);
      return { protector: { kind: "passkey", ...passkey }, wrappingKey, keys: new Map() };
    }
  }
}

/**
 * Must repeat exactly what createProtector did for the same kind. The PIN goes through
 * validatePin, not validateNewPin, so a common PIN fails as a wrong one rather than with advice to
 * choose another.
 */
export async function resolveWrappingKey(
  { protector, header }: BrowserProfileRecord,
  pin?: string | null,
): Promise<CryptoKey> {
  switch (protector.kind) {
    case "device":
      return requireKey(protector.keyId);
    case "pin":
      return derivePinWrappingKey(
        validatePin(pin),
        decodeStoredBytes(protector.salt),
        await requireKey(protector.pepperKeyId),
        header.profileId,
      );
    case "passkey":
      return getPasskeyWrappingKey(protector.credentialId, protector.prfSalt);
  }
}

export function generateHmacKey(usages: readonly KeyUsage[]): Promise<CryptoKey> {
  return subtle.generateKey({ name: "HMAC", hash: "SHA-256", length: 256 }, false, usages);
}

/** The pepper ties the key to this browser, so a copied record cannot be brute-forced elsewhere. */
async function derivePinWrappingKey(
  pin: string,
  salt: Uint8Array,
  pepperKey: CryptoKey,
  profileId: string,
): Promise<CryptoKey> {
  // Tag, line break and profile id are part of the derivation. Changing any of them makes existing
  // PIN profiles impossible to open.
  const pepperInput = encodeUtf8(`${PROFILE_PIN_PEPPER_TAG}\n${profileId}`);
  const pepper = new Uint8Array(await subtle.sign("HMAC", pepperKey, pepperInput));
  const pinBytes = encodeUtf8(pin);
  // The PIN "4071" gives 4 bytes and the HMAC-SHA-256 pepper 32, so 36 bytes are stretched. The
  // two parts are wiped here, and derivePasswordKey wipes the joined copy.
  const password = concatBytes(pinBytes, pepper);
  wipe(pinBytes, pepper);
  return derivePasswordKey(password, salt);
}

async function requireKey(keyId: string): Promise<CryptoKey> {
  // The key is gone if, for example, the profile was removed in another window after its record
  // was read.
  const key = await readKey(keyId);
  if (!key) throw new Error("This profile cannot be unlocked on this browser.");
  return key;
}
