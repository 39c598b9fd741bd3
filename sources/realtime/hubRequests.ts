import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { isRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { createPublicApi, type PublicApi } from "@zanvo/zoda/server/publicApi";
import type { SyncUpdateTransportDependencies } from "./syncUpdateTransport";

/** Returns the server URL without trailing slashes, so that a path can be appended. */
export function serverUrlOf(dependencies: SyncUpdateTransportDependencies): string {
  return withoutTrailingSlashes(dependencies.getServerUrl());
}

/** Fetches a hub token. Each connection needs a new one. */
export async function fetchHubToken(
  dependencies: SyncUpdateTransportDependencies,
): Promise<string> {
  const response = await send(dependencies, "/v1/realtime/token", {
    method: "POST",
    headers: { Accept: "application/json" },
  });
  if (!response.ok) {
    await discardResponseBody(response);
    throw new Error(`Realtime token request failed with HTTP ${response.status}.`);
  }
  const reply: unknown = await response.json();
  if (
    !isRecord(reply) ||
    typeof reply.accessToken !== "string" ||
    !reply.accessToken ||
    typeof reply.expiresAt !== "number"
  ) {
    throw new Error("Realtime token response was malformed.");
  }
  return reply.accessToken;
}

export function createEventsApi(dependencies: SyncUpdateTransportDependencies): PublicApi {
  return createPublicApi((path, init) => send(dependencies, path, init));
}

async function send(
  dependencies: SyncUpdateTransportDependencies,
  path: string,
  init: RequestInit = {},
): Promise<Response> {
  const headers = new Headers(init.headers);
  const token = await dependencies.getAccessToken();
  if (token) headers.set("Authorization", `Bearer ${token}`);
  return dependencies.fetchImpl
    ? dependencies.fetchImpl(path, { ...init, headers })
    : fetch(`${serverUrlOf(dependencies)}${path}`, { ...init, headers });
}
