/** Builds and opens the entries of the shared device vault. */
import { encodeBase64, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { asRecord, isFilledText } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { randomBytes } from "@zanvo/zoda/platform/crypto";
import {
  decodeStoredBytes,
  derivePasswordKey,
  openSecrets,
  PIN_SALT_BYTES,
  sealSecrets,
} from "../profileEncryption";
import { isRecoveryConfirmationHash, newProfileHeader } from "../profileRules";
import type {
  AccountKey,
  BrowserProfileSecrets,
  LegacyDeviceProfileExport,
  NewBrowserProfile,
} from "../profileTypes";
import type { SharedDeviceVaultEntry } from "./vaultDocument";

/**
 * The secrets an entry cannot do without. Their order decides which name an error reports when
 * several are bad.
 */
const SECRET_NAMES = [
  "signingSeed",
  "signingPublicKey",
  "keyExchangePrivateKey",
  "accountContentKey",
  "cacheEncryptionKey",
] as const;

/**
 * The same account gets the same id in every browser, so saving it twice meets the same entry:
 * server "s1" and account "a7" give "v3:s1:a7". The id is also bound into the encrypted payload,
 * so payloads sealed under one format would not open under another.
 */
export function sharedProfileId({ serverIdentity, accountId }: AccountKey): string {
  return `v3:${serverIdentity}:${accountId}`;
}

/** Returns the trimmed PIN, which is what the key is derived from. */
export function validateSharedPin(pin: string | null | undefined): string {
  const trimmed = pin?.trim() ?? "";
  // " 1234 " passes as "1234", while "123" and a null PIN, which becomes empty text, are refused.
  if (!/^\d{4,12}$/.test(trimmed)) throw new Error("PIN must be 4–12 digits.");
  return trimmed;
}

export function validateSharedSecrets(secrets: unknown): asserts secrets is BrowserProfileSecrets {
  const invalid = firstInvalidSecret(secrets);
  // Names the field but not its value, so that no secret reaches an error message.
  if (invalid) throw new Error(`Profile secret ${invalid} is invalid.`);
}

export async function newEntry(profile: NewBrowserProfile): Promise<SharedDeviceVaultEntry> {
  const { secrets, recoveryConfirmationHash } = profile;
  const header = newProfileHeader(profile, {
    profileId: sharedProfileId(profile),
    serverIdentity: requiredField(profile.serverIdentity, "server identity"),
    serverUrl: withoutTrailingSlashes(profile.serverUrl.trim()),
    accountId: requiredField(profile.accountId, "account ID"),
    accountName: requiredField(profile.accountName, "account name"),
  });
  // Everything but "device" goes on to the PIN path, so the caller must have refused "passkey"
  // before.
  if (profile.protection === "device") return { header, secrets, recoveryConfirmationHash };
  // A fresh salt for each entry gives equal PINs different keys. It is stored beside the payload
  // because unlocking has to derive the key again.
  const salt = randomBytes(PIN_SALT_BYTES);
  return {
    header,
    ...(await sealSecrets(header.profileId, secrets, await derivePinKey(profile.pin, salt))),
    protector: { kind: "pin", salt: encodeBase64(salt) },
    recoveryConfirmationHash,
  };
}

/** Throws `ProfileDecryptionError` for a wrong PIN. */
export async function openEntry(
  entry: SharedDeviceVaultEntry,
  pin: string | null | undefined,
): Promise<BrowserProfileSecrets> {
  const secrets =
    entry.header.protection === "pin" ? await openPinEntry(entry, pin) : entry.secrets;
  // Decryption yields an unchecked JSON value, and a "device" entry comes straight from the
  // document, so both pass the same check. Its failure is a plain error, which the vault does not
  // count as a wrong PIN.
  validateSharedSecrets(secrets);
  return secrets;
}

/**
 * For a PIN entry this looks only at whether the parts are present. It needs no PIN and decrypts
 * nothing, so damaged ciphertext still counts as complete.
 */
export function isEntryComplete(entry: SharedDeviceVaultEntry): boolean {
  if (entry.header.protection !== "pin") return !firstInvalidSecret(entry.secrets);
  return Boolean(entry.payload && entry.wrappedProfileKey && entry.protector);
}

export function isEligibleForMigration(
  { header, secrets, recoveryConfirmationHash }: LegacyDeviceProfileExport,
  serverIdentity: string,
): boolean {
  // The entry is stored without encryption, so only profiles that had no PIN or passkey qualify,
  // and only those of this server.
  return (
    header.protection === "device" &&
    header.serverIdentity === serverIdentity &&
    isRecoveryConfirmationHash(recoveryConfirmationHash) &&
    !firstInvalidSecret(secrets)
  );
}

export function migratedEntry(
  { header, secrets, recoveryConfirmationHash }: LegacyDeviceProfileExport,
  serverUrl: string,
): SharedDeviceVaultEntry {
  // The id and URL are rewritten for the shared vault and old failures are cleared, while
  // `createdAt` and `updatedAt` stay, which keeps the profiles in their order. Nothing here is
  // asynchronous, so it can run inside an `updateVault` callback.
  return {
    header: {
      ...header,
      profileId: sharedProfileId(header),
      serverUrl: withoutTrailingSlashes(serverUrl.trim()),
      failedAttempts: 0,
      blockedUntil: null,
    },
    secrets,
    recoveryConfirmationHash,
  };
}

async function openPinEntry(
  { header, payload, wrappedProfileKey, protector }: SharedDeviceVaultEntry,
  pin: string | null | undefined,
): Promise<unknown> {
  if (!payload || !wrappedProfileKey || !protector) {
    throw new Error("This PIN profile is incomplete. Remove it and create it again.");
  }
  // A salt that is not valid base64 throws `ProfileDecryptionError`, so the vault treats it like a
  // wrong PIN.
  const pinKey = await derivePinKey(pin, decodeStoredBytes(protector.salt));
  return openSecrets(header.profileId, { payload, wrappedProfileKey }, pinKey);
}

/** No pepper goes in, because every browser on the device must derive the same key. */
function derivePinKey(pin: string | null | undefined, salt: Uint8Array): Promise<CryptoKey> {
  // The encoded PIN is a buffer of its own, which `derivePasswordKey` wipes. Validation trims here
  // on sealing and opening alike, so stray blanks cannot lead to another key.
  return derivePasswordKey(encodeUtf8(validateSharedPin(pin)), salt);
}

function firstInvalidSecret(secrets: unknown): string | undefined {
  return SECRET_NAMES.find((name) => !isFilledText(asRecord(secrets)[name]));
}

/**
 * Text of blanks alone counts as missing; anything else is returned trimmed.
 */
function requiredField(value: string, name: string): string {
  if (!value.trim()) throw new Error(`Missing ${name}.`);
  return value.trim();
}
