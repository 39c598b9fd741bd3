import { isAccountServerTransportAllowed } from "@zanvo/zoda/authV3/serverUrlPolicy";
import { isRecord } from "@zanvo/zoda/lib/records";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";

/** The relay's address without a trailing slash: the given one, else that of the build. */
export function resolvePairingRelayUrl(relayUrl?: string): string {
  const relay = (relayUrl ?? buildSettings.pairingRelayUrl).trim().replace(/\/+$/, "");
  if (!URL.canParse(relay) || !isAccountServerTransportAllowed(new URL(relay))) {
    throw new Error(
      "Cloud pairing relay is not configured. Set EXPO_PUBLIC_ZANVO_PAIRING_RELAY_URL to its HTTPS origin.",
    );
  }
  return relay;
}

/** Why the relay refused, in its own words where it has any. */
export function relayRefusal(response: Response, answer: unknown): string {
  return isRecord(answer) && typeof answer.message === "string"
    ? answer.message
    : `HTTP ${response.status}`;
}
