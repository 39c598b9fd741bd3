/** The requests by which a development server on this computer offers and approves a pairing itself. */
import { devTestPairingPayload } from "@zanvo/zoda/accountScreens/devTestPairingPayload";
import { accountFetch } from "@zanvo/zoda/authV3/account/accountHttpTransport";
import { postAccountJson } from "@zanvo/zoda/authV3/account/browserAccountRequests";
import { limitRequests } from "@zanvo/zoda/authV3/account/requestLimit";
import { pathSegment, withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import type { DevicePairingOobPayload } from "@zanvo/zoda/pairing/devicePairingOffer";

const PAIRINGS_PATH = "/v3/dev-test-pairings";
/**
 * Wrapped without a signal, so leaving the connect step cancels neither of the two requests.
 */
const limitedFetch = limitRequests(accountFetch);

export async function startDevelopmentPairing(serverUrl: string): Promise<DevicePairingOobPayload> {
  const base = withoutTrailingSlashes(serverUrl);
  const response = await limitedFetch(base + PAIRINGS_PATH, {
    method: "POST",
    headers: { Accept: "application/json" },
    credentials: "omit",
    cache: "no-store",
  });
  // A body that is not JSON becomes null, so a failed response leads to the error below instead of
  // a parsing error.
  const body: unknown = await response.json().catch(() => null);
  if (!response.ok) throw new Error("Local development pairing could not be started.");
  return devTestPairingPayload(base, body);
}

export async function approveDevelopmentPairing(
  serverUrl: string,
  pairingId: string,
  verificationZoda: string,
): Promise<void> {
  // `pathSegment` throws for an id such as "..", before anything is sent. Unchecked, that id would
  // resolve to `/v3/approve`.
  const url = `${withoutTrailingSlashes(serverUrl)}${PAIRINGS_PATH}/${pathSegment(pairingId)}/approve`;
  const response = await postAccountJson(limitedFetch, url, "omit", { verificationZoda });
  // The answer's content is not needed, so the body is released unread, before the status check
  // and thus on failure too.
  await response.body?.cancel();
  if (!response.ok) throw new Error("Local development pairing approval failed.");
}
