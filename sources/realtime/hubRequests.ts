/*
 * Makes the two HTTP requests behind live updates: one for a hub token and one for a page of
 * durable events. Both pass through `send`, which adds the access token and picks the fetch
 * function, and both run under `abortAfter` with the same limit and timeout error.
 */
import { discardResponseBody } from "@zanvo/zoda/host/discardResponseBody";
import { abortAfter } from "@zanvo/zoda/lib/abort";
import { isRecord } from "@zanvo/zoda/lib/records";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { createPublicApi, type PublicApi } from "@zanvo/zoda/server/publicApi";
import type { SyncUpdateTransportDependencies } from "./syncUpdateTransport";

/** Returns the server URL without trailing slashes, so that a path can be appended. */
export function serverUrlOf(dependencies: SyncUpdateTransportDependencies): string {
  return withoutTrailingSlashes(dependencies.getServerUrl());
}

/** The connection waits for these requests, and so would all live updates if one were never answered. */
const LIMIT_MS = 30_000;

/** Fetches a hub token. Each connection needs a new one. */
export function fetchHubToken(dependencies: SyncUpdateTransportDependencies): Promise<string> {
  return abortAfter(LIMIT_MS, timedOut, (signal) => requestHubToken(dependencies, signal));
}

async function requestHubToken(
  dependencies: SyncUpdateTransportDependencies,
  signal: AbortSignal,
): Promise<string> {
  const response = await send(dependencies, "/v1/realtime/token", {
    method: "POST",
    headers: { Accept: "application/json" },
    signal,
  });
  // An unread body can keep its connection occupied, so it is discarded before the error is
  // thrown.
  if (!response.ok) {
    await discardResponseBody(response);
    throw new Error(`Realtime token request failed with HTTP ${response.status}.`);
  }
  const reply: unknown = await response.json();
  // `expiresAt` is checked although only the token is returned: a reply without a numeric expiry
  // counts as malformed, as does one with an empty token.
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

export function fetchEvents(
  dependencies: SyncUpdateTransportDependencies,
  query: Parameters<PublicApi["listEvents"]>[0],
): ReturnType<PublicApi["listEvents"]> {
  // The API client supplies bare paths, and `send` turns them into authorized requests to the
  // right server.
  const api = createPublicApi((path, init) => send(dependencies, path, init));
  return abortAfter(LIMIT_MS, timedOut, (signal) => api.listEvents(query, { signal }));
}

function timedOut(): Error {
  return new Error("The server did not answer a realtime request in time.");
}

async function send(
  dependencies: SyncUpdateTransportDependencies,
  path: string,
  init: RequestInit = {},
): Promise<Response> {
  // Copying accepts every form that `init.headers` may take and leaves the caller's object
  // unchanged.
  const headers = new Headers(init.headers);
  const token = await dependencies.getAccessToken();
  if (token) headers.set("Authorization", `Bearer ${token}`);
  // `fetchImpl` resolves the bare path itself, whereas the global `fetch` needs the server URL in
  // front of it.
  return dependencies.fetchImpl
    ? dependencies.fetchImpl(path, { ...init, headers })
    : fetch(`${serverUrlOf(dependencies)}${path}`, { ...init, headers });
}
