/*
 * Turns a local server's untyped answer into a checked pairing offer. The types are checked first;
 * then the offer is written as a link and parsed again, which applies the link's rules for
 * content, such as refusing a blank id.
 */
import { isRecord } from "@zanvo/zoda/lib/records";
import {
  type DevicePairingOobPayload,
  pairingPayloadToDeepLink,
  parseDevicePairingPayload,
} from "@zanvo/zoda/pairing/devicePairingOffer";

/** Parses the offer in a local server's response, by the same rules as a pairing link. */
export function devTestPairingPayload(serverUrl: string, answer: unknown): DevicePairingOobPayload {
  const offer = readAnswer(serverUrl, answer);
  const checked = offer && parseDevicePairingPayload(pairingPayloadToDeepLink(offer));
  if (!checked) throw new Error("Local development pairing returned an invalid response.");
  return checked;
}

/**
 * Picks the five fields by name, so extra ones are dropped. The address comes from the caller, not
 * the answer.
 */
function readAnswer(serverUrl: string, answer: unknown): DevicePairingOobPayload | null {
  if (!isRecord(answer)) return null;
  const { pairingId, claimSecret, serverIdentity, protocolVersion } = answer;
  return typeof pairingId === "string" &&
    typeof claimSecret === "string" &&
    typeof serverIdentity === "string" &&
    protocolVersion === 3
    ? { serverUrl, serverIdentity, protocolVersion, pairingId, claimSecret }
    : null;
}
