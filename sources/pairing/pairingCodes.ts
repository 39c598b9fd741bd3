import { CLOUD_PAIRING_TAG, PAIRING_TRANSCRIPT_TAG } from "@zanvo/zoda/authV3/crypto/contextTags";
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { sha256Sync } from "@zanvo/zoda/platform/crypto";
import type { DevicePairingOobPayload } from "./devicePairingOffer";

/** The device that claims an offer, as described in its claim. Keys are standard base64. */
export interface ClaimantTranscript {
  readonly signingPublicKey: string;
  readonly keyExchangePublicKey: string;
  readonly product: string;
  readonly label: string;
  readonly platform: string;
}

/** 32 symbols, omitting the easily confused I, O, 0 and 1. */
const ALPHABET = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
const SYMBOLS = 10;
const BITS_PER_SYMBOL = 5;

/**
 * The code that both devices show before approval, as "XXXXX-XXXXX". It hashes the offer and the
 * claimant, so any tampering between the devices yields two different codes.
 */
export function derivePairingTranscriptZoda(
  offer: DevicePairingOobPayload,
  claimant: ClaimantTranscript,
): string {
  const code = deriveCode([
    PAIRING_TRANSCRIPT_TAG,
    ...offerItems(offer),
    claimant.signingPublicKey,
    claimant.keyExchangePublicKey,
    claimant.product,
    claimant.label,
    claimant.platform,
  ]);
  return `${code.slice(0, 5)}-${code.slice(5)}`;
}

/** The code that the user types to fetch the offer from the relay. */
export function deriveCloudPairingZoda(offer: DevicePairingOobPayload): string {
  return deriveCode([CLOUD_PAIRING_TAG, ...offerItems(offer)]);
}

function offerItems(offer: DevicePairingOobPayload): string[] {
  return [
    offer.serverUrl,
    offer.serverIdentity,
    String(offer.protocolVersion),
    offer.pairingId,
    offer.claimSecret,
  ];
}

/** Each item is prefixed with its byte length, so that no two lists produce the same hash input. */
function deriveCode(items: readonly string[]): string {
  const digest = sha256Sync(
    encodeUtf8(items.map((item) => `${encodeUtf8(item).length}:${item}`).join("|")),
  );
  const bits = Array.from(digest, (byte) => byte.toString(2).padStart(8, "0")).join("");
  return Array.from({ length: SYMBOLS }, (_symbol, index) => {
    const start = index * BITS_PER_SYMBOL;
    return ALPHABET[Number.parseInt(bits.slice(start, start + BITS_PER_SYMBOL), 2)];
  }).join("");
}
