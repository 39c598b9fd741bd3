/*
 * Stores each account profile as one item holding a header and a payload encrypted under a random
 * unlock key, which the profile's protectors wrap. Unlocking recovers that key, decrypts the
 * payload and leaves the result in `active`, closing whatever was open before. Later changes to
 * the secrets take the key from the open profile or from an exported session key. Record changes
 * are made inside a queue keyed by profile id, and index changes in a queue of their own, so that
 * concurrent callers do not overwrite each other.
 */
import { decodeAnyBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import {
  normalizePairedMachineIdentity,
  type PairedMachineIdentity,
} from "@zanvo/zoda/pairing/pairingIdentity";
import { cryptoReady, randomBytes } from "@zanvo/zoda/platform/crypto";
import { normalizeServerUrl } from "../account/serverUrlPolicy";
import { validatePin } from "./pinRule";
import {
  BiometricKeyGoneError,
  createBiometricProtector,
  createDefaultProfileStorage,
  createProtector,
  type ProfileStorage,
  removePinKeys,
  removeProtectorKeys,
  unwrapBiometric,
  unwrapPrimary,
} from "./profileProtectors";
import {
  type AccountProfileHeader,
  type AccountProfileRecord,
  type AccountProfileSecrets,
  PROFILE_RECORD_FORMAT,
  type ProfileProtection,
  parseProfileRecord,
  profileIdentity,
  required,
  type TransportPreference,
  validateSecrets,
} from "./profileRecords";
import { decryptJson, encryptJson, profileAad } from "./profileSealing";
import { assertNotBlocked } from "./unlockBlock";
import { UnlockedAccountProfile } from "./unlockedProfile";

/**
 * Also the queue key for changes to the index.
 */
const INDEX_ITEM = "zanvo.auth-v3.profile-index";
const ACTIVE_ITEM = "zanvo.auth-v3.active-profile";
const REOPEN_ITEM = "zanvo.auth-v3.reopen-after-restart";
/**
 * A prefix: the profile id is appended, which gives each profile its own item.
 */
const RECORD_ITEM = "zanvo.auth-v3.profile.";

/**
 * Both the cap on new blocks and the longest block that is believed when read back. If new blocks
 * could exceed the second limit, they would be ignored as clock errors.
 */
const LONGEST_BLOCK_MS = 256_000;

/** How long after reloading into a new UI the app may reopen the profile automatically. */
export const REOPEN_AFTER_RESTART_MS = 120_000;

export interface NewAccountProfile {
  readonly serverId: string;
  readonly serverUrl: string;
  readonly accountId: string;
  readonly accountName: string;
  /** The paired computer, used when the secrets do not name it. */
  readonly pairedMachine?: PairedMachineIdentity;
  readonly protection: ProfileProtection;
  /**
   * Checked against the PIN rule only when `protection` is "pin".
   */
  readonly pin?: string;
  /**
   * Accepted only together with PIN protection; otherwise storing the profile throws.
   */
  readonly biometricQuickUnlock?: boolean;
  readonly transportPreference?: TransportPreference;
  readonly secrets: AccountProfileSecrets;
}

export interface ProfileUnlockRequest {
  readonly profileId: string;
  /**
   * Not used for an unlock with `useBiometric`.
   */
  readonly pin?: string;
  readonly useBiometric?: boolean;
}

/**
 * The phone's account profiles, encrypted in its secure store. At most one is unlocked at a time.
 */
export class AccountProfileVault {
  /**
   * Assigned only in `open` and `lock`, which close the previous profile before letting go of it.
   */
  private active: UnlockedAccountProfile | null = null;

  /**
   * Serializes record changes. A session may be refreshed during a prompt or PIN hashing, so each
   * change re-reads the record inside this queue instead of writing back a stale copy.
   */
  private readonly enqueue = createKeyedQueue<string>();

  constructor(private readonly storage: ProfileStorage = createDefaultProfileStorage()) {}

  /**
   * Needs no unlock key, since headers lie outside the encrypted payload. Ids whose record is
   * absent or unreadable are left out, and the latest change comes first, which may be a failed
   * unlock.
   */
  async listProfiles(): Promise<AccountProfileHeader[]> {
    const profileIds = await this.readIndex();
    const records = await Promise.all(profileIds.map((profileId) => this.readRecord(profileId)));
    return records
      .filter((record) => record !== null)
      .map(({ header }) => header)
      .sort((one, other) => other.updatedAt - one.updatedAt);
  }

  /**
   * The selection outlasts `lock`, so an id here does not mean that the profile is open.
   */
  async getActiveProfileId(): Promise<string | null> {
    return (await this.storage.get(ACTIVE_ITEM))?.trim() || null;
  }

  getUnlockedProfile(): UnlockedAccountProfile | null {
    return this.active;
  }

  createProfile(profile: NewAccountProfile): Promise<UnlockedAccountProfile> {
    return this.storeProfile(profile, { replacesPin: false });
  }

  /** Like `createProfile`, but takes the place of the account's stored profile if that has a PIN. */
  replacePinProfile(profile: NewAccountProfile): Promise<UnlockedAccountProfile> {
    // With PIN protection for the new profile this acts just like `createProfile` and refuses an
    // account that is already stored.
    return this.storeProfile(profile, { replacesPin: profile.protection === "device" });
  }

  private async storeProfile(
    profile: NewAccountProfile,
    options: { readonly replacesPin: boolean },
  ): Promise<UnlockedAccountProfile> {
    // Input is checked before anything is queued or stored.
    validateSecrets(profile.secrets);
    if (profile.protection === "pin") validatePin(profile.pin);
    else if (profile.biometricQuickUnlock) {
      throw new Error("Biometric quick unlock can only be added to a PIN-protected profile.");
    }
    const profileId = profileIdentity(profile.serverId, profile.accountId);
    // The check for an existing record and the write share one queue turn, so two simultaneous
    // creations for one account cannot both find the place free.
    return this.enqueue(profileId, () => this.storeNewProfile(profileId, profile, options));
  }

  /**
   * Unwrapping runs outside the queue, so a slow prompt does not hold up a session refresh. Any
   * error inside the `try` block counts as a failed attempt, so checks that must not count belong
   * before it.
   */
  async unlock({
    profileId,
    pin,
    useBiometric,
  }: ProfileUnlockRequest): Promise<UnlockedAccountProfile> {
    const record = await this.requireRecord(profileId);
    // Refusing here means that an attempt during a block neither tests the PIN nor raises the
    // count.
    assertNotBlocked(record.header.blockedUntil, LONGEST_BLOCK_MS);
    // This often runs first at start-up, and an uninitialized library would count as a failed
    // attempt.
    await cryptoReady();
    // Declared outside the `try` block so that the error path can wipe it; it is still undefined
    // if unwrapping failed.
    let unlockKey: Uint8Array | undefined;
    try {
      unlockKey = useBiometric
        ? await unwrapBiometric(record)
        : await unwrapPrimary(this.storage, record, pin);
      const profile = await this.recordUnlock(profileId, unlockKey);
      await this.storage.set(ACTIVE_ITEM, profileId);
      // From here the opened profile owns the key. An earlier failure leaves the previously open
      // profile as it was.
      return this.open(profile);
    } catch (error) {
      wipe(unlockKey);
      // Awaited before rethrowing, so the count and block are stored by the time the caller can
      // try again.
      await this.recordFailedAttempt(profileId, error instanceof BiometricKeyGoneError);
      throw error;
    }
  }

  async enableBiometricQuickUnlock(profile: UnlockedAccountProfile): Promise<void> {
    profile.assertOpen();
    const { profileId } = profile.header;
    const { header, biometricProtector } = await this.requireRecord(profileId);
    if (header.protection !== "pin") {
      throw new Error("Set a PIN before enabling biometric unlock.");
    }
    // If only the flag or only the protector is present, setup runs again and writes both.
    if (header.biometricQuickUnlock && biometricProtector) return;
    // The profile may have been locked during the read, and closing wipes the key that is about to
    // be wrapped.
    profile.assertOpen();
    const protector = await createBiometricProtector(profileId, profile.unlockKey);
    await this.changeRecord(profileId, (record) => {
      record.biometricProtector = protector;
      record.header.biometricQuickUnlock = true;
    });
    // The queue changed a freshly read record, so the open profile's own header has to be updated
    // as well.
    profile.header.biometricQuickUnlock = true;
  }

  async updateSecrets(
    profile: UnlockedAccountProfile,
    patch: Partial<AccountProfileSecrets>,
  ): Promise<void> {
    profile.assertOpen();
    const { profileId } = profile.header;
    await this.changeRecord(profileId, (record) => {
      // Checked again because a lock while waiting in the queue would have blanked the secrets
      // that are sealed below.
      profile.assertOpen();
      // With "A" in memory and "B" stored, an empty patch leaves "B" in both places. A token "C"
      // in the patch wins, because the patch is applied last.
      const stored = openSecrets(record, profileId, profile.unlockKey);
      // Keep the stored refresh token: a refresh since the unlock would have spent the one in
      // memory.
      Object.assign(profile.secrets, { refreshToken: stored.refreshToken }, patch);
      sealSecrets(record, profileId, profile.unlockKey, profile.secrets);
    });
  }

  /**
   * Works while the vault is locked, as the key comes from `exportSessionKey` rather than from
   * `active`. It only reads, so it skips the queue.
   */
  async readSecretsWithSessionKey(
    profileId: string,
    sessionKey: string,
  ): Promise<AccountProfileSecrets> {
    const record = await this.requireRecord(profileId);
    return withSessionKey(sessionKey, (unlockKey) => openSecrets(record, profileId, unlockKey));
  }

  async updateSecretsWithSessionKey(
    profileId: string,
    sessionKey: string,
    patch: Partial<AccountProfileSecrets>,
  ): Promise<AccountProfileSecrets> {
    // Merges into the stored secrets and leaves any open profile's copy alone, which is why
    // `updateSecrets` reads the stored refresh token first.
    return this.changeRecord(profileId, (record) =>
      withSessionKey(sessionKey, (unlockKey) => {
        const secrets = { ...openSecrets(record, profileId, unlockKey), ...patch };
        sealSecrets(record, profileId, unlockKey, secrets);
        return secrets;
      }),
    );
  }

  /**
   * Stores no key, so reopening still has to go through `unlock`.
   */
  async rememberForRestart(profileId: string, at = Date.now()): Promise<void> {
    await this.storage.set(REOPEN_ITEM, JSON.stringify({ profileId, at }));
  }

  /**
   * Returns the profile that the app may reopen without prompting. Reading consumes the entry,
   * valid or not.
   */
  async takeProfileToReopen(now = Date.now()): Promise<AccountProfileHeader | null> {
    const text = await this.storage.get(REOPEN_ITEM);
    if (!text) return null;
    // Removed before any check, so an entry that leads to a failed reopening is not tried again at
    // the next start.
    await this.storage.remove(REOPEN_ITEM);
    const entry = parseJson(text);
    if (!isRecord(entry)) return null;
    const { profileId, at } = entry;
    if (typeof profileId !== "string" || typeof at !== "number") return null;
    // A time in the future means that the clock was set back. An age of exactly 120,000 ms still
    // passes; 120,001 ms does not.
    if (at > now || now - at > REOPEN_AFTER_RESTART_MS) return null;
    const record = await this.readRecord(profileId);
    // A PIN profile cannot open without a prompt, so it is never offered here.
    return record?.header.protection === "device" ? record.header : null;
  }

  async selectProfile(profileId: string): Promise<void> {
    // Comes before the lock, so an unknown id leaves the open profile untouched.
    await this.requireRecord(profileId);
    this.lock();
    await this.storage.set(ACTIVE_ITEM, profileId);
  }

  lock(): void {
    // Other callers may still hold this object, so dropping the reference alone would leave its
    // secrets readable.
    this.active?.close();
    this.active = null;
  }

  async removeProfile(profileId: string): Promise<void> {
    if (this.active?.header.profileId === profileId) this.lock();
    // A change queued behind the removal finds no record and throws, so it cannot write the
    // profile back.
    await this.enqueue(profileId, async () => {
      await this.storage.remove(RECORD_ITEM + profileId);
      await removeProtectorKeys(this.storage, profileId);
      // Update the index last, so that an interrupted removal leaves no unlisted record.
      await this.changeIndex((profileIds) => profileIds.filter((id) => id !== profileId));
    });
    // Another profile may be the selected one, and that selection must survive.
    if ((await this.getActiveProfileId()) === profileId) await this.storage.remove(ACTIVE_ITEM);
  }

  private async storeNewProfile(
    profileId: string,
    profile: NewAccountProfile,
    { replacesPin }: { readonly replacesPin: boolean },
  ): Promise<UnlockedAccountProfile> {
    // Reads storage directly because `readRecord` turns a read error into null, which would look
    // like a free place and let a stored profile be overwritten.
    const stored = await this.storage.get(RECORD_ITEM + profileId);
    // A stored item that does not parse has no known protection, so it is not replaced.
    const isReplaced =
      replacesPin && stored !== null && parseProfileRecord(stored)?.header.protection === "pin";
    if (stored && !isReplaced) {
      // The error tells the user to choose this profile, so restore it to a lost or corrupt index.
      if (parseProfileRecord(stored)) await this.addToIndex(profileId);
      throw new Error(
        "This account is already saved on this client. Choose its existing profile instead; pairing again did not change it.",
      );
    }
    await cryptoReady();
    // Throws on invalid fields before a key exists.
    const header = newHeader(profileId, profile);
    // The payload is encrypted under this random key, not under the PIN, so several protectors can
    // each wrap the same key.
    const unlockKey = randomBytes(32);
    try {
      const record: AccountProfileRecord = {
        format: PROFILE_RECORD_FORMAT,
        header,
        payload: encryptJson(profile.secrets, unlockKey, profileAad(profileId)),
        protector: await createProtector(
          this.storage,
          profileId,
          profile.protection,
          unlockKey,
          profile.pin,
        ),
        biometricProtector: header.biometricQuickUnlock
          ? await createBiometricProtector(profileId, unlockKey)
          : null,
      };
      // The old profile goes only once the new one is known to open.
      if (isReplaced) wipe(await unwrapPrimary(this.storage, record, profile.pin));
      // Listed before the record exists: an interruption then leaves an id that `listProfiles`
      // skips, rather than a record that no list shows.
      await this.addToIndex(profileId);
      await this.storage.set(ACTIVE_ITEM, profileId);
      // This is the last step that can fail, since a profile that was stored despite an error could not be
      // stored again.
      await this.writeRecord(profileId, record);
    } catch (error) {
      wipe(unlockKey);
      throw error;
    }
    // No record names these keys any more, so any that stay open nothing.
    if (isReplaced) await removePinKeys(this.storage, profileId).catch(() => undefined);
    // The secrets are copied because closing the profile blanks its object, which would otherwise
    // be the caller's own.
    return this.open(new UnlockedAccountProfile(header, { ...profile.secrets }, unlockKey));
  }

  /**
   * Decrypts the record as re-read in the queue, so secrets refreshed during the prompt are
   * included. A key that does not fit throws before the count is reset.
   */
  private recordUnlock(profileId: string, unlockKey: Uint8Array): Promise<UnlockedAccountProfile> {
    return this.changeRecord(profileId, (record) => {
      const secrets = openSecrets(record, profileId, unlockKey);
      // `updateSecrets` reseals the payload without touching the header, so a changed pairing
      // reaches the header here. If the secrets name no machine, the header keeps the one it has.
      const pairedMachine = pairedMachineOf(secrets);
      if (pairedMachine) record.header.pairedMachine = pairedMachine;
      record.header.failedAttempts = 0;
      record.header.blockedUntil = null;
      return new UnlockedAccountProfile(record.header, secrets, unlockKey);
    });
  }

  private recordFailedAttempt(profileId: string, biometricKeyGone: boolean): Promise<void> {
    // Does not use `changeRecord`, whose error for a missing record would hide the reason why the
    // unlock failed.
    return this.enqueue(profileId, async () => {
      const record = await this.readRecord(profileId);
      // Do not recreate a profile that was removed in the meantime.
      if (!record) return;
      const { header } = record;
      const now = Date.now();
      // Counted on the re-read record, so two attempts failing together add two.
      header.failedAttempts += 1;
      const block = blockAfter(header.failedAttempts);
      header.blockedUntil = block ? now + block : null;
      header.updatedAt = now;
      if (biometricKeyGone) {
        // Biometric unlock can never succeed now; clear it so that its setup is offered again.
        record.biometricProtector = null;
        header.biometricQuickUnlock = false;
      }
      await this.writeRecord(profileId, record);
    });
  }

  private open(profile: UnlockedAccountProfile): UnlockedAccountProfile {
    // Also closes an earlier object for the same profile, so holders of that one must fetch the
    // new one.
    this.lock();
    this.active = profile;
    return profile;
  }

  /**
   * `change` must be synchronous, since the record is written as soon as it returns. If it throws,
   * nothing is written. Calling this from inside the same profile's queue would wait on itself.
   */
  private changeRecord<Result>(
    profileId: string,
    change: (record: AccountProfileRecord) => Result,
  ): Promise<Result> {
    return this.enqueue(profileId, async () => {
      const record = await this.requireRecord(profileId);
      const result = change(record);
      record.header.updatedAt = Date.now();
      await this.writeRecord(profileId, record);
      return result;
    });
  }

  private async requireRecord(profileId: string): Promise<AccountProfileRecord> {
    const record = await this.readRecord(profileId);
    // Also reached when the record exists but cannot be read or parsed.
    if (!record) throw new Error("Account profile was not found.");
    return record;
  }

  private async readRecord(profileId: string): Promise<AccountProfileRecord | null> {
    // A storage error counts as no record, so one bad item does not make the whole list fail.
    const text = await this.storage.get(RECORD_ITEM + profileId).catch(() => null);
    return text ? parseProfileRecord(text) : null;
  }

  /**
   * Callers must already be in the profile's queue.
   */
  private writeRecord(profileId: string, record: AccountProfileRecord): Promise<void> {
    return this.storage.set(RECORD_ITEM + profileId, JSON.stringify(record));
  }

  private async readIndex(): Promise<string[]> {
    // A storage error is passed on here, unlike in `readRecord`; treating it as an empty list
    // would let `changeIndex` overwrite the other ids.
    const index = parseJson((await this.storage.get(INDEX_ITEM)) ?? "");
    if (!Array.isArray(index)) return [];
    // For example, ["a", 1, "a", "b"] becomes ["a", "b"].
    return [...new Set(index.filter((profileId) => typeof profileId === "string"))];
  }

  private addToIndex(profileId: string): Promise<void> {
    return this.changeIndex((profileIds) =>
      profileIds.includes(profileId) ? profileIds : [...profileIds, profileId],
    );
  }

  /** Writes nothing if `change` returns the list that it was given. */
  private changeIndex(change: (profileIds: string[]) => string[]): Promise<void> {
    // Often runs inside a profile's queue turn. The reverse nesting must not be introduced, or the
    // two queues could wait on each other.
    return this.enqueue(INDEX_ITEM, async () => {
      const profileIds = await this.readIndex();
      const changed = change(profileIds);
      // Compares identity, not content: `filter` makes a new array, so a removal always writes.
      if (changed !== profileIds) await this.storage.set(INDEX_ITEM, JSON.stringify(changed));
    });
  }
}

/** The phone's shared vault instance. */
export const nativeAccountProfileVault = new AccountProfileVault();

function newHeader(profileId: string, profile: NewAccountProfile): AccountProfileHeader {
  const now = Date.now();
  const serverId = required(profile.serverId, "serverId");
  const serverUrl = normalizeServerUrl(profile.serverUrl, "serverUrl");
  const accountId = required(profile.accountId, "accountId");
  const accountName = required(profile.accountName, "accountName");
  const pairedMachine = pairedMachineOf(profile.secrets, profile.pairedMachine);
  // An unknown paired machine is left out of the header instead of being stored as null.
  return {
    profileId,
    serverId,
    serverUrl,
    accountId,
    accountName,
    ...(pairedMachine && { pairedMachine }),
    protection: profile.protection,
    biometricQuickUnlock: profile.biometricQuickUnlock === true,
    transportPreference: profile.transportPreference ?? "auto",
    createdAt: now,
    updatedAt: now,
    failedAttempts: 0,
    blockedUntil: null,
  };
}

function pairedMachineOf(
  { pairedWebRtc }: AccountProfileSecrets,
  otherwise?: PairedMachineIdentity,
): PairedMachineIdentity | null {
  // Each field falls back by itself: secrets with only a machine id still take the display name
  // from `otherwise`. An empty string does not fall back.
  return normalizePairedMachineIdentity({
    machineId: pairedWebRtc?.machineId ?? otherwise?.machineId,
    hostInstanceId: pairedWebRtc?.hostInstanceId ?? otherwise?.hostInstanceId,
    displayName: pairedWebRtc?.machineDisplayName ?? otherwise?.displayName,
  });
}

/** Returns the lockout in milliseconds: none for the first two failures, then doubling from a second on. */
function blockAfter(failedAttempts: number): number {
  // Failure 3 gives 1 s, failure 5 gives 4 s, and failure 11 reaches the cap of 256 s. Waiting out
  // a block does not reset the count; only a successful unlock does.
  return failedAttempts < 3 ? 0 : Math.min(1000 * 2 ** (failedAttempts - 3), LONGEST_BLOCK_MS);
}

function openSecrets(
  record: AccountProfileRecord,
  profileId: string,
  unlockKey: Uint8Array,
): AccountProfileSecrets {
  // The profile id is bound in as associated data, so a payload copied from another profile does
  // not decrypt.
  const secrets = decryptJson(
    record.payload,
    unlockKey,
    profileAad(profileId),
  ) as AccountProfileSecrets;
  // The cast above checks nothing; this does.
  validateSecrets(secrets);
  return secrets;
}

function sealSecrets(
  record: AccountProfileRecord,
  profileId: string,
  unlockKey: Uint8Array,
  secrets: AccountProfileSecrets,
): void {
  // Rejects a bad patch before the payload is replaced. The new payload reaches storage only when
  // `changeRecord` writes it.
  validateSecrets(secrets);
  record.payload = encryptJson(secrets, unlockKey, profileAad(profileId));
}

function withSessionKey<Result>(
  sessionKey: string,
  work: (unlockKey: Uint8Array) => Result,
): Result {
  // Text that does not decode becomes an empty key instead of an error at this point.
  const unlockKey = decodeAnyBase64(sessionKey) ?? new Uint8Array();
  try {
    // `work` must finish synchronously, because the key is wiped as soon as it returns.
    return work(unlockKey);
  } finally {
    wipe(unlockKey);
  }
}
