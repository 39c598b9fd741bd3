/** How a browser creates, recovers and signs in to an account. Its statements differ from the phone's. */
import * as v from "valibot";
import {
  type AccountRegistry,
  deviceKeysSchema,
  recoveryClaimSchema,
  recoverySchema,
  text,
} from "../accountRegistry";
import { type Routes, readBody } from "../refusal";
import type { BrowserSessions, SessionProof } from "./browserSessions";

/**
 * Part of both the creation and the recovery body. The session fields carry a prefix because a
 * creation body also holds a timestamp and a signature for the account itself.
 */
const newDeviceSchema = v.object({
  ...deviceKeysSchema.entries,
  proofPublicKey: text,
  sessionTimestampMs: v.number(),
  sessionSignature: text,
  product: v.literal("zanvo-code"),
  label: text,
});
const creationSchema = v.object({
  accountName: text,
  accountTimestampMs: v.number(),
  accountSignature: text,
  ...recoverySchema.entries,
  ...newDeviceSchema.entries,
});
/**
 * `recoverySignature` comes without a timestamp of its own. Its statement contains the challenge
 * and `sessionTimestampMs` instead.
 */
const completionSchema = v.object({
  recoverySignature: text,
  revokeExistingSessions: v.boolean(),
  ...recoveryClaimSchema.entries,
  ...newDeviceSchema.entries,
});
/**
 * These names match `SessionProof`, so the parsed body goes to `sessions.open` unchanged.
 */
const signInSchema = v.object({
  signingPublicKey: text,
  proofPublicKey: text,
  timestampMs: v.number(),
  signature: text,
  label: text,
});

export function browserAccountRoutes(registry: AccountRegistry, sessions: BrowserSessions): Routes {
  const { serverIdentity } = registry;
  return {
    "POST /v3/auth/accounts": async (request) => {
      const body = await readBody(request, creationSchema);
      const { signingPublicKey } = body;
      // The lines must equal, in text and order, what the device signed. `proofPublicKey` is
      // absent here because the session statement, checked next with the same signing key, covers
      // it.
      registry.requireStatement({
        publicKey: signingPublicKey,
        signature: body.accountSignature,
        timestampMs: body.accountTimestampMs,
        lines: [
          "zanvo-browser-account-creation-v3",
          serverIdentity,
          body.accountName,
          body.accountTimestampMs,
          signingPublicKey,
          body.keyExchangePublicKey,
          body.recoveryCredentialId,
          body.recoveryPublicKey,
          body.recoveryVersion,
        ],
      });
      // The account is created inside the callback, which `open` runs after checking the session
      // proof and before looking up the device. A refused proof therefore creates no account, and
      // the lookup finds the device just enrolled.
      return sessions.open(sessionProofOf(body), () => {
        const accountId = registry.createAccount(body.accountName, body);
        registry.enrolDevice({ accountId, signingPublicKey });
      });
    },

    "POST /v3/auth/recovery/challenges": (request) => registry.startRecovery(request),
    "POST /v3/auth/recovery/bundle": (request) => registry.releaseRecoveryBundle(request),

    "POST /v3/auth/recovery/complete": async (request) => {
      const body = await readBody(request, completionSchema);
      const { accountId, signingPublicKey } = body;
      // The registry passes in the challenge, so the signed lines can only be built in a callback.
      // The revocation choice is signed as a word: changing the boolean in the body changes the
      // last line, and the signature no longer fits.
      registry.completeRecovery(body, body.recoverySignature, (challenge) => [
        "zanvo-browser-account-recovery-v3",
        serverIdentity,
        accountId,
        body.recoveryCredentialId,
        body.challengeId,
        challenge,
        signingPublicKey,
        body.keyExchangePublicKey,
        body.proofPublicKey,
        body.sessionTimestampMs,
        body.revokeExistingSessions ? "revoke-existing-sessions" : "preserve-existing-sessions",
      ]);
      return sessions.open(sessionProofOf(body), () => {
        // `open` stores the new session only after this callback returns, so this ends the
        // account's earlier sessions and spares the one being opened.
        if (body.revokeExistingSessions) sessions.end(accountId);
        registry.enrolDevice({ accountId, signingPublicKey });
      });
    },

    "POST /v3/auth/browser-sessions": async (request) =>
      sessions.open(await readBody(request, signInSchema)),
  };
}

/**
 * Gives the session's timestamp and signature the names that `open` reads. The other body fields
 * come along in the spread, but `open` picks out just the four of `SessionProof`.
 */
function sessionProofOf(body: v.InferOutput<typeof newDeviceSchema>): SessionProof {
  return { ...body, timestampMs: body.sessionTimestampMs, signature: body.sessionSignature };
}
