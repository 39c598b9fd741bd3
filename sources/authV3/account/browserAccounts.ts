/** Creates and recovers accounts from the browser and desktop builds. */
import { encodeBase64, encodeBase64Url } from "@zanvo/zoda/lib/bytes";
import { cryptoReady, randomBytes } from "@zanvo/zoda/platform/crypto";
import { BROWSER_ACCOUNT_CREATION_TAG, BROWSER_ACCOUNT_RECOVERY_TAG } from "../crypto/contextTags";
import {
  fetchRecoveryBundle,
  openRecoveryBundle,
  RECOVERY_VERSION,
  sealRecoveryBundle,
} from "../crypto/recoveryBundle";
import { deriveRecoveryKeys, formatRecoveryKey, parseRecoveryKey } from "../crypto/recoveryKey";
import { PRODUCT, signStatement } from "../crypto/signedStatement";
import type { AccountSessionMaterial } from "../session/accountSessionAgentTypes";
import { sha256Bytes } from "../session/dpop";
import { required } from "../vault/profileRecords";
import { accountFetch } from "./accountHttpTransport";
import {
  type AuthV3AccountResult,
  abortSessionOnFailure,
  type BrowserAccountOptions,
  type BrowserDeviceKeys,
  finalMaterial,
  newBrowserProfile,
  pendingMaterial,
  withBrowserDeviceKeys,
} from "./browserAccountRecords";
import {
  installationLabel,
  normalizeAccountServerUrl,
  postAccountJson,
  readCreatedAccount,
} from "./browserAccountRequests";
import { discoverAuthV3Capabilities } from "./capabilityDiscovery";
import { limitRequests } from "./requestLimit";

/**
 * Input shared by creation and recovery. Both fields may be as the user typed them, since each
 * flow normalizes the URL and checks the name before its first request.
 */
export interface AuthV3AccountOptions extends BrowserAccountOptions {
  readonly serverUrl: string;
  readonly accountName: string;
}

/**
 * Returned by both flows. After a recovery the key is the one the user typed, in its standard
 * formatting.
 */
export interface RecoverableAccountResult extends AuthV3AccountResult {
  /** Must be shown to the user: it is not stored anywhere. */
  readonly recoveryKey: string;
}

/** Creates an account on the server, along with its recovery key. */
export async function createAuthV3Account(
  options: AuthV3AccountOptions,
): Promise<RecoverableAccountResult> {
  await cryptoReady();
  const { agent, protection } = options;
  // Discovery and the account request share this one wrapper, so both are subject to the same
  // limiting.
  const fetchImpl = limitRequests(options.fetchImpl ?? accountFetch);
  const serverUrl = normalizeAccountServerUrl(options.serverUrl);
  const accountName = required(options.accountName, "Account name");
  // Runs before a session is prepared, so a failure here leaves nothing to abort. The identity
  // goes into the recovery bundle, the signed statement and the session material.
  const { serverIdentity } = await discoverAuthV3Capabilities(serverUrl, fetchImpl);

  // Secret buffers are pushed onto `secrets` as soon as they exist, so that a later failure cannot
  // leave one out of the wiping. A new secret added to this flow needs the same.
  return withBrowserDeviceKeys(async (device, secrets) => {
    const { signingPublicKey, keyExchangePublicKey } = device;
    const contentKey = randomBytes(32);
    // The recovery key shown to the user encodes this seed. The keys derived from it seal the
    // content key, so the seed alone is enough to get the content key back.
    const recoverySeed = randomBytes(32);
    secrets.push(contentKey, recoverySeed);
    const recovery = await deriveRecoveryKeys(recoverySeed, sha256Bytes);
    secrets.push(recovery.signingPrivateKey, recovery.encryptionKey);
    // 18 bytes encode to exactly 24 characters, so the ID has no padding.
    const recoveryCredentialId = `rcv_${encodeBase64Url(randomBytes(18))}`;
    const recoveryPublicKey = encodeBase64(recovery.signingPublicKey);
    const recoveryVersion = RECOVERY_VERSION;
    // Recovery passes the same four fields when it opens the bundle, so a change to them here has
    // to be made there too.
    const recoveryBundle = sealRecoveryBundle(
      { serverIdentity, recoveryCredentialId, recoveryVersion, recoveryPublicKey },
      contentKey,
      recovery.encryptionKey,
    );
    // The server assigns the account ID only in its answer, yet the session must be prepared
    // before the request. The final ID is filled in by `finalMaterial`.
    const accountId = "pending";
    const account = { serverUrl, serverIdentity, accountId, accountName, protection };
    const pending = pendingMaterial(device, contentKey, account);

    // From here on a failure aborts the prepared session, including a refused request, a malformed
    // answer or an identity mismatch.
    return abortSessionOnFailure(agent, async () => {
      const proof = await agent.prepareSession(pending);
      // Read once, because the time in the body must equal the signed one.
      const accountTimestampMs = Date.now();
      const url = `${serverUrl}/v3/auth/accounts`;
      // The device's signing key signs the name, the time and the public keys, in an order the
      // server must reproduce. The proof fields come from the agent and are not part of this
      // statement.
      const response = await postAccountJson(fetchImpl, url, "include", {
        accountName,
        signingPublicKey,
        keyExchangePublicKey,
        recoveryCredentialId,
        recoveryPublicKey,
        recoveryVersion,
        recoveryBundle,
        accountTimestampMs,
        accountSignature: signStatement(device.signing.privateKey, [
          BROWSER_ACCOUNT_CREATION_TAG,
          serverIdentity,
          accountName,
          accountTimestampMs,
          signingPublicKey,
          keyExchangePublicKey,
          recoveryCredentialId,
          recoveryPublicKey,
          recoveryVersion,
        ]),
        proofPublicKey: proof.proofPublicKey,
        sessionTimestampMs: proof.sessionTimestampMs,
        sessionSignature: proof.sessionSignature,
        product: PRODUCT,
        label: installationLabel(),
      });
      const created = await readCreatedAccount(response);
      // The identity from discovery was signed and sealed into the bundle, so an account reported
      // under another identity must not be saved.
      if (created.serverIdentity !== serverIdentity) {
        throw new Error("Server identity changed during account creation.");
      }
      // With the server "server" and the account "acct_1", the profile ID changes from
      // "pending:server" to "server::acct_1".
      const material = finalMaterial(pending, created.accountId);
      return recoverableResult(options, device, material, recoverySeed);
    });
  });
}

/**
 * The account name only serves to look the account up. The result takes its name from the recovery
 * bundle.
 */
export interface AuthV3RecoveryOptions extends AuthV3AccountOptions {
  /** The key as the user typed it. */
  readonly recoveryKey: string;
  /** Signs the account's other devices out. */
  readonly revokeExistingSessions?: boolean | undefined;
}

/** Recovers an account with its recovery key, generating new keys for this installation. */
export async function recoverAuthV3Account(
  options: AuthV3RecoveryOptions,
): Promise<RecoverableAccountResult> {
  await cryptoReady();
  const { agent, protection } = options;
  const fetchImpl = limitRequests(options.fetchImpl ?? accountFetch);
  const serverUrl = normalizeAccountServerUrl(options.serverUrl);
  const accountName = required(options.accountName, "Account name");
  // Parsed before any request or key generation, so a mistyped key fails at once without touching
  // the agent.
  const recoverySeed = parseRecoveryKey(options.recoveryKey);
  // Anything but true keeps the other sessions. The resulting boolean feeds both the body and the
  // signed wording, so the two cannot disagree.
  const revokeExistingSessions = options.revokeExistingSessions === true;

  return withBrowserDeviceKeys((device, secrets) => {
    const { signingPublicKey, keyExchangePublicKey } = device;
    // The seed was made outside this callback, so it is handed over first, before any step that
    // can fail.
    secrets.push(recoverySeed);
    // Unlike in creation, discovery runs inside this wrapper, so a failed discovery also asks the
    // agent to abort.
    return abortSessionOnFailure(agent, async () => {
      const { serverIdentity } = await discoverAuthV3Capabilities(serverUrl, fetchImpl);
      // The same seed gives the same keys as at creation, so the public key matches the one stored
      // with the account.
      const recovery = await deriveRecoveryKeys(recoverySeed, sha256Bytes);
      secrets.push(recovery.signingPrivateKey, recovery.encryptionKey);
      // Obtains a challenge and signs it with the recovery key to receive the bundle. The
      // completion request below signs the same challenge again.
      const bundle = await fetchRecoveryBundle({
        authUrl: `${serverUrl}/v3/auth`,
        serverIdentity,
        accountName,
        keys: recovery,
        fetchImpl,
        requestInit: { credentials: "include", cache: "no-store" },
      });
      const { accountId, recoveryCredentialId, recoveryVersion, challengeId } = bundle;
      const recoveryPublicKey = encodeBase64(recovery.signingPublicKey);
      // Uses the version reported with the bundle, not the current constant, along with the other
      // fields it was sealed with.
      const contentKey = openRecoveryBundle(
        { serverIdentity, recoveryCredentialId, recoveryVersion, recoveryPublicKey },
        bundle.recoveryBundle,
        recovery.encryptionKey,
      );
      secrets.push(contentKey);
      // The bundle supplies the account ID and the name as registered, so typing "ada" still
      // yields a profile named "Ada".
      const account = { serverUrl, serverIdentity, accountId, accountName: bundle.accountName };
      const pending = pendingMaterial(device, contentKey, { ...account, protection });

      // Must come before the request, because the recovery signature covers the proof key and the
      // session time.
      const proof = await agent.prepareSession(pending);
      const { proofPublicKey, sessionTimestampMs, sessionSignature } = proof;
      const url = `${serverUrl}/v3/auth/recovery/complete`;
      // Signed with the recovery key, since the account does not know this device yet. The
      // statement ties the new device keys, the challenge and the choice about other sessions
      // together.
      const response = await postAccountJson(fetchImpl, url, "include", {
        accountId,
        recoveryCredentialId,
        challengeId,
        recoverySignature: signStatement(recovery.signingPrivateKey, [
          BROWSER_ACCOUNT_RECOVERY_TAG,
          serverIdentity,
          accountId,
          recoveryCredentialId,
          challengeId,
          bundle.challenge,
          signingPublicKey,
          keyExchangePublicKey,
          proofPublicKey,
          sessionTimestampMs,
          revokeExistingSessions ? "revoke-existing-sessions" : "preserve-existing-sessions",
        ]),
        signingPublicKey,
        keyExchangePublicKey,
        proofPublicKey,
        sessionTimestampMs,
        sessionSignature,
        product: PRODUCT,
        label: installationLabel(),
        revokeExistingSessions,
      });
      const recovered = await readCreatedAccount(response, "Account recovery failed");
      // The account ID is already known from the bundle, so the answer must repeat it as well as
      // the server identity.
      if (recovered.serverIdentity !== serverIdentity || recovered.accountId !== accountId) {
        throw new Error("Server returned a different account identity during recovery.");
      }
      const material = finalMaterial(pending, accountId);
      return recoverableResult(options, device, material, recoverySeed);
    });
  });
}

/**
 * Last step of both flows. It runs inside their abort wrapper, so a failure while building the
 * profile also aborts the session.
 */
async function recoverableResult(
  options: BrowserAccountOptions,
  device: BrowserDeviceKeys,
  material: AccountSessionMaterial,
  recoverySeed: Uint8Array,
): Promise<RecoverableAccountResult> {
  // Formatting the seed again gives one spelling of the key, whichever case or separators the user
  // typed.
  const recoveryKey = formatRecoveryKey(recoverySeed);
  // The user may type the key with or without its dashes.
  const confirmation = recoveryKey.replaceAll("-", "");
  // The profile keeps a hash of this dashless form, so a later check has to strip the dashes
  // before hashing.
  const profile = await newBrowserProfile(options, device, material, confirmation);
  return { profile, material, recoveryKey };
}
