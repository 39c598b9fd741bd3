/** Carries the requests of one host: through its broker transport, else through its fetch. */
import { type ReadOwnerScope, readOwnerScopeKey } from "@zanvo/zoda/host/readOwnerScope";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import type { ZanvoZodaHostOptions } from "../hostOptions";
import { dedupeInFlightGetsIfPresent } from "./inFlightGets";
import { isAbsoluteHttpUrl, resolveZodaServerUrl } from "./serverUrl";

export interface HostTransport {
  getServerUrl(): string;
  /** An absolute URL stays as it is; any other path is joined to the server URL. */
  resolveUrl(path: string): string;
  send: FetchFunction;
  /** Bypasses the broker transport. */
  sendDirectly: FetchFunction;
}

export function createHostTransport(
  options: ZanvoZodaHostOptions,
  readCurrentOwnerScope: () => ReadOwnerScope,
): HostTransport {
  const { brokerTransport } = options;
  const sharingCacheKey = {};
  const getServerUrl = (): string => resolveZodaServerUrl({ zodaServerUrl: options.serverUrl });
  const resolveUrl = (path: string): string =>
    isAbsoluteHttpUrl(path) ? path : `${getServerUrl()}/${path.replace(/^\/+/, "")}`;

  const sendDirectly: FetchFunction = async (path, init) => {
    const base = options.p2pTunnel?.fetch ?? options.fetchImpl ?? globalThis.fetch;
    // The scope is read for every request, so a read is never shared across accounts or epochs.
    const scopedFetch = dedupeInFlightGetsIfPresent(
      base,
      readOwnerScopeKey(readCurrentOwnerScope()),
      sharingCacheKey,
    );
    if (!scopedFetch) throw new Error("This Zanvo Zoda runtime does not provide fetch.");
    return scopedFetch(resolveUrl(path), init);
  };

  return {
    getServerUrl,
    resolveUrl,
    send: brokerTransport ? (path, init) => brokerTransport.request(path, init) : sendDirectly,
    sendDirectly,
  };
}
