/** The phone's requests for opening and refreshing an account session. */
import { decodeAnyBase64, encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { definedFields, isRecord, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { cryptoReady, type KeyPair, signingKeyPair } from "@zanvo/zoda/platform/crypto";
import { authError, readAnswerBody } from "../account/capabilities";
import { normalizeServerUrl } from "../account/serverUrlPolicy";
import { PRODUCT, signStatement } from "../crypto/signedStatement";
import { required } from "../vault/profileRecords";
import { createDpopProof } from "./dpop";

/**
 * Sent as the label of an opened session. It is not among the signed fields, so changing it leaves
 * the signature unaffected.
 */
export const CLIENT_LABEL = "Zanvo Zoda Auth V3 client";

export interface SessionTokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly expiresInSeconds: number;
  readonly scopes: readonly string[];
}

/**
 * The account id lets the session agent compare the session with its profile before it stores the
 * new refresh token.
 */
export interface NativeAuthSession extends SessionTokens {
  readonly accountId: string;
  readonly principalId?: string;
  readonly deviceId?: string;
}

/** Exchanges the single-use refresh token for a new pair of tokens. */
export async function refreshNativeAuthV3Session(
  serverUrl: string,
  refreshToken: string,
  dpopSigningSeed: string,
  fetchImpl: typeof fetch = fetch,
): Promise<SessionTokens> {
  await cryptoReady();
  const url = `${normalizeServerUrl(serverUrl)}/v3/auth/native/refresh`;
  // The proof covers the same `url` string that is posted, so both must come from one variable. No
  // access token takes part in a refresh, hence the null, which leaves the `ath` claim out of the
  // proof.
  const proof = await createProfileDpopProof("POST", url, null, dpopSigningSeed);
  const body = { refreshToken: required(refreshToken, "Refresh token") };
  const response = await postJson(fetchImpl, url, body, { DPoP: proof });
  const responseBody = await readAnswerBody(response);
  // The session agent searches this error's message for `invalid_refresh_token` or
  // `refresh_token_reuse` to decide whether to open an enrolled session instead, so the answer's
  // body has to reach the error.
  if (!response.ok) throw authError("Session refresh failed", response.status, responseBody);
  if (!isRecord(responseBody)) throw new Error("Session refresh response is invalid.");
  // An answer without a new refresh token is rejected rather than falling back to the one just
  // sent, because that one is single-use.
  return readSessionTokens(responseBody, "Rotated refresh token");
}

/** Opens a session for an enrolled device, which authenticates with its signing key. */
export async function openEnrolledNativeAuthV3Session(
  serverUrl: string,
  signingSeed: string,
  dpopSigningSeed: string,
  fetchImpl: typeof fetch = fetch,
): Promise<NativeAuthSession> {
  await cryptoReady();
  const deviceSeedText = required(signingSeed, "Device signing seed");
  const dpopSeedText = required(dpopSigningSeed, "DPoP signing seed");
  const deviceSeed = decodeSeed(deviceSeedText);
  const dpopSeed = decodeSeed(dpopSeedText);
  // Declared outside the `try` so that `finally` can reach them. They are still undefined there if
  // a length check throws first.
  let device: KeyPair | undefined;
  let dpop: KeyPair | undefined;
  try {
    if (deviceSeed.length !== 32) throw new Error("Device signing seed must contain 32 bytes.");
    if (dpopSeed.length !== 32) throw new Error("DPoP signing seed must contain 32 bytes.");
    device = signingKeyPair(deviceSeed);
    dpop = signingKeyPair(dpopSeed);
    const publicKey = encodeBase64(device.publicKey);
    const dpopPublicKey = encodeBase64(dpop.publicKey);
    // The body and the signature must carry the same timestamp, so the clock is read once.
    const timestampMs = Date.now();
    const url = `${normalizeServerUrl(serverUrl)}/v3/auth/native/sessions`;
    // The signature covers the DPoP public key as well, so the device key vouches for the key that
    // will sign later proofs. The values are signed in the order listed, and `publicKey` and
    // `dpopPublicKey` are signed as the same base64 text that the body carries.
    const response = await postJson(fetchImpl, url, {
      publicKey,
      timestampMs,
      signature: signStatement(device.privateKey, [PRODUCT, timestampMs, publicKey, dpopPublicKey]),
      product: PRODUCT,
      label: CLIENT_LABEL,
      dpopPublicKey,
    });
    return await readAuthSession(response, "Device session recovery failed");
  } finally {
    // Runs after success and after any failure in the block, including a rejected length, so the
    // decoded seeds and derived private keys do not outlive the call.
    wipe(deviceSeed, dpopSeed, device?.privateKey, dpop?.privateKey);
  }
}

/** Creates a DPoP proof from the base64 seed stored in the profile. */
export async function createProfileDpopProof(
  method: string,
  url: string,
  accessToken: string | null,
  dpopSigningSeed: string,
): Promise<string> {
  const seed = decodeSeed(dpopSigningSeed);
  try {
    // The `await` matters: without it `finally` would wipe the seed while the proof could still be
    // in the making. `createDpopProof` itself rejects a seed that is not 32 bytes, which covers
    // the empty array from invalid base64.
    return await createDpopProof(method, url, accessToken, seed);
  } finally {
    wipe(seed);
  }
}

/** Posts JSON and accepts JSON, as the phone's account requests do. */
export function postJson(
  fetchImpl: typeof fetch,
  url: string,
  body: object,
  headers?: Record<string, string>,
): Promise<Response> {
  // The caller's headers are spread last, so one spelled like a default replaces it.
  return fetchImpl(url, {
    method: "POST",
    headers: { "Content-Type": "application/json", Accept: "application/json", ...headers },
    body: JSON.stringify(body),
  });
}

export async function readAuthSession(
  response: Response,
  context: string,
): Promise<NativeAuthSession> {
  // The body is read before the status is checked because the error for a refused request includes
  // it.
  const responseBody = await readAnswerBody(response);
  if (!response.ok) throw authError(context, response.status, responseBody);
  if (!isRecord(responseBody)) throw new Error(`${context}: invalid response.`);
  // The account id is mandatory, and a numeric 42 becomes "42", so it can be compared with the
  // profile's text id. The principal and device ids may be missing.
  return definedFields({
    accountId: required(stringField(responseBody, "accountId"), "Account ID"),
    principalId: textOf(responseBody, "principalId") ?? undefined,
    deviceId: textOf(responseBody, "deviceId") ?? undefined,
    ...readSessionTokens(responseBody, "Refresh token"),
  });
}

/**
 * Both tokens are mandatory, while the rest is lenient: a missing lifetime becomes 0, scopes that
 * are no array become an empty list, and `["read", 7]` keeps just "read". The label names the
 * refresh token in the error, so a failed rotation reads differently from a failed opening.
 */
function readSessionTokens(responseBody: UnknownRecord, refreshTokenLabel: string): SessionTokens {
  const { expiresInSeconds, scopes } = responseBody;
  return {
    accessToken: required(stringField(responseBody, "accessToken"), "Access token"),
    refreshToken: required(stringField(responseBody, "refreshToken"), refreshTokenLabel),
    expiresInSeconds: Number(expiresInSeconds ?? 0),
    scopes: Array.isArray(scopes) ? scopes.filter((scope) => typeof scope === "string") : [],
  };
}

/** Reads a field as a string. Ids may arrive as numbers; any other type counts as missing. */
function stringField(responseBody: UnknownRecord, name: string): string {
  const value = responseBody[name];
  return typeof value === "string" || typeof value === "number" ? String(value) : "";
}

/** Invalid base64 yields an empty array, which then fails the length check. */
function decodeSeed(text: string): Uint8Array {
  return decodeAnyBase64(text) ?? new Uint8Array();
}
