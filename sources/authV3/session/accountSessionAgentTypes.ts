import type { ProfileProtection } from "../vault/profileRecords";

/** What the account session worker needs to open an account. Keys are standard base64. */
export interface AccountSessionMaterial {
  /** "pending:" and the server identity until the account is there, then that identity, "::" and the account id. */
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

/** The worker's own key for a new session. The account server gets all three as they are. */
export interface PreparedSessionProof {
  readonly proofPublicKey: string;
  readonly sessionTimestampMs: number;
  readonly sessionSignature: string;
}

/**
 * What the account flows of browser and desktop ask of the window's session agent. The session lives
 * in its worker, so no session key ever passes through these flows.
 */
export interface AccountSessionAgent {
  prepareSession(material: AccountSessionMaterial): Promise<PreparedSessionProof>;
  /** The `bootstrap` of the answer is the account's bootstrap document. */
  adoptCreatedAccount(material: AccountSessionMaterial): Promise<{ readonly bootstrap: unknown }>;
  abortPreparedSession(): Promise<unknown>;
}
