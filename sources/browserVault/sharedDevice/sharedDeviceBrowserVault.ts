/*
 * Opens, changes and imports profiles in a vault document held by the local server. The class
 * keeps nothing but the server URL, so each operation starts from a read of the document. Changes
 * go to `updateVault` as synchronous callbacks that may run again on a newer document, so they
 * compute from the document they are given and leave slow key work outside. An entry read before
 * such work is looked up again inside the callback, which stops the change if the entry has gone
 * or been replaced.
 */
import { readConfiguredStandaloneServerUrl } from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import type { ProfileProtection } from "@zanvo/zoda/authV3/vault/profileRecords";
import { deepEqual } from "@zanvo/zoda/lib/records";
import { ProfileDecryptionError } from "../profileEncryption";
import {
  assertRecoveryConfirmationHash,
  assertRecoveryKeyMatches,
  headerAfterRecoveryConfirmation,
  headerAfterUnlock,
  newestFirst,
  PROFILE_ALREADY_SAVED,
  PROFILE_NOT_FOUND,
} from "../profileRules";
import type {
  AccountKey,
  BrowserProfileHeader,
  BrowserProfileSecrets,
  BrowserProfileVault,
  LegacyDeviceProfileExport,
  NewBrowserProfile,
  UnlockedBrowserProfile,
} from "../profileTypes";
import type { SharedDeviceVaultDocument, SharedDeviceVaultEntry } from "./vaultDocument";
import {
  isEligibleForMigration,
  isEntryComplete,
  migratedEntry,
  newEntry,
  openEntry,
  sharedProfileId,
  validateSharedPin,
  validateSharedSecrets,
} from "./vaultEntries";
import { readVault, updateVault } from "./vaultRequests";

/**
 * The profiles that every browser and desktop window of this device shares, stored by the local server.
 * It counts wrong PINs but never blocks: whoever can read the document can also guess offline.
 */
export class SharedDeviceBrowserVault implements BrowserProfileVault {
  constructor(private readonly serverUrl = readConfiguredStandaloneServerUrl()) {}

  supportsPasskeys(): boolean {
    return false;
  }

  assertProtection(protection: ProfileProtection, pin?: string | null): void {
    if (protection === "passkey") {
      throw new Error(
        "Passkey profiles stay in the per-browser vault. Use No PIN or PIN on a shared device vault.",
      );
    }
    if (protection === "pin") validateSharedPin(pin);
  }

  async listProfiles(): Promise<BrowserProfileHeader[]> {
    const document = await readVault(this.serverUrl);
    // `entries()` drops what fails the schema, so the list can be empty while the document's
    // `isEmpty` is false.
    return newestFirst(document.entries().map(({ header }) => header));
  }

  async getActiveProfileId(): Promise<string | null> {
    return (await readVault(this.serverUrl)).activeProfileId;
  }

  createProfile(profile: NewBrowserProfile): Promise<UnlockedBrowserProfile> {
    return this.storeProfile(profile, { replace: false });
  }

  replaceProfile(profile: NewBrowserProfile): Promise<UnlockedBrowserProfile> {
    return this.storeProfile(profile, { replace: true });
  }

  async canUnlock(account: AccountKey): Promise<boolean> {
    const entry = (await readVault(this.serverUrl)).find(sharedProfileId(account));
    return entry !== undefined && isEntryComplete(entry);
  }

  /**
   * The PIN is checked before `updateVault` takes its lock, so a slow Argon2 run holds up no other
   * window.
   */
  async unlock(profileId: string, pin?: string | null): Promise<UnlockedBrowserProfile> {
    const entry = requireEntry(await readVault(this.serverUrl), profileId);
    const secrets = await this.openCountingFailure(entry, pin);
    // Keeps the header read above if the callback finds nothing to write; otherwise the callback
    // puts the written header here for the return value.
    let { header } = entry;
    await updateVault(this.serverUrl, (document) => {
      // A right PIN still ends in "not found" if the profile was removed or replaced while the key
      // was derived.
      const current = requireUnchangedEntry(document, entry);
      const unlocked = headerAfterUnlock(current.header, secrets);
      // Returning the very same object tells `updateVault` to skip the write, and with it the
      // settling delay of at least 100 ms.
      if (isAlreadyCurrent(document, current.header, unlocked)) return document;
      header = unlocked;
      return document.withHeader(header).withActive(profileId);
    });
    return { header, secrets };
  }

  selectProfile(profileId: string): Promise<void> {
    return updateVault(this.serverUrl, (document) => {
      requireEntry(document, profileId);
      return document.activeProfileId === profileId ? document : document.withActive(profileId);
    });
  }

  async confirmRecovery(profileId: string, recoveryKey: string): Promise<void> {
    const entry = requireEntry(await readVault(this.serverUrl), profileId);
    // A wrong recovery key throws here, before anything is written.
    await assertRecoveryKeyMatches(recoveryKey, entry.recoveryConfirmationHash);
    await this.updateHeader(entry, headerAfterRecoveryConfirmation);
  }

  removeProfile(profileId: string): Promise<void> {
    // Removing the active profile makes the first remaining entry active, or none if the vault is
    // now empty. An unknown id raises no error.
    return updateVault(this.serverUrl, (document) => document.withoutEntry(profileId));
  }

  /** Takes the profiles whose accounts the vault lacks. Returns how many those were. */
  async importLegacyDeviceProfiles(
    profiles: readonly LegacyDeviceProfileExport[],
    legacyActiveProfileId: string | null,
    serverIdentity: string,
  ): Promise<number> {
    // The whole batch is checked before the first write, so one unsuitable profile leaves the
    // vault as it was.
    for (const profile of profiles) {
      validateSharedSecrets(profile.secrets);
      if (!isEligibleForMigration(profile, serverIdentity)) {
        throw new Error(
          "A legacy browser profile is not eligible for local shared-vault migration.",
        );
      }
    }
    // Lives outside the callback and holds ids, so a repeated run cannot count a profile twice:
    // two profiles added in run one and one of them again in run two still give 2.
    const imported = new Set<string>();
    await updateVault(this.serverUrl, (document) => {
      // `has` also finds entries that cannot be parsed, so an import does not overwrite them.
      const missing = profiles.filter(({ header }) => !document.has(sharedProfileId(header)));
      const [first] = missing;
      if (!first) return document;
      const active = missing.find(({ header }) => header.profileId === legacyActiveProfileId);
      // The old selection is carried over only into an empty vault; otherwise the vault's own
      // active profile stays.
      let filled = document.isEmpty
        ? document.withActive(sharedProfileId((active ?? first).header))
        : document;
      for (const profile of missing) {
        filled = filled.withEntry(migratedEntry(profile, this.serverUrl));
        imported.add(profile.header.profileId);
      }
      return filled;
    });
    return imported.size;
  }

  private async storeProfile(
    profile: NewBrowserProfile,
    { replace }: { readonly replace: boolean },
  ): Promise<UnlockedBrowserProfile> {
    validateSharedSecrets(profile.secrets);
    this.assertProtection(profile.protection, profile.pin);
    assertRecoveryConfirmationHash(profile.recoveryConfirmationHash);
    // Built once, after the cheap checks and outside the callback, because sealing is
    // asynchronous. A repeated write then stores the same entry with the same `createdAt`.
    const entry = await newEntry(profile);
    const { header } = entry;
    await updateVault(this.serverUrl, (document) => {
      // Checked on the fresh document under the lock, since an earlier read could miss a profile
      // another window has just saved.
      if (document.has(header.profileId) && !replace) throw new Error(PROFILE_ALREADY_SAVED);
      return document.withEntry(entry).withActive(header.profileId);
    });
    return { header, secrets: { ...profile.secrets } };
  }

  /**
   * Only a `ProfileDecryptionError` counts as a failed attempt. A PIN of the wrong form or an
   * incomplete entry raises a plain error, which passes through uncounted.
   */
  private async openCountingFailure(
    entry: SharedDeviceVaultEntry,
    pin: string | null | undefined,
  ): Promise<BrowserProfileSecrets> {
    try {
      return await openEntry(entry, pin);
    } catch (error) {
      // A failure of Argon2 itself says nothing about the PIN.
      if (!(error instanceof ProfileDecryptionError)) throw error;
      // Adds to the count in the fresh document, not in `entry`: if `entry` says 2 and another
      // window has since stored 3, this writes 4.
      await this.updateHeader(entry, (header) => ({
        ...header,
        failedAttempts: header.failedAttempts + 1,
        updatedAt: Date.now(),
      }));
      throw new Error("Incorrect PIN.");
    }
  }

  /**
   * `change` may run more than once, each time on the header just read, so it must not add up
   * state of its own.
   */
  private updateHeader(
    entry: SharedDeviceVaultEntry,
    change: (header: BrowserProfileHeader) => BrowserProfileHeader,
  ): Promise<void> {
    return updateVault(this.serverUrl, (document) => {
      const current = requireUnchangedEntry(document, entry);
      return document.withHeader(change(current.header));
    });
  }
}

function requireEntry(
  document: SharedDeviceVaultDocument,
  profileId: string,
): SharedDeviceVaultEntry {
  const entry = document.find(profileId);
  if (!entry) throw new Error(PROFILE_NOT_FOUND);
  return entry;
}

/** The current state of an entry that was read earlier, unless it was removed or replaced since. */
function requireUnchangedEntry(
  document: SharedDeviceVaultDocument,
  { header }: SharedDeviceVaultEntry,
): SharedDeviceVaultEntry {
  const entry = requireEntry(document, header.profileId);
  // A replaced profile keeps its id, because that comes from the account, but gets a new
  // `createdAt`. Unlocks and header updates leave `createdAt` alone, so it tells a replacement
  // from a mere update.
  if (entry.header.createdAt !== header.createdAt) throw new Error(PROFILE_NOT_FOUND);
  return entry;
}

/** True when an unlock would change nothing but the time, and the profile is the newest anyway. */
function isAlreadyCurrent(
  document: SharedDeviceVaultDocument,
  stored: BrowserProfileHeader,
  unlocked: BrowserProfileHeader,
): boolean {
  // The stored time is put into `unlocked` so that the time alone makes no difference. A
  // `failedAttempts` of 1 against 0 does, and so does a tie: with another profile also at 500, a
  // stored 500 is not the newest and the unlock is written.
  const { profileId, updatedAt } = stored;
  return (
    document.activeProfileId === profileId &&
    deepEqual({ ...unlocked, updatedAt }, stored) &&
    document
      .entries()
      .every(({ header }) => header.profileId === profileId || header.updatedAt < updatedAt)
  );
}
