/** Authorized requests to the default host's code server. */
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { type RequestIdentity, sameAccount } from "@zanvo/zoda/records/ownerScope";
import { activeAccountId, getDefaultZanvoZodaHost } from "./defaultHost";

export { discardResponseBody } from "./discardResponseBody";
export type { RequestIdentity };

export async function getZanvoZodaServerUrl(): Promise<string> {
  return getDefaultZanvoZodaHost().api.getServerUrl();
}

export function getZanvoZodaServerUrlSync(): string {
  const serverUrl = getDefaultZanvoZodaHost().api.getServerUrl();
  if (typeof serverUrl !== "string") {
    throw new Error(
      "This Zanvo Zoda host resolves the server URL asynchronously, but this call site requires a synchronous URL.",
    );
  }
  return serverUrl;
}

export async function getOptionalZanvoZodaAccessToken(): Promise<string | null> {
  return (await getDefaultZanvoZodaHost().auth.getAccessToken()) ?? null;
}

export async function getRequiredZanvoZodaAccessToken(): Promise<string> {
  return required(await getOptionalZanvoZodaAccessToken());
}

export async function zanvoZodaAuthHeaders(): Promise<{ Authorization: string }> {
  return { Authorization: `Bearer ${await getRequiredZanvoZodaAccessToken()}` };
}

/**
 * Sends one request to the default host's code server and returns the response whatever its status.
 */
export async function zanvoZodaFetch(path: string, init?: RequestInit): Promise<Response> {
  const host = getDefaultZanvoZodaHost();
  // The path is appended to the server URL as a string, so "@other.example/" would change the host.
  if (!path.startsWith("/")) throw new Error("The request path is invalid.");
  if (host.api.fetch) return host.api.fetch(path, init);

  const serverUrl = await host.api.getServerUrl();
  const headers = new Headers(init?.headers);
  const token = required(await host.auth.getAccessToken());
  headers.set("Authorization", `Bearer ${token}`);
  return fetch(`${serverUrl}${path}`, { ...init, headers });
}

/** Captures the account and server that a Project Intelligence request is made for. */
export async function captureRequestIdentity(): Promise<RequestIdentity> {
  const accountId = activeAccountId();
  const serverUrl = await comparableServerUrl();
  if (!accountId || !serverUrl) {
    throw new Error("The active Zoda account or server is unavailable.");
  }
  if (activeAccountId() !== accountId) {
    throw new Error("The active Zoda account changed before the Project Intelligence request.");
  }
  return { accountId, serverUrl };
}

/** Rejects if the active account or server has changed since the identity was captured. */
export async function assertRequestIdentity(identity: RequestIdentity): Promise<void> {
  const serverUrl = await comparableServerUrl();
  if (!sameAccount({ accountId: activeAccountId(), serverUrl }, identity)) {
    throw new Error(
      "The active Zoda account or server changed during the Project Intelligence request.",
    );
  }
}

async function comparableServerUrl(): Promise<string> {
  return withoutTrailingSlashes((await getZanvoZodaServerUrl()).trim());
}

function required(token: string | null | undefined): string {
  if (!token) throw new Error("Not signed in");
  return token;
}
