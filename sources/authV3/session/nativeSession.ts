import { decodeAnyBase64, encodeBase64, wipe } from "@zanvo/zoda/lib/bytes";
import { isRecord, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { cryptoReady, type KeyPair, signingKeyPair } from "@zanvo/zoda/platform/crypto";
import { authError, readAnswerBody } from "../account/capabilities";
import { normalizeServerUrl } from "../account/serverUrlPolicy";
import { PRODUCT, signStatement } from "../crypto/signedStatement";
import { required } from "../vault/profileRecords";
import { createDpopProof } from "./dpop";

export const CLIENT_LABEL = "Zanvo Zoda Auth V3 client";

export interface SessionTokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly expiresInSeconds: number;
  readonly scopes: readonly string[];
}

export interface NativeAuthSession extends SessionTokens {
  readonly accountId: string;
  readonly principalId?: string;
  readonly deviceId?: string;
}

/** Trades the refresh token, which is spent by it, for a new pair of tokens. */
export async function refreshNativeAuthV3Session(
  serverUrl: string,
  refreshToken: string,
  dpopSigningSeed: string,
  fetchImpl: typeof fetch = fetch,
): Promise<SessionTokens> {
  await cryptoReady();
  const url = `${normalizeServerUrl(serverUrl)}/v3/auth/native/refresh`;
  const proof = await createProfileDpopProof("POST", url, null, dpopSigningSeed);
  const body = { refreshToken: required(refreshToken, "Refresh token") };
  const response = await postJson(fetchImpl, url, body, { DPoP: proof });
  const answer = await readAnswerBody(response);
  if (!response.ok) throw authError("Session refresh failed", response.status, answer);
  if (!isRecord(answer)) throw new Error("Session refresh response is invalid.");
  return readSessionTokens(answer, "Rotated refresh token");
}

/** Opens a session for a device that the server knows by its signing key. */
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
  let device: KeyPair | undefined;
  let dpop: KeyPair | undefined;
  try {
    if (deviceSeed.length !== 32) throw new Error("Device signing seed must contain 32 bytes.");
    if (dpopSeed.length !== 32) throw new Error("DPoP signing seed must contain 32 bytes.");
    device = signingKeyPair(deviceSeed);
    dpop = signingKeyPair(dpopSeed);
    const publicKey = encodeBase64(device.publicKey);
    const dpopPublicKey = encodeBase64(dpop.publicKey);
    const timestampMs = Date.now();
    const url = `${normalizeServerUrl(serverUrl)}/v3/auth/native/sessions`;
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
    wipe(deviceSeed, dpopSeed, device?.privateKey, dpop?.privateKey);
  }
}

/** A proof made with a seed as the profile stores it. */
export async function createProfileDpopProof(
  method: string,
  url: string,
  accessToken: string | null,
  dpopSigningSeed: string,
): Promise<string> {
  const seed = decodeSeed(dpopSigningSeed);
  try {
    return await createDpopProof(method, url, accessToken, seed);
  } finally {
    wipe(seed);
  }
}

/** Every account request of the phone: JSON both ways. */
export function postJson(
  fetchImpl: typeof fetch,
  url: string,
  body: object,
  headers?: Record<string, string>,
): Promise<Response> {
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
  const answer = await readAnswerBody(response);
  if (!response.ok) throw authError(context, response.status, answer);
  if (!isRecord(answer)) throw new Error(`${context}: invalid response.`);
  return {
    accountId: required(memberText(answer, "accountId"), "Account ID"),
    principalId: textOf(answer, "principalId") ?? undefined,
    deviceId: textOf(answer, "deviceId") ?? undefined,
    ...readSessionTokens(answer, "Refresh token"),
  };
}

function readSessionTokens(answer: UnknownRecord, refreshTokenLabel: string): SessionTokens {
  const { expiresInSeconds, scopes } = answer;
  return {
    accessToken: required(memberText(answer, "accessToken"), "Access token"),
    refreshToken: required(memberText(answer, "refreshToken"), refreshTokenLabel),
    expiresInSeconds: Number(expiresInSeconds ?? 0),
    scopes: Array.isArray(scopes) ? scopes.filter((scope) => typeof scope === "string") : [],
  };
}

/** An id may come as a number. Anything else but text counts as missing. */
function memberText(answer: UnknownRecord, name: string): string {
  const value = answer[name];
  return typeof value === "string" || typeof value === "number" ? String(value) : "";
}

/** Empty, and so of the wrong length, for text that is no base64. */
function decodeSeed(text: string): Uint8Array {
  return decodeAnyBase64(text) ?? new Uint8Array();
}
