import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { ProfileProtection } from "../vault/profileRecords";

/** The account, server and profile that an identity-bound request must belong to. */
export interface AccountAuthority extends RequestIdentity {
  readonly profileId: string;
}

/** What the account session worker needs to open an account. Keys are standard base64. */
export interface AccountSessionMaterial {
  /**
   * `pending:<server identity>` until the account exists, then `<server identity>::<account id>`.
   */
  readonly profileId: string;
  readonly serverUrl: string;
  readonly serverIdentity: string;
  readonly accountId: string;
  readonly accountName: string;
  readonly signingSeed: string;
  readonly signingPublicKey: string;
  readonly accountContentKey: string;
  readonly protection: ProfileProtection;
}

/**
 * The worker's proof key for a new session. All three fields are sent to the account server
 * unchanged.
 */
export interface PreparedSessionProof {
  readonly proofPublicKey: string;
  readonly sessionTimestampMs: number;
  readonly sessionSignature: string;
}

/**
 * The part of the window's session agent that the browser and desktop account flows use. The
 * session lives in the agent's worker, so no session key passes through these flows.
 */
export interface AccountSessionAgent {
  prepareSession(material: AccountSessionMaterial): Promise<PreparedSessionProof>;
  /** Resolves with the account's bootstrap document. */
  adoptCreatedAccount(material: AccountSessionMaterial): Promise<{ readonly bootstrap: unknown }>;
  abortPreparedSession(): Promise<unknown>;
}
