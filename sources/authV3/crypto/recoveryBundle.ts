/** Seals, fetches and opens the recovery bundle, which holds the account's content key. */
import { decodeBase64, encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";
import { nonEmptyText } from "@zanvo/zoda/lib/schemas";
import { AEAD_NONCE_BYTES, openAead, randomBytes, sealAead } from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";
import { RECOVERY_BUNDLE_STATEMENT_TAG } from "./contextTags";
import type { RecoveryKeys } from "./recoveryKey";
import { signStatement } from "./signedStatement";

/**
 * This number is separate from the version in the format name below: 3 here goes with "v4" there.
 */
export const RECOVERY_VERSION = 3;
/**
 * The text is stored in each bundle and is also the first line of the associated data. Changing it
 * would make existing bundles fail both the schema and the decryption.
 */
export const RECOVERY_BUNDLE_FORMAT = "zanvo-account-recovery-v4";

/**
 * Only the presence of the two texts is checked here. Whether they are valid base64 shows when the
 * bundle is opened.
 */
const recoveryBundleSchema = v.object({
  format: v.literal(RECOVERY_BUNDLE_FORMAT),
  nonce: nonEmptyText,
  ciphertext: nonEmptyText,
});

const challengeSchema = v.object({ challengeId: nonEmptyText, challenge: nonEmptyText });

/**
 * The version must be a number: the text "3" is refused.
 */
const bundleResponseSchema = v.object({
  accountId: nonEmptyText,
  accountName: nonEmptyText,
  recoveryCredentialId: nonEmptyText,
  recoveryVersion: v.number(),
  recoveryBundle: recoveryBundleSchema,
});

/** The account's content root, sealed for the holder of the recovery key. The server stores it. */
export type RecoveryBundle = v.InferOutput<typeof recoveryBundleSchema>;

/** The associated data of a bundle: it does not open for another server, credential or key. */
export interface RecoveryBundleContext {
  readonly serverIdentity: string;
  readonly recoveryCredentialId: string;
  readonly recoveryVersion: number;
  /** Standard base64 of the recovery signing public key. */
  readonly recoveryPublicKey: string;
}

/**
 * The challenge is kept beside the bundle, so the caller still has both after the fetch.
 */
export type FetchedRecoveryBundle = v.InferOutput<typeof bundleResponseSchema> &
  v.InferOutput<typeof challengeSchema>;

export interface FetchRecoveryBundleOptions {
  /** The base URL of "/recovery/challenges" and "/recovery/bundle". */
  readonly authUrl: string;
  /**
   * Goes into the signed statement but not into the request body, so the server must supply the
   * same value itself to verify the signature.
   */
  readonly serverIdentity: string;
  readonly accountName: string;
  /**
   * The fetch uses only the signing pair. The encryption key is not needed, because the bundle is
   * returned still sealed.
   */
  readonly keys: RecoveryKeys;
  readonly fetchImpl: typeof fetch;
  readonly requestInit?: RequestInit;
}

/**
 * The caller keeps ownership of both byte arrays: this function does not wipe them.
 */
export function sealRecoveryBundle(
  context: RecoveryBundleContext,
  contentRoot: Uint8Array,
  encryptionKey: Uint8Array,
): RecoveryBundle {
  // Each sealing needs a fresh nonce, because reusing one with the same key breaks the encryption.
  // It is not secret and is stored with the bundle.
  const nonce = randomBytes(AEAD_NONCE_BYTES);
  const ciphertext = sealAead(contentRoot, recoveryAad(context), nonce, encryptionKey);
  return {
    format: RECOVERY_BUNDLE_FORMAT,
    nonce: encodeBase64(nonce),
    ciphertext: encodeBase64(ciphertext),
  };
}

/** Returns the 32-byte content root. The caller must wipe it after use. */
export function openRecoveryBundle(
  context: RecoveryBundleContext,
  bundle: RecoveryBundle,
  encryptionKey: Uint8Array,
): Uint8Array {
  const nonce = decodeBase64(bundle.nonce);
  const ciphertext = decodeBase64(bundle.ciphertext);
  // Decryption is skipped when either text cannot be decoded. Bad encoding, a wrong key and a
  // changed context then end in the same error.
  const contentRoot =
    nonce && ciphertext && openAead(ciphertext, recoveryAad(context), nonce, encryptionKey);
  if (!contentRoot) {
    throw new Error("This recovery key cannot open the account on this server.");
  }
  // The caller never receives this value and could not wipe it, so it is wiped before the error is
  // thrown.
  if (contentRoot.length !== 32) {
    wipe(contentRoot);
    throw new Error("The recovered account key has an invalid length.");
  }
  return contentRoot;
}

/** Proves possession of the recovery key to the server and fetches the sealed bundle. */
export async function fetchRecoveryBundle(
  options: FetchRecoveryBundleOptions,
): Promise<FetchedRecoveryBundle> {
  const { keys } = options;
  // This step must come first, because the signature in the next one covers the id and the text of
  // the challenge.
  const challenge = await requestRecoveryStep(options, "challenges", challengeSchema, {
    accountName: options.accountName,
    recoveryPublicKey: encodeBase64(keys.signingPublicKey),
  });
  const responseBody = await requestRecoveryStep(options, "bundle", bundleResponseSchema, {
    challengeId: challenge.challengeId,
    signature: signStatement(keys.signingPrivateKey, [
      RECOVERY_BUNDLE_STATEMENT_TAG,
      options.serverIdentity,
      challenge.challengeId,
      challenge.challenge,
    ]),
  });
  // The two schemas share no field names, and parsing drops unknown fields, so neither part can
  // overwrite the other.
  return { ...responseBody, ...challenge };
}

async function requestRecoveryStep<Schema extends v.GenericSchema>(
  { authUrl, fetchImpl, requestInit }: FetchRecoveryBundleOptions,
  step: "challenges" | "bundle",
  schema: Schema,
  body: object,
): Promise<v.InferOutput<Schema>> {
  // The caller's options are spread first, so the method, headers and body set here win. Headers
  // in requestInit are replaced as a whole, not merged.
  const response = await fetchImpl(`${authUrl}/recovery/${step}`, {
    ...requestInit,
    method: "POST",
    headers: { "Content-Type": "application/json", Accept: "application/json" },
    body: JSON.stringify(body),
  });
  const responseBody = parseJson(await response.text());
  // The body is parsed before this check because a refusal may carry a message for the user. A 403
  // with a message shows that message, while a 500 with an HTML page gives "Account recovery
  // failed (HTTP 500)."
  if (!response.ok) {
    throw new Error(
      isRecord(responseBody) && typeof responseBody.message === "string"
        ? responseBody.message
        : `Account recovery failed (HTTP ${response.status}).`,
    );
  }
  const parsed = v.safeParse(schema, responseBody);
  if (!parsed.success) throw new Error("The server returned an invalid recovery response.");
  return parsed.output;
}

/**
 * Sealing and opening must build identical text, so both use this function. The order and the
 * newlines are part of the stored format: version 3 gives the format name, "server", "credential",
 * "3" and "key", each on its own line.
 */
function recoveryAad(context: RecoveryBundleContext): string {
  return [
    RECOVERY_BUNDLE_FORMAT,
    context.serverIdentity,
    context.recoveryCredentialId,
    context.recoveryVersion,
    context.recoveryPublicKey,
  ].join("\n");
}
