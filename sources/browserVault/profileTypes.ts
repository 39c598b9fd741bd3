/** The records and the interface that both browser profile vaults share. */
import type {
  NewBrowserProfile,
  NewBrowserProfileSecrets,
} from "@zanvo/zoda/authV3/account/browserAccountRecords";
import type {
  ProfileProtection,
  TransportPreference,
} from "@zanvo/zoda/authV3/vault/profileRecords";
import type { PairedMachineIdentity } from "@zanvo/zoda/pairing/pairingIdentity";

export type { NewBrowserProfile };

/** Never holds an access or refresh token: the session lives in the worker. */
export type BrowserProfileSecrets = NewBrowserProfileSecrets;

/** The part of a profile that is stored in clear, for the account chooser. */
export interface BrowserProfileHeader {
  /** Each vault has its own form. Look a profile up by `AccountKey`, not by an id built elsewhere. */
  readonly profileId: string;
  readonly serverIdentity: string;
  readonly serverUrl: string;
  readonly accountId: string;
  readonly accountName: string;
  readonly pairedMachine?: PairedMachineIdentity;
  readonly protection: ProfileProtection;
  readonly transportPreference: TransportPreference;
  readonly createdAt: number;
  readonly updatedAt: number;
  /** Since the last successful unlock. */
  readonly failedAttempts: number;
  readonly blockedUntil: number | null;
  readonly recoveryConfirmedAt: number | null;
}

/** Names an account in any vault. */
export type AccountKey = Pick<BrowserProfileHeader, "serverIdentity" | "accountId">;

export interface UnlockedBrowserProfile {
  readonly header: BrowserProfileHeader;
  readonly secrets: BrowserProfileSecrets;
}

export interface LegacyDeviceProfileExport extends UnlockedBrowserProfile {
  readonly recoveryConfirmationHash: string;
}

export interface BrowserProfileVault {
  /** What this browser had open last, at the first start after its profiles have moved. */
  readonly openFirst?: string | null;
  supportsPasskeys(): boolean;
  /** Throws what `createProfile` would throw for this protection and PIN, without storing anything. */
  assertProtection(protection: ProfileProtection, pin?: string | null): void;
  /** The most recently used profile comes first. */
  listProfiles(): Promise<BrowserProfileHeader[]>;
  getActiveProfileId(): Promise<string | null>;
  /** Refuses an account that is already stored. */
  createProfile(profile: NewBrowserProfile): Promise<UnlockedBrowserProfile>;
  /** Like `createProfile`, but overwrites the account's stored profile and its keys. */
  replaceProfile(profile: NewBrowserProfile): Promise<UnlockedBrowserProfile>;
  /** False when the account is not stored, or when no PIN or passkey can unlock it any more. */
  canUnlock(account: AccountKey): Promise<boolean>;
  unlock(profileId: string, pin?: string | null): Promise<UnlockedBrowserProfile>;
  selectProfile(profileId: string): Promise<void>;
  confirmRecovery(profileId: string, recoveryKey: string): Promise<void>;
  removeProfile(profileId: string): Promise<void>;
}
