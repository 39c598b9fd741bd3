/**
 * A profile's unlock key is never stored in the clear. Its primary protector wraps it under a
 * device key, a PIN or a passkey; a profile with a PIN may also have a biometric protector.
 */
import {
  concatBytes,
  decodeAnyBase64,
  encodeBase64Url,
  encodeUtf8,
  wipe,
} from "@zanvo/zoda/lib/bytes";
import { argon2id, randomBytes } from "@zanvo/zoda/platform/crypto";
import {
  openBiometricStore,
  openSecureStore,
  type SecureStore,
} from "@zanvo/zoda/platform/secureStore";
import { PROFILE_UNLOCK_KEY_TAG } from "../crypto/contextTags";
import { createPasskey, getPasskeyWrappingKey } from "./passkeys";
import { validatePin } from "./pinRule";
import type {
  AccountProfileRecord,
  ProfileProtection,
  SealedPayload,
  UnlockKeyProtector,
} from "./profileRecords";
import { decryptBytes, encryptBytes } from "./profileSealing";

export type ProfileStorage = SecureStore;

const DEVICE_KEY_ITEM = "zanvo.auth-v3.device-key.";
const PIN_PEPPER_ITEM = "zanvo.auth-v3.pin-pepper.";
const BIOMETRIC_KEY_ITEM = "zanvo.auth-v3.biometric-key.";

const PIN_KEY_COST = { passes: 3, memoryKibibytes: 64 * 1024 } as const;

const biometricStore = openBiometricStore("zanvo-auth-v3-biometric", "Unlock this Zanvo account");

/**
 * The device has invalidated the biometric key, for example after a new fingerprint was enrolled.
 * Quick unlock must be set up again.
 */
export class BiometricKeyGoneError extends Error {
  constructor() {
    super("Biometric unlock was cancelled or is unavailable.");
  }
}

export function createDefaultProfileStorage(): ProfileStorage {
  return openSecureStore("zanvo-auth-v3-profiles");
}

export async function createProtector(
  storage: ProfileStorage,
  profileId: string,
  kind: ProfileProtection,
  unlockKey: Uint8Array,
  pin: string | undefined,
): Promise<UnlockKeyProtector> {
  if (kind === "pin") {
    validatePin(pin);
    const salt = randomBytes(16);
    const pepper = randomBytes(32);
    await storage.set(PIN_PEPPER_ITEM + profileId, encodeBase64Url(pepper));
    const pinKey = await derivePinKey(pin, salt, pepper).finally(() => wipe(pepper));
    return {
      kind,
      salt: encodeBase64Url(salt),
      wrappedUnlockKey: wrapUnlockKey(unlockKey, pinKey),
    };
  }
  if (kind === "passkey") {
    const { credentialId, prfSalt } = await createPasskey(profileId);
    const wrappingKey = await getPasskeyWrappingKey(credentialId, prfSalt);
    const wrappedUnlockKey = wrapUnlockKey(unlockKey, wrappingKey);
    return { kind, credentialId, prfSalt, wrappedUnlockKey };
  }
  const keyId = DEVICE_KEY_ITEM + profileId;
  return { kind, keyId, wrappedUnlockKey: await wrapUnderNewKey(storage, keyId, unlockKey) };
}

export async function unwrapPrimary(
  storage: ProfileStorage,
  { header, protector }: AccountProfileRecord,
  pin: string | undefined,
): Promise<Uint8Array> {
  return unwrapUnlockKey(
    protector.wrappedUnlockKey,
    await primaryWrappingKey(storage, header.profileId, protector, pin),
  );
}

export function createBiometricProtector(
  profileId: string,
  unlockKey: Uint8Array,
): Promise<SealedPayload> {
  return wrapUnderNewKey(biometricStore, BIOMETRIC_KEY_ITEM + profileId, unlockKey);
}

export async function unwrapBiometric({
  header,
  biometricProtector,
}: AccountProfileRecord): Promise<Uint8Array> {
  if (!biometricProtector) throw new Error("Biometric quick unlock is not configured.");
  // A cancelled prompt rejects; an empty result means that the key is missing or invalidated.
  const keyText = await biometricStore.get(BIOMETRIC_KEY_ITEM + header.profileId);
  if (!keyText) throw new BiometricKeyGoneError();
  return unwrapUnlockKey(biometricProtector, decodeKey(keyText));
}

export async function removeProtectorKeys(
  storage: ProfileStorage,
  profileId: string,
): Promise<void> {
  await storage.remove(DEVICE_KEY_ITEM + profileId);
  await removePinKeys(storage, profileId);
}

/** The keys that only a profile with a PIN has. */
export async function removePinKeys(storage: ProfileStorage, profileId: string): Promise<void> {
  await storage.remove(PIN_PEPPER_ITEM + profileId);
  await biometricStore.remove(BIOMETRIC_KEY_ITEM + profileId);
}

/** The pepper never leaves the device, so a stolen record cannot be brute-forced elsewhere. */
export async function derivePinKey(
  pin: string,
  salt: Uint8Array,
  pepper: Uint8Array,
): Promise<Uint8Array> {
  const password = concatBytes(encodeUtf8(pin), pepper);
  try {
    return await argon2id({ password, salt, ...PIN_KEY_COST, length: 32 });
  } finally {
    wipe(password);
  }
}

async function primaryWrappingKey(
  storage: ProfileStorage,
  profileId: string,
  protector: UnlockKeyProtector,
  pin: string | undefined,
): Promise<Uint8Array> {
  if (protector.kind === "passkey") {
    return getPasskeyWrappingKey(protector.credentialId, protector.prfSalt);
  }
  if (protector.kind === "device") return readKeyItem(storage, protector.keyId);
  validatePin(pin);
  const salt = decodeKey(protector.salt);
  const pepper = await readKeyItem(storage, PIN_PEPPER_ITEM + profileId);
  return derivePinKey(pin, salt, pepper).finally(() => wipe(pepper));
}

async function readKeyItem(storage: ProfileStorage, itemKey: string): Promise<Uint8Array> {
  const text = await storage.get(itemKey);
  if (!text) throw new Error("This profile cannot be unlocked on this device.");
  return decodeKey(text);
}

function decodeKey(text: string): Uint8Array {
  const key = decodeAnyBase64(text);
  if (!key) throw new Error("Account profile unlock failed.");
  return key;
}

async function wrapUnderNewKey(
  store: SecureStore,
  itemKey: string,
  unlockKey: Uint8Array,
): Promise<SealedPayload> {
  const wrappingKey = randomBytes(32);
  const keyText = encodeBase64Url(wrappingKey);
  // Wrap before storing: the store may prompt the user, and meanwhile the profile can be locked and
  // its unlock key wiped.
  const wrapped = wrapUnlockKey(unlockKey, wrappingKey);
  await store.set(itemKey, keyText);
  return wrapped;
}

/** Wipes the wrapping key, as `unwrapUnlockKey` does: it has no other use. */
function wrapUnlockKey(unlockKey: Uint8Array, wrappingKey: Uint8Array): SealedPayload {
  try {
    return encryptBytes(unlockKey, wrappingKey, PROFILE_UNLOCK_KEY_TAG);
  } finally {
    wipe(wrappingKey);
  }
}

function unwrapUnlockKey(wrapped: SealedPayload, wrappingKey: Uint8Array): Uint8Array {
  try {
    return decryptBytes(wrapped, wrappingKey, PROFILE_UNLOCK_KEY_TAG);
  } finally {
    wipe(wrappingKey);
  }
}
