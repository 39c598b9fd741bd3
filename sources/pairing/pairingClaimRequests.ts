/** The HTTP requests that a phone makes while claiming a pairing offer. */
import { PRODUCT, signStatement } from "@zanvo/zoda/authV3/crypto/signedStatement";
import { linkAbort } from "@zanvo/zoda/lib/abort";
import { encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { asArray, asRecord, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type { KeyPair } from "@zanvo/zoda/platform/crypto";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import type { DevicePairingOobPayload } from "./devicePairingOffer";
import { failureReason } from "./pairingErrors";
import { pairingFetch, readAnswerText, readJsonAnswer } from "./pairingHttp";

/**
 * Bounds the whole sign-in, from sending the request to reading its answer.
 */
const SIGN_IN_MS = 25_000;

export interface PairedTransports {
  readonly pairedTransports: readonly string[];
  readonly pairedSignalingEndpoint: string | null;
}

/** Rejects unless the server has the identity and protocol version stated in the offer. */
export async function verifyPairingServer(
  offer: DevicePairingOobPayload,
): Promise<PairedTransports> {
  const response = await pairingFetch(`${offer.serverUrl}/v3/capabilities`, {
    method: "GET",
    headers: { "X-Zanvo-Pairing-Capability": offer.claimSecret },
  });
  if (!response.ok) {
    throw new Error(`Could not verify the pairing server (HTTP ${response.status}).`);
  }
  const { serverIdentity, protocolVersions, pairedTransports, pairedSignalingEndpoint } = asRecord(
    JSON.parse(await readAnswerText(response)),
  );
  // The versions are converted to numbers first, so a server that lists `["3"]` matches an offer
  // with version 3. The identity must match exactly.
  if (
    serverIdentity !== offer.serverIdentity ||
    !asArray(protocolVersions).map(Number).includes(offer.protocolVersion)
  ) {
    throw new Error(
      "Pairing stopped because the server identity or protocol does not match the Connect payload.",
    );
  }
  // Transports that are not strings are dropped and a missing endpoint becomes null, so neither
  // one makes the verification fail.
  return {
    pairedTransports: asArray(pairedTransports).filter((entry) => typeof entry === "string"),
    pairedSignalingEndpoint:
      typeof pairedSignalingEndpoint === "string" ? pairedSignalingEndpoint : null,
  };
}

/** A non-2xx response rejects with the server's message. */
export async function requestPairing(
  { serverUrl, pairingId }: DevicePairingOobPayload,
  action: "claim" | "claim-status",
  json: object,
): Promise<UnknownRecord> {
  const path = requestPath`/v3/device-pairings/${pairingId}/${action}`;
  const response = await pairingFetch(serverUrl + path, { method: "POST", json });
  if (response.ok) return asRecord(JSON.parse(await readAnswerText(response)));
  // If the body gives no reason, the message falls back to the status, such as `HTTP 409`.
  throw new Error(failureReason(await readJsonAnswer(response)) || `HTTP ${response.status}`);
}

export interface PairedDeviceSession {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly accountId: string;
  readonly deviceId: string;
}

/** Signs the new device in for the first time, at the computer that approved it. */
export async function openDeviceSession(
  serverUrl: string,
  device: KeyPair,
  dpopKey: Uint8Array,
  label: string,
  fetchImpl: typeof fetch,
): Promise<PairedDeviceSession> {
  // Read once, because the signed statement and the request body must carry the same time.
  const timestampMs = Date.now();
  const publicKey = encodeBase64(device.publicKey);
  // This key is sent to the server as it is, so the caller must pass the public half of the DPoP
  // pair.
  const dpopPublicKey = encodeBase64(dpopKey);
  // The order of these entries is part of what is signed. The body repeats each value so that the
  // server can rebuild the statement; `label` is sent but not signed.
  const signature = signStatement(device.privateKey, [
    PRODUCT,
    timestampMs,
    publicKey,
    dpopPublicKey,
  ]);
  const timedOut = (): Error =>
    new Error(
      "Timed out waiting for the paired desktop to finish sign-in. Keep Zanvo open on that computer, then pair again.",
    );
  const limit = linkAbort([], { milliseconds: SIGN_IN_MS, reason: timedOut });
  try {
    // Uses the caller's `fetchImpl` rather than `pairingFetch`, so the caller decides how the
    // request travels.
    const response = await fetchImpl(`${serverUrl}/v3/auth/native/sessions`, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({
        publicKey,
        timestampMs,
        signature,
        product: PRODUCT,
        label,
        dpopPublicKey,
      }),
      signal: limit.signal,
    });
    if (!response.ok) {
      throw new Error(`Paired device sign-in failed with HTTP ${response.status}.`);
    }
    return readDeviceSession(await readJsonAnswer(response));
  } catch (error) {
    // After the limit has fired, whatever error surfaced is replaced by the timeout message, since
    // an abort can show up as a generic fetch or read error. Other errors pass through unchanged.
    throw limit.signal.aborted ? timedOut() : error;
  } finally {
    limit.release();
  }
}

function readDeviceSession(responseBody: unknown): PairedDeviceSession {
  const fields = asRecord(responseBody);
  const accessToken = textOf(fields, "accessToken");
  const refreshToken = textOf(fields, "refreshToken");
  const accountId = textOf(fields, "accountId");
  const deviceId = textOf(fields, "deviceId");
  // An empty string counts as missing, so a partly filled answer fails here instead of producing a
  // session that lacks a token or an ID.
  if (!accessToken || !refreshToken || !accountId || !deviceId) {
    throw new Error("Paired device sign-in did not return complete Auth V3 credentials.");
  }
  return { accessToken, refreshToken, accountId, deviceId };
}
