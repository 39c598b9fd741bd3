/** The accounts, devices and pending recoveries that the phone's and the browser's routes share. */
import { randomBytes, randomUUID } from "node:crypto";
import * as v from "valibot";
import { createProofChecker, type SignedStatement } from "./proofs";
import { Refusal, readBody } from "./refusal";

/**
 * Rejects the empty string, so a required field cannot be sent blank.
 */
export const text = v.pipe(v.string(), v.nonEmpty());

export const recoverySchema = v.object({
  recoveryCredentialId: text,
  recoveryPublicKey: text,
  recoveryVersion: v.literal(3),
  recoveryBundle: v.object({ format: text, nonce: text, ciphertext: text }),
});
export const deviceKeysSchema = v.object({ signingPublicKey: text, keyExchangePublicKey: text });
export const recoveryClaimSchema = v.object({
  accountId: text,
  recoveryCredentialId: text,
  challengeId: text,
});
const challengeSchema = v.object({ accountName: text, recoveryPublicKey: text });
const bundleSchema = v.object({ challengeId: text, signature: text });

type Recovery = v.InferOutput<typeof recoverySchema>;

/** Who sent a request, as its proof of possession shows. */
export interface AuthenticatedDevice {
  readonly accountId: string;
  readonly deviceId: string;
}

export interface DeviceEnrolment {
  readonly accountId: string;
  /** Standard base64 of the device's Ed25519 key, by which it opens its sessions. */
  readonly signingPublicKey: string;
}

interface Account {
  readonly accountId: string;
  readonly accountName: string;
  readonly recovery: Recovery;
}

/**
 * A recovery under way. It is created unproven, and the bundle step marks it proven before
 * completion can spend it.
 */
interface Challenge {
  readonly account: Account;
  readonly challenge: string;
  proven: boolean;
}

/**
 * Keeps its state in maps, so it lasts as long as the instance. A recovery goes through three
 * calls in order: startRecovery hands out a challenge, releaseRecoveryBundle checks a signature
 * over it and marks it proven, and completeRecovery checks a second signature and deletes it.
 * Enrolling the new device is left to the caller.
 */
export class AccountRegistry {
  readonly proofs = createProofChecker();
  private readonly accounts = new Map<string, Account>();
  /**
   * Keyed by the signing public key, since that is what a device presents when it opens a session.
   */
  private readonly devices = new Map<string, AuthenticatedDevice>();
  private readonly challenges = new Map<string, Challenge>();

  constructor(readonly serverIdentity: string) {}

  /** Returns the new account's id. */
  createAccount(accountName: string, recovery: Recovery): string {
    const accountId = `acct_${randomUUID()}`;
    // The server passes its whole request body as the recovery. Parsing keeps just the fields of
    // the schema, so the signature and device keys are not stored with the account.
    this.accounts.set(accountId, {
      accountId,
      accountName,
      recovery: v.parse(recoverySchema, recovery),
    });
    return accountId;
  }

  accountName(accountId: string): string | undefined {
    return this.accounts.get(accountId)?.accountName;
  }

  /** Returns the new device's id. */
  enrolDevice({ accountId, signingPublicKey }: DeviceEnrolment): string {
    const deviceId = `dev_${randomUUID()}`;
    // Enrolling the same key again replaces its entry: the key then belongs to the new device id
    // and account. The account's existence is not checked here.
    this.devices.set(signingPublicKey, { accountId, deviceId });
    return deviceId;
  }

  deviceOf(signingPublicKey: string): AuthenticatedDevice | undefined {
    return this.devices.get(signingPublicKey);
  }

  /**
   * Turns the checker's reason into a 401; without a reason the statement holds and the call
   * returns.
   */
  requireStatement(statement: SignedStatement): void {
    const reason = this.proofs.refuseStatement(statement);
    if (reason) throw new Refusal(401, "invalid_signature", `The request carries ${reason}.`);
  }

  async startRecovery(request: Request): Promise<object> {
    const { accountName, recoveryPublicKey } = await readBody(request, challengeSchema);
    // Both the key and the loosely compared name must fit. The accounts are keyed by id, so this
    // walks through them.
    const account = [...this.accounts.values()].find(
      (candidate) =>
        candidate.recovery.recoveryPublicKey === recoveryPublicKey &&
        looseName(candidate.accountName) === looseName(accountName),
    );
    if (!account) {
      throw new Refusal(404, "unknown_account", "No account fits this name and recovery key.");
    }
    const challengeId = randomUUID();
    const challenge = randomBytes(32).toString("base64url");
    // Each start adds its own challenge, so several recoveries of one account can run side by
    // side.
    this.challenges.set(challengeId, { account, challenge, proven: false });
    return { challengeId, challenge };
  }

  /**
   * Gives out the encrypted bundle to whoever signs with the recovery key. The signed lines
   * include the server's identity and the challenge, so a signature made for another server or
   * another recovery does not fit.
   */
  async releaseRecoveryBundle(request: Request): Promise<object> {
    const { challengeId, signature } = await readBody(request, bundleSchema);
    const pending = this.requireChallenge(challengeId);
    const { accountId, accountName, recovery } = pending.account;
    this.requireStatement({
      signature,
      publicKey: recovery.recoveryPublicKey,
      lines: [
        "zanvo-recovery-bundle-request-v3",
        this.serverIdentity,
        challengeId,
        pending.challenge,
      ],
    });
    // Set only after the signature has passed. The challenge stays in the map, because completion
    // needs it again.
    pending.proven = true;
    const { recoveryCredentialId, recoveryVersion, recoveryBundle } = recovery;
    return { accountId, accountName, recoveryCredentialId, recoveryVersion, recoveryBundle };
  }

  /** Spends the challenge, provided that the recovery key has signed `linesFor(challenge)`. */
  completeRecovery(
    claim: v.InferOutput<typeof recoveryClaimSchema>,
    signature: string,
    linesFor: (challenge: string) => SignedStatement["lines"],
  ): void {
    const { account, challenge, proven } = this.requireChallenge(claim.challengeId);
    const { recoveryCredentialId, recoveryPublicKey } = account.recovery;
    // The claim names the account and credential itself, so both are compared with those that the
    // challenge was issued for.
    const isForAccount =
      claim.accountId === account.accountId && claim.recoveryCredentialId === recoveryCredentialId;
    if (!proven || !isForAccount) {
      throw new Refusal(403, "recovery_not_proven", "This recovery was not proven.");
    }
    // Throws on a bad signature before the deletion below, so the client can try again with the
    // same challenge.
    this.requireStatement({ signature, publicKey: recoveryPublicKey, lines: linesFor(challenge) });
    this.challenges.delete(claim.challengeId);
  }

  /**
   * A spent id is gone from the map and gets the same 410 as one that never existed.
   */
  private requireChallenge(challengeId: string): Challenge {
    const challenge = this.challenges.get(challengeId);
    if (!challenge) throw new Refusal(410, "unknown_challenge", "This recovery has expired.");
    return challenge;
  }
}

/** People type their account's name with other blanks and capitals. */
function looseName(name: string): string {
  // For example, "  Ada   Lovelace " becomes "ada lovelace".
  return name.trim().replace(/\s+/g, " ").toLowerCase();
}
