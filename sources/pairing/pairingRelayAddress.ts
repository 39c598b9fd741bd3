import { isAccountServerTransportAllowed } from "@zanvo/zoda/authV3/account/serverUrlPolicy";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";

/**
 * Matches an offer's `serverUrl` that leads to its computer through the relay. Allows no credentials, query
 * or fragment, because the pairing codes hash the URL exactly as written.
 */
export const RELAY_SESSION_URL = /^https?:\/\/[^/?#@\s]+\/v2\/sessions\/[\w-]{24}$/;

/**
 * Returns the given relay URL, or else the build's, without a trailing slash. Only the build's has to be
 * secure: it takes the codes that people type.
 */
export function resolvePairingRelayUrl(relayUrl?: string): string {
  const relay = withoutTrailingSlashes((relayUrl ?? buildSettings.pairingRelayUrl).trim());
  const isUsable = relayUrl === undefined ? isSecure(relay) : relay !== "";
  if (!isUsable) {
    throw new Error(
      "Cloud pairing relay is not configured. Set EXPO_PUBLIC_ZANVO_PAIRING_RELAY_URL to its HTTPS origin.",
    );
  }
  return relay;
}

function isSecure(relay: string): boolean {
  return URL.canParse(relay) && isAccountServerTransportAllowed(new URL(relay));
}
