/*
 * Answers a phone's relayed requests by calling the computer's own account server and returning a
 * reduced copy of each response. `answer` picks a handler by action and turns whatever it throws
 * into a 502 answer, so callers get an answer rather than a rejection. The handlers share the
 * claim secret and the code bound by an accepted claim, which makes `claim-status` depend on an
 * earlier `claim`. `forget` clears both values, and may run while a request is still in flight.
 */
import { linkAbort } from "@zanvo/zoda/lib/abort";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import * as v from "valibot";
import type { DevicePairingOobPayload } from "./devicePairingOffer";
import { derivePairingTranscriptZoda } from "./pairingCodes";
import { type PairingRequest, pairingFetch, readJsonAnswer } from "./pairingHttp";

const REQUEST_MS = 10_000;
const MAX_LISTED = 8;

export interface ProxyRequest {
  readonly action: "capabilities" | "claim" | "claim-status";
  readonly body: unknown;
}

/**
 * Sent to the relay, so it must contain only those fields of the local response that a phone needs.
 */
export interface ProxyAnswer {
  readonly status: number;
  readonly body: UnknownRecord;
}

export interface LocalPairingProxy {
  answer(request: ProxyRequest): Promise<ProxyAnswer>;
  /** Drops the claim secret and the claimant. */
  forget(): void;
}

const claimantSchema = v.strictObject({
  signingPublicKey: v.string(),
  keyExchangePublicKey: v.string(),
  product: v.string(),
  label: v.string(),
  platform: v.string(),
});

interface LocalResponse {
  readonly ok: boolean;
  readonly status: number;
  readonly body: UnknownRecord;
}

/** Forwards a phone's relayed requests to the computer's own account server. */
export function createLocalPairingProxy(
  { serverUrl, pairingId, claimSecret: localClaimSecret }: DevicePairingOobPayload,
  relayOffer: DevicePairingOobPayload,
  onVerificationZoda: (code: string) => void,
): LocalPairingProxy {
  let claimSecret: string | null = localClaimSecret;
  let boundCode: string | null = null;

  async function request(path: string, init: PairingRequest): Promise<LocalResponse> {
    // The limit is released only after the body has been read, so a response that stalls halfway
    // is cut off as well.
    const limit = linkAbort([], {
      milliseconds: REQUEST_MS,
      reason: () => new Error("The local server did not answer."),
    });
    try {
      const response = await pairingFetch(serverUrl + path, {
        ...init,
        redirect: "error",
        signal: limit.signal,
      });
      const body = await readJsonAnswer(response);
      // A body that is not a record becomes `{}`. The handlers can then destructure it, and its
      // missing fields fail their type checks.
      return { ok: response.ok, status: response.status, body: isRecord(body) ? body : {} };
    } finally {
      limit.release();
    }
  }

  const actions: Record<ProxyRequest["action"], (body: unknown) => Promise<ProxyAnswer>> = {
    async capabilities() {
      const { status, body } = await request("/v3/capabilities", { method: "GET" });
      const { serverIdentity, protocolVersions, pairedTransports, pairedSignalingEndpoint } = body;
      if (
        typeof serverIdentity !== "string" ||
        !Array.isArray(protocolVersions) ||
        !Array.isArray(pairedTransports)
      ) {
        return invalidResponse(status);
      }
      // Entries of the wrong type are dropped before the list is cut, so `[3, "x", 4]` gives `[3,
      // 4]` and the dropped entry does not use up one of the eight places.
      return {
        status,
        body: {
          serverIdentity,
          protocolVersions: protocolVersions.filter(isNumber).slice(0, MAX_LISTED),
          pairedTransports: pairedTransports.filter(isString).slice(0, MAX_LISTED),
          pairedSignalingEndpoint: isString(pairedSignalingEndpoint)
            ? pairedSignalingEndpoint
            : null,
        },
      };
    },

    async claim(transcript) {
      // The strict schema rejects unknown keys. This matters because the claimant is spread after
      // `claimSecret` below, where an extra key of that name would replace the real secret.
      const claimant = v.parse(claimantSchema, transcript);
      const code = derivePairingTranscriptZoda(relayOffer, claimant);
      const { ok, status, body } = await request(
        requestPath`/v3/device-pairings/${pairingId}/claim`,
        { method: "POST", json: { claimSecret, ...claimant } },
      );
      // Bind the code only after the server has accepted the claim. Otherwise the relay could claim
      // for itself and then forward the phone's claim, and the user would see the phone's code
      // while approving a different device.
      if (ok && claimSecret !== null) {
        boundCode = code;
        onVerificationZoda(code);
      }
      return claimResponse(status, body, code);
    },

    async "claim-status"() {
      if (boundCode === null) throw new Error("Nobody has claimed this pairing.");
      const { status, body } = await request(
        requestPath`/v3/device-pairings/${pairingId}/claim-status`,
        { method: "POST", json: { claimSecret } },
      );
      const answer = claimResponse(status, body, boundCode);
      // Until the state is `approved`, only the state, expiry and code go back. The sealed key and
      // device ID are added after that, and both must be strings.
      if (answer.body.state !== "approved") return answer;
      const { encryptedContentKey, deviceId } = body;
      if (!isString(encryptedContentKey) || !isString(deviceId)) return invalidResponse(status);
      return { status, body: { ...answer.body, encryptedContentKey, deviceId } };
    },
  };

  return {
    async answer({ action, body }) {
      try {
        // The `await` keeps a handler's rejection inside this `try`; returning the bare promise
        // would let it escape.
        return await actions[action](body);
      } catch {
        return { status: 502, body: { error: "local_pairing_unavailable" } };
      }
    },
    forget() {
      claimSecret = null;
      boundCode = null;
    },
  };
}

function claimResponse(status: number, body: UnknownRecord, verificationZoda: string): ProxyAnswer {
  const { state, expiresAtMs } = body;
  // An error from the server usually lacks these two fields, so a 409 with only an `error` field
  // goes back as 409 with `invalid_local_response`, and its own text is dropped.
  return isString(state) && isNumber(expiresAtMs)
    ? { status, body: { state, expiresAtMs, verificationZoda } }
    : invalidResponse(status);
}

function invalidResponse(status: number): ProxyAnswer {
  return { status, body: { error: "invalid_local_response" } };
}

function isString(value: unknown): value is string {
  return typeof value === "string";
}

function isNumber(value: unknown): value is number {
  return typeof value === "number";
}
