/** Lets identical GET requests that overlap in time share one network request. */

import { onAbort, throwGivenReason } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { raceAbort } from "@zanvo/zoda/sync/settledReads";

interface SharedRead {
  readonly response: Promise<Response>;
  /** Of its callers. One without a signal waits until the end. */
  readonly signals: (AbortSignal | null | undefined)[];
  waiting: number;
  abort(): void;
}

const STREAMING_PATH = /\/(?:negotiate|stream|events)$/i;
const DEFAULT_CACHE_KEY = {};

const wrappers = new WeakMap<
  FetchFunction,
  WeakMap<object, { scope: string; fetch: typeof globalThis.fetch }>
>();

/** One wrapper is kept per fetch and cache key. A new scope starts with no shared reads. */
export function dedupeInFlightGets(
  fetch: FetchFunction,
  scope = "",
  cacheKey: object = DEFAULT_CACHE_KEY,
): typeof globalThis.fetch {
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
): typeof globalThis.fetch | undefined {
  return fetch && dedupeInFlightGets(fetch, scope, cacheKey);
}

function shareReads(fetch: FetchFunction): typeof globalThis.fetch {
  const reads = new Map<string, SharedRead>();

  function start(key: string, url: string, init: RequestInit): SharedRead {
    const controller = new AbortController();
    const response = Promise.resolve()
      .then(() => fetch(url, { ...init, signal: controller.signal }))
      .finally(() => forget(key, read));
    const abort = (): void => controller.abort();
    const read: SharedRead = { response, signals: [], waiting: 0, abort };
    reads.set(key, read);
    return read;
  }

  function forget(key: string, read: SharedRead): void {
    if (reads.get(key) === read) reads.delete(key);
  }

  /**
   * The request may never be answered, so the next caller sends one of its own. It goes on for those who
   * still wait, but without them it would only take a connection, of which browsers have few.
   */
  function giveUp(key: string, read: SharedRead): void {
    forget(key, read);
    if (read.signals.every((signal) => signal?.aborted)) read.abort();
  }

  return async (target, init) => {
    const key = sharingKey(target, init);
    // The wrapped function gets what its caller hands over, be it an address or a prepared request.
    const url = target as string;
    if (key === null) return fetch(url, init);
    // One caller's abort must not end the request for the others.
    const { signal, ...shared } = init ?? {};
    throwGivenReason(signal);

    const read = reads.get(key) ?? start(key, url, shared);
    read.signals.push(signal);
    read.waiting += 1;
    const own = read.response.then((response) => {
      read.waiting -= 1;
      // The last caller takes the original: an unread original would buffer the whole body again.
      const taken = read.waiting > 0 ? response.clone() : response;
      if (signal?.aborted) taken.body?.cancel().catch(() => undefined);
      return taken;
    });
    const stopListening = onAbort(signal, () => giveUp(key, read));
    return raceAbort(own, signal).finally(stopListening);
  };
}

function sharingKey(target: RequestInfo | URL, init: RequestInit = {}): string | null {
  // A prepared request has a method, headers and a signal of its own.
  if (typeof target !== "string" && !(target instanceof URL)) return null;
  const url = String(target);
  if ((init.method ?? "GET").toUpperCase() !== "GET" || (init.body ?? null) !== null) return null;
  // Such a read follows a change, and an older request could miss that change.
  if (init.cache === "no-store") return null;
  const headers = new Headers(init.headers);
  const accept = headers.get("Accept") ?? "";
  if (/text\/event-stream/i.test(accept) || STREAMING_PATH.test(url.replace(/[?#].*/s, "")))
    return null;
  return JSON.stringify([url, headers.get("Authorization") ?? "", accept]);
}
