import type { ProfileProtection } from "@zanvo/zoda/authV3/vault/profileRecords";

/** The fields of a stored profile header that the account lists show. */
export interface ListedProfile {
  readonly profileId: string;
  readonly accountId: string;
  readonly accountName: string;
  readonly protection: ProfileProtection;
  /** When the profile was last used. */
  readonly updatedAt?: number;
  readonly serverIdentity: string;
  readonly serverUrl: string;
  readonly transportPreference?: string;
  readonly pairedMachine?: unknown;
}
