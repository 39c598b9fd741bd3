/** Lets identical GET requests that overlap in time share one network request. */

import { throwIfAborted } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { raceAbort } from "@zanvo/zoda/sync/settledReads";

interface SharedRead {
  readonly response: Promise<Response>;
  waiting: number;
}

const STREAMING_PATH = /\/(?:negotiate|stream|events)$/i;
const DEFAULT_CACHE_KEY = {};

const wrappers = new WeakMap<
  FetchFunction,
  WeakMap<object, { scope: string; fetch: FetchFunction }>
>();

/** One wrapper is kept per fetch and cache key. A new scope starts with no shared reads. */
export function dedupeInFlightGets(
  fetch: FetchFunction,
  scope = "",
  cacheKey: object = DEFAULT_CACHE_KEY,
): FetchFunction {
  const byCacheKey = wrappers.get(fetch) ?? new WeakMap();
  wrappers.set(fetch, byCacheKey);
  const kept = byCacheKey.get(cacheKey);
  if (kept?.scope === scope) return kept.fetch;
  const sharing = shareReads(fetch);
  byCacheKey.set(cacheKey, { scope, fetch: sharing });
  return sharing;
}

export function dedupeInFlightGetsIfPresent(
  fetch: FetchFunction | undefined,
  scope?: string,
  cacheKey?: object,
): FetchFunction | undefined {
  return fetch && dedupeInFlightGets(fetch, scope, cacheKey);
}

function shareReads(fetch: FetchFunction): FetchFunction {
  const reads = new Map<string, SharedRead>();

  function start(key: string, url: string, init: RequestInit): SharedRead {
    const response = Promise.resolve()
      .then(() => fetch(url, init))
      .finally(() => reads.delete(key));
    const read = { response, waiting: 0 };
    reads.set(key, read);
    return read;
  }

  return async (url, init) => {
    const key = sharingKey(url, init);
    if (key === null) return fetch(url, init);
    // One caller's abort must not end the request for the others.
    const { signal, ...shared } = init ?? {};
    throwIfAborted(signal, "The operation was aborted.");

    const read = reads.get(key) ?? start(key, url, shared);
    read.waiting += 1;
    const own = read.response.then((response) => {
      read.waiting -= 1;
      // The last caller takes the original: an unread original would buffer the whole body again.
      const taken = read.waiting > 0 ? response.clone() : response;
      if (signal?.aborted) taken.body?.cancel().catch(() => undefined);
      return taken;
    });
    return raceAbort(own, signal);
  };
}

function sharingKey(url: string, init: RequestInit = {}): string | null {
  if ((init.method ?? "GET").toUpperCase() !== "GET" || (init.body ?? null) !== null) return null;
  // Such a read follows a change, and an older request could miss that change.
  if (init.cache === "no-store") return null;
  const headers = new Headers(init.headers);
  const accept = headers.get("Accept") ?? "";
  if (/text\/event-stream/i.test(accept) || STREAMING_PATH.test(url.replace(/[?#].*/s, "")))
    return null;
  return JSON.stringify([url, headers.get("Authorization") ?? "", accept]);
}
