/*
 * Seals, lists, unlocks, replaces and removes account profiles in one browser's database. A new
 * profile is validated, encrypted, and then written with its keys in one transaction. Unlocking
 * reads the record, checks the MAC over its attempt state, opens the secrets and writes the
 * changed header back under a new MAC. Whatever changes a stored profile runs under a lock named
 * after the profile id, while listing and availability checks read without it.
 */
import { normalizeAccountServerUrl } from "@zanvo/zoda/authV3/account/browserAccountRequests";
import { passkeyProfileProtectionSupported } from "@zanvo/zoda/authV3/vault/passkeys";
import {
  PROFILE_RECORD_FORMAT,
  type ProfileProtection,
  required,
} from "@zanvo/zoda/authV3/vault/profileRecords";
import { withCrossWindowLock } from "@zanvo/zoda/platform/browser/crossWindow";
import { cryptoReady } from "@zanvo/zoda/platform/crypto";
import {
  openSecrets,
  PinHashingError,
  ProfileDecryptionError,
  sealSecrets,
} from "../profileEncryption";
import {
  assertRecoveryConfirmationHash,
  assertRecoveryKeyMatches,
  headerAfterRecoveryConfirmation,
  headerAfterUnlock,
  newestFirst,
  newProfileHeader,
  PROFILE_ALREADY_SAVED,
  PROFILE_NOT_FOUND,
} from "../profileRules";
import type {
  AccountKey,
  BrowserProfileHeader,
  BrowserProfileVault,
  LegacyDeviceProfileExport,
  NewBrowserProfile,
  UnlockedBrowserProfile,
} from "../profileTypes";
import {
  assertAttemptAllowed,
  countsAttempts,
  headerAfterFailure,
  headerAfterUse,
  MAX_FAILED_ATTEMPTS,
  signAttemptState,
  verifyAttemptGuard,
  withAttemptsLeft,
} from "./attemptGuard";
import { createProtector, generateHmacKey, resolveWrappingKey } from "./profileProtectors";
import {
  type BrowserProfileRecord,
  keyIdsOf,
  parseCurrentProfileRecord,
  validateNewPin,
  validateSecrets,
} from "./profileRecord";
import {
  migrationMark,
  readActiveProfileId,
  readKey,
  readMeta,
  readStoredProfile,
  readStoredProfiles,
  removeStoredProfile,
  storeNewProfile,
  writeActiveProfileId,
  writeMeta,
  writeRecord,
} from "./vaultDatabase";

/** The profiles of one browser, kept in its indexed database under keys that it never exports. */
export class AuthV3ProfileVault implements BrowserProfileVault {
  supportsPasskeys(): boolean {
    return passkeyProfileProtectionSupported();
  }

  assertProtection(protection: ProfileProtection, pin?: string | null): void {
    if (protection === "pin") validateNewPin(pin);
    if (protection === "passkey" && !this.supportsPasskeys()) {
      throw new Error("Passkey protection is not available in this browser.");
    }
  }

  async listProfiles(): Promise<BrowserProfileHeader[]> {
    const stored = await readStoredProfiles();
    // A value that does not parse as a current record becomes an empty array, so flatMap drops it
    // and one outdated profile cannot break the whole list.
    return newestFirst(stored.flatMap((value) => parseCurrentProfileRecord(value)?.header ?? []));
  }

  getActiveProfileId(): Promise<string | null> {
    return readActiveProfileId();
  }

  createProfile(profile: NewBrowserProfile): Promise<UnlockedBrowserProfile> {
    return this.storeProfile(profile, { replace: false });
  }

  replaceProfile(profile: NewBrowserProfile): Promise<UnlockedBrowserProfile> {
    return this.storeProfile(profile, { replace: true });
  }

  /**
   * Answers without prompting or counting anything. The record must parse, its failures must be
   * below the limit if they count, the keys it names must exist and its guard must verify. A
   * temporary block is not looked at here, so true does not promise that the next unlock is
   * allowed.
   */
  async canUnlock(account: AccountKey): Promise<boolean> {
    const record = await readCurrentRecord(profileIdOf(account));
    if (!record) return false;
    if (countsAttempts(record) && record.header.failedAttempts >= MAX_FAILED_ATTEMPTS) return false;
    const keys = await Promise.all(keyIdsOf(record).map(readKey));
    return keys.every(Boolean) && (await verifiedGuardKey(record)) !== null;
  }

  /**
   * The limit check and the loading of the crypto library come before the try block, so a refusal
   * or a load failure there leaves the attempt state untouched. From openRecord on, an outcome is
   * written back before the caller learns of it, except when hashing the PIN itself failed.
   */
  unlock(profileId: string, pin?: string | null): Promise<UnlockedBrowserProfile> {
    return withProfileLock(profileId, async () => {
      const { record } = await readGuardedRecord(profileId);
      const isCounted = countsAttempts(record);
      if (isCounted) assertAttemptAllowed(record.header);
      // If the library cannot be loaded, that must not count as a failed attempt.
      await cryptoReady();
      try {
        const secrets = await openRecord(record, pin);
        validateSecrets(secrets);
        const header = await recordAttempt(profileId, record, (current) =>
          headerAfterUnlock(current, secrets),
        );
        await writeActiveProfileId(profileId);
        return { header, secrets };
      } catch (error) {
        // The hashing broke down, which says nothing about whether the PIN was right, so no
        // attempt is recorded.
        if (error instanceof PinHashingError) throw error;
        // The failure is stored before the error is thrown, so closing the window after seeing the
        // error does not undo the count. If this write fails, its own error reaches the caller
        // instead.
        const header = await recordAttempt(
          profileId,
          record,
          isCounted ? headerAfterFailure : headerAfterUse,
        );
        throw record.protector.kind === "pin" ? withAttemptsLeft(error, header) : error;
      }
    });
  }

  selectProfile(profileId: string): Promise<void> {
    return withProfileLock(profileId, async () => {
      // Only existence is checked, not the format, so a record that cannot be unlocked any more
      // can still be made the active one.
      if ((await readStoredProfile(profileId)) === undefined) throw new Error(PROFILE_NOT_FOUND);
      await writeActiveProfileId(profileId);
    });
  }

  confirmRecovery(profileId: string, recoveryKey: string): Promise<void> {
    return withProfileLock(profileId, async () => {
      const record = await readCurrentRecord(profileId);
      if (!record) throw new Error(PROFILE_NOT_FOUND);
      await assertRecoveryKeyMatches(recoveryKey, record.recoveryConfirmationHash);
      const header = headerAfterRecoveryConfirmation(record.header);
      // The stored guard is kept without signing again, because it covers only the failure count
      // and block time. This holds as long as confirming recovery changes neither; otherwise the
      // next unlock would reject the record as modified.
      await writeRecord(profileId, { ...record, header });
    });
  }

  removeProfile(profileId: string): Promise<void> {
    return withProfileLock(profileId, () => removeStoredProfile(profileId));
  }

  /** Counts as an unlock in every respect. Null unless the profile is device-protected. */
  async exportDeviceProfileForSharedVault(
    profileId: string,
  ): Promise<LegacyDeviceProfileExport | null> {
    const record = await readCurrentRecord(profileId);
    // Leaves before unlock for a missing or outdated record too, so those give null rather than an
    // error and no PIN or passkey is asked for.
    if (record?.protector.kind !== "device") return null;
    const { recoveryConfirmationHash } = record;
    return { ...(await this.unlock(profileId)), recoveryConfirmationHash };
  }

  async hasCompletedSharedDeviceVaultMigration(serverIdentity: string): Promise<boolean> {
    // Storing a new profile deletes this mark, so the answer can go from true back to false.
    return (await readMeta(migrationMark(required(serverIdentity, "server identity")))) === 1;
  }

  async markSharedDeviceVaultMigrationCompleted(serverIdentity: string): Promise<void> {
    await writeMeta(migrationMark(required(serverIdentity, "server identity")), 1);
  }

  private async storeProfile(
    profile: NewBrowserProfile,
    { replace }: { readonly replace: boolean },
  ): Promise<UnlockedBrowserProfile> {
    // Input is checked before the lock is taken, so a bad profile neither waits for another window
    // nor touches what is stored.
    validateSecrets(profile.secrets);
    assertRecoveryConfirmationHash(profile.recoveryConfirmationHash);
    this.assertProtection(profile.protection, profile.pin);
    const profileId = profileIdOf(profile);
    return withProfileLock(profileId, async () => {
      // Read raw rather than parsed, so a record of an older format also counts as already saved,
      // and its keys can be found and deleted when it is replaced.
      const existing = await readStoredProfile(profileId);
      if (existing !== undefined && !replace) throw new Error(PROFILE_ALREADY_SAVED);
      // Sealing may prompt for a passkey or fail. Nothing has been written by then, so the
      // existing profile survives a cancelled replacement.
      const { record, keys } = await sealNewProfile(profileId, profile);
      await storeNewProfile(record, keys, existing);
      return { header: record.header, secrets: { ...profile.secrets } };
    });
  }
}

/** Held across the PIN derivation or passkey prompt, so that parallel guesses are all counted. */
function withProfileLock<Result>(
  profileId: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  return withCrossWindowLock(`zanvo-auth-v3-vault:${profileId}`, operation);
}

/**
 * Server "s1" and account "ada" give "s1::ada". This id is the database key, names the lock, is
 * part of the ids of the stored keys and is bound into the encryption, so a change to its form
 * would orphan every stored profile.
 */
function profileIdOf({ serverIdentity, accountId }: AccountKey): string {
  return `${required(serverIdentity, "server identity")}::${required(accountId, "account ID")}`;
}

async function sealNewProfile(profileId: string, profile: NewBrowserProfile) {
  const header = newProfileHeader(profile, {
    profileId,
    serverIdentity: profile.serverIdentity.trim(),
    serverUrl: normalizeAccountServerUrl(required(profile.serverUrl, "server URL")),
    accountId: profile.accountId.trim(),
    accountName: required(profile.accountName, "account name"),
  });
  const { protector, wrappingKey, keys } = await createProtector(
    profileId,
    profile.protection,
    profile.pin,
  );
  // Key ids are derived from the profile id, so a replacement reuses the same ones. That is why
  // storing deletes the old keys before it puts the new ones.
  const attemptGuardKeyId = `attempt-guard:${profileId}`;
  const guardKey = await generateHmacKey(["sign", "verify"]);
  const record: BrowserProfileRecord = {
    format: PROFILE_RECORD_FORMAT,
    recordVersion: 1,
    header,
    ...(await sealSecrets(profileId, profile.secrets, wrappingKey)),
    protector,
    recoveryConfirmationHash: profile.recoveryConfirmationHash,
    attemptGuardKeyId,
    attemptGuard: await signAttemptState(header, guardKey),
  };
  // The protector's map is read-only to callers, so the guard key goes into a copy. Both must be
  // stored with the record, which cannot be unlocked without them.
  return { record, keys: new Map(keys).set(attemptGuardKeyId, guardKey) };
}

async function readCurrentRecord(profileId: string): Promise<BrowserProfileRecord | null> {
  return parseCurrentProfileRecord(await readStoredProfile(profileId));
}

/** Blanks around a PIN count only if it was chosen with them, which older versions allowed. */
async function openRecord(
  record: BrowserProfileRecord,
  typedPin: string | null | undefined,
): Promise<unknown> {
  const open = async (pin: string | null | undefined) =>
    openSecrets(record.header.profileId, record, await resolveWrappingKey(record, pin));
  // Typing " 4071 " tries that text first and then "4071", whereas typing "4071" fails at once
  // because trimming changes nothing. Only a failed decryption leads to the second try; a missing
  // key or a hashing error is passed on. The caller records both tries as one attempt.
  try {
    return await open(typedPin);
  } catch (error) {
    const pin = typedPin?.trim();
    if (!pin || pin === typedPin || !(error instanceof ProfileDecryptionError)) throw error;
    return open(pin);
  }
}

async function verifiedGuardKey(record: BrowserProfileRecord): Promise<CryptoKey | null> {
  const guardKey = await readKey(record.attemptGuardKeyId);
  // A missing key and a guard that does not match both give null, so callers cannot tell them
  // apart.
  return guardKey && (await verifyAttemptGuard(record, guardKey)) ? guardKey : null;
}

/**
 * Tells apart three cases that need different messages: nothing stored, a record of an older
 * format, and an attempt state whose guard does not verify.
 */
async function readGuardedRecord(profileId: string) {
  const stored = await readStoredProfile(profileId);
  if (stored === undefined) throw new Error(PROFILE_NOT_FOUND);
  const record = parseCurrentProfileRecord(stored);
  if (!record) {
    throw new Error(
      "This browser profile predates the current Auth V3 security baseline. Reconnect or recover the account.",
    );
  }
  const guardKey = await verifiedGuardKey(record);
  if (!guardKey) {
    throw new Error("This profile unlock state was modified and requires account recovery.");
  }
  return { record, guardKey };
}

/**
 * Reads the record again before writing. Without Web Locks another window may have removed or replaced
 * it during the attempt, and writing the old one back would leave a record without its keys.
 */
async function recordAttempt(
  profileId: string,
  attempted: BrowserProfileRecord,
  change: (header: BrowserProfileHeader) => BrowserProfileHeader,
): Promise<BrowserProfileHeader> {
  const { record, guardKey } = await readGuardedRecord(profileId);
  // Each sealing draws a new IV, so the payload's IV identifies it. A different one means that the
  // profile was replaced during the attempt, whose result must not be applied to the new profile.
  if (record.payload.iv !== attempted.payload.iv) throw new Error(PROFILE_NOT_FOUND);
  // The change starts from the header just read, so a failure stored by another window in the
  // meantime is added to, not overwritten.
  const header = change(record.header);
  const attemptGuard = await signAttemptState(header, guardKey);
  await writeRecord(profileId, { ...record, header, attemptGuard });
  return header;
}
