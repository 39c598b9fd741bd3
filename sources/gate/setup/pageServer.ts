/**
 * A stored account opens only at the address that this page uses, so no account is made or paired for
 * another one.
 */
import { accountFetch } from "@zanvo/zoda/authV3/account/accountHttpTransport";
import { normalizeAccountServerUrl } from "@zanvo/zoda/authV3/account/browserAccountRequests";
import { discoverAuthV3Capabilities } from "@zanvo/zoda/authV3/account/capabilityDiscovery";
import { limitRequests } from "@zanvo/zoda/authV3/account/requestLimit";
import { completeServerUrl } from "@zanvo/zoda/authV3/account/serverUrlPolicy";
import { RELAY_SESSION_URL } from "@zanvo/zoda/pairing/pairingRelayAddress";
import { displayServerUrl } from "../authGateFailure";
import type { GateSession } from "../gateSession";
import { profileMatchesServer } from "../initialProfileRoute";

/** The page's own address, for a typed one that leads to the same server. Throws for another server. */
export async function pageServerUrl(session: GateSession, typed: string): Promise<string> {
  const serverUrl = normalizeAccountServerUrl(completeServerUrl(typed));
  if (!profileMatchesServer({ serverUrl }, session.expectedServerUrl)) {
    const serverIdentity = await fetchIdentity(serverUrl);
    await assertPageServer(session, { serverUrl, serverIdentity });
  }
  return session.expectedServerUrl;
}

export async function assertPageServer(
  { expectedServerUrl }: GateSession,
  { serverUrl, serverIdentity }: { readonly serverUrl: string; readonly serverIdentity: string },
  signal?: AbortSignal,
): Promise<void> {
  if ((await fetchIdentity(expectedServerUrl, signal)) === serverIdentity) return;
  const address = RELAY_SESSION_URL.test(serverUrl) ? "its own page" : displayServerUrl(serverUrl);
  throw new Error(
    `Open ${address} to use this account. It belongs to another server than this page (the server identity differs).`,
  );
}

async function fetchIdentity(serverUrl: string, signal?: AbortSignal): Promise<string> {
  const limitedFetch = limitRequests(accountFetch, signal);
  return (await discoverAuthV3Capabilities(serverUrl, limitedFetch)).serverIdentity;
}
