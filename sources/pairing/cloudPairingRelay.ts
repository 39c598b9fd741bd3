/**
 * Publishes a pairing offer to the cloud relay under a short code, and claims an offer by that
 * code.
 */
import { isRecord } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import { type DevicePairingOobPayload, isDevicePairingOobPayload } from "./devicePairingOffer";
import { deriveCloudPairingZoda } from "./pairingCodes";
import { pairingFetch, readJsonAnswer, refusalOf } from "./pairingHttp";
import { resolvePairingRelayUrl } from "./pairingRelayAddress";

export { resolvePairingRelayUrl } from "./pairingRelayAddress";
export { createPairingRelaySession, type PairingRelaySession } from "./pairingRelaySession";

/** An offer stored at the relay until someone claims it with its code. */
export interface CloudPairingMailbox {
  readonly zoda: string;
  readonly expiresAtMs: number;
  readonly relayUrl: string;
}

const MIN_TYPED_LENGTH = 6;

export async function publishCloudPairingMailbox(
  offer: DevicePairingOobPayload,
  expiresAtMs: number,
  relayUrl?: string,
): Promise<CloudPairingMailbox> {
  const relay = resolvePairingRelayUrl(relayUrl);
  const zoda = deriveCloudPairingZoda(offer);
  const response = await pairingFetch(`${relay}/v2/mailboxes`, {
    method: "POST",
    json: { zoda, payload: offer, expiresAtMs },
  });
  const responseBody = await readJsonAnswer(response);
  if (!response.ok) {
    throw new Error(`Cloud pairing publish failed: ${refusalOf(response, responseBody)}`);
  }
  if (
    !isRecord(responseBody) ||
    typeof responseBody.zoda !== "string" ||
    responseBody.zoda.trim().toUpperCase() !== zoda ||
    typeof responseBody.expiresAtMs !== "number"
  ) {
    throw new Error("Cloud pairing relay returned an invalid mailbox.");
  }
  return { zoda, expiresAtMs: responseBody.expiresAtMs, relayUrl: relay };
}

/**
 * Fetches the offer for a typed code. The code is a hash of the offer, so the relay cannot
 * substitute another one.
 */
export async function claimCloudPairingMailbox(
  typedCode: string,
  relayUrl?: string,
): Promise<DevicePairingOobPayload> {
  const relay = resolvePairingRelayUrl(relayUrl);
  const code = typedCode.toUpperCase().replace(/[^A-Z0-9]/g, "");
  if (code.length < MIN_TYPED_LENGTH) {
    throw new Error("Enter the cloud pairing code from the other device.");
  }
  const response = await pairingFetch(`${relay}/v2/mailboxes/${pathSegment(code)}`, {
    method: "POST",
  });
  const responseBody = await readJsonAnswer(response);
  if (!response.ok) throw new Error(`Cloud pairing failed: ${refusalOf(response, responseBody)}`);
  const offer = isRecord(responseBody) ? responseBody.payload : null;
  if (!isDevicePairingOobPayload(offer)) {
    throw new Error("Cloud pairing relay returned an invalid payload.");
  }
  if (deriveCloudPairingZoda(offer) !== code) {
    throw new Error(
      "Cloud pairing stopped because the code does not match the returned Connect payload.",
    );
  }
  return offer;
}
