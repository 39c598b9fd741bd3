import { parseAppLink, ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { isFilledText, isRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

/**
 * The one-time pairing offer. Whoever holds it may claim the pairing once, at `serverUrl`: the account
 * server itself or a session of the pairing relay.
 */
export interface DevicePairingOobPayload {
  readonly serverUrl: string;
  readonly serverIdentity: string;
  readonly protocolVersion: 3;
  readonly pairingId: string;
  readonly claimSecret: string;
}

const LINK_PATH = "/pair/device";

/** A link with these parameters is of another kind: a pairing link never carries credentials. */
const FOREIGN_PARAMETERS = ["accessToken", "accountSecret"];

export function isDevicePairingOobPayload(value: unknown): value is DevicePairingOobPayload {
  return (
    isRecord(value) &&
    value.protocolVersion === 3 &&
    [value.serverUrl, value.serverIdentity, value.pairingId, value.claimSecret].every(isFilledText)
  );
}

export function pairingPayloadToDeepLink(offer: DevicePairingOobPayload): string {
  const query = new URLSearchParams({
    serverUrl: offer.serverUrl,
    serverIdentity: offer.serverIdentity,
    protocolVersion: String(offer.protocolVersion),
    pairingId: offer.pairingId,
    claimSecret: offer.claimSecret,
  });
  return `${ZANVO_ZODA_SCHEME}://${LINK_PATH}?${query}`;
}

/** Parses a pairing link; returns null for any other string. */
export function parseDevicePairingPayload(link: string): DevicePairingOobPayload | null {
  const url = parseAppLink(link.trim());
  if (url?.pathname !== LINK_PATH) return null;
  if (FOREIGN_PARAMETERS.some((name) => url.searchParams.has(name))) return null;
  const offer = readOffer(url.searchParams);
  const serverUrl = withoutTrailingSlashes(offer?.serverUrl ?? "");
  return offer && /^https?:\/\//i.test(serverUrl) ? { ...offer, serverUrl } : null;
}

/** Reads the offer from a link's query; returns null if a field is missing. */
export function readOffer(query: URLSearchParams): DevicePairingOobPayload | null {
  const parameter = (name: string): string => query.get(name)?.trim() ?? "";
  const offer = {
    serverUrl: parameter("serverUrl"),
    serverIdentity: parameter("serverIdentity"),
    protocolVersion: Number(parameter("protocolVersion")),
    pairingId: parameter("pairingId"),
    claimSecret: parameter("claimSecret"),
  };
  return isDevicePairingOobPayload(offer) ? offer : null;
}
