/** The health probe of a code server, and the texts that describe its result. */

import { abortError, linkAbort } from "@zanvo/zoda/lib/abort";
import { createSharedOperations } from "@zanvo/zoda/lib/concurrency";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

export const SERVER_HEALTH_PATH = "/v1/system/health";
export const SERVER_HEALTH_TIMEOUT_MS = 7500;

const sharedProbes = createSharedOperations<string, boolean>();

export function serverHealthUrl(serverUrl: string): string {
  return `${withoutTrailingSlashes(serverUrl.trim())}${SERVER_HEALTH_PATH}`;
}

/** Never rejects. Callers without a fetch function of their own share a pending probe. */
export function probeServerAvailability(
  serverUrl: string,
  fetchImpl?: typeof fetch,
  timeoutMs = SERVER_HEALTH_TIMEOUT_MS,
): Promise<boolean> {
  if (fetchImpl) return probeServerAvailabilityOnce(serverUrl, fetchImpl, timeoutMs);
  return sharedProbes.run(serverHealthUrl(serverUrl), () =>
    probeServerAvailabilityOnce(serverUrl, fetch, timeoutMs),
  );
}

export async function probeServerAvailabilityOnce(
  serverUrl: string,
  fetchImpl: typeof fetch,
  timeoutMs: number,
): Promise<boolean> {
  const { signal, release } = linkAbort([], { milliseconds: timeoutMs, reason: abortError });
  try {
    const response = await fetchImpl(serverHealthUrl(serverUrl), {
      method: "GET",
      headers: { Accept: "application/json" },
      cache: "no-store",
      credentials: "omit",
      signal,
    });
    return response.ok;
  } catch {
    return false;
  } finally {
    release();
  }
}

export function displayServerAddress(serverUrl: string): string {
  const text = serverUrl.trim();
  // "localhost:13040" also parses, with "localhost:" as its scheme and no host.
  const host = URL.canParse(text) && new URL(text).host;
  return host || withoutTrailingSlashes(text.replace(/^https?:\/\//i, ""));
}

export function formatRetryCountdown(milliseconds: number): string {
  const seconds = Math.max(0, Math.ceil(milliseconds / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}
