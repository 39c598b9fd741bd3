import { isRecord } from "@zanvo/zoda/lib/records";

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

/** The scheme of every link that opens this client. */
export const LINK_SCHEME = "zanvocode:";
const LINK_PATH = "/pair/device";

/** Links of another kind, which carry what no pairing link may. */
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
  return `${LINK_SCHEME}//${LINK_PATH}?${query}`;
}

/** The offer of a pairing link, or null for any other text. */
export function parseDevicePairingPayload(link: string): DevicePairingOobPayload | null {
  const text = link.trim();
  const url = URL.canParse(text) ? new URL(text) : null;
  if (url?.protocol !== LINK_SCHEME || url.pathname !== LINK_PATH) return null;
  if (FOREIGN_PARAMETERS.some((name) => url.searchParams.has(name))) return null;
  const offer = readOffer(url.searchParams);
  const serverUrl = offer?.serverUrl.replace(/\/+$/, "") ?? "";
  return offer && /^https?:\/\//i.test(serverUrl) ? { ...offer, serverUrl } : null;
}

/** The offer in a link's query, or null when something of it is missing. */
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

function isFilledText(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}
