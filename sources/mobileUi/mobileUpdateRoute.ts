// The request and response types and the path rules of the loopback update endpoint.

import { MOBILE_UPDATES_PATH_PREFIX } from "@zanvo/zoda/platform/updates/updateProtocol";

export { MOBILE_UPDATES_PATH_PREFIX };

/** A request from the update engine, as forwarded by the loopback endpoint. */
export interface MobileUpdateBridgeRequest {
  readonly requestId: string;
  readonly method: "GET" | "HEAD";
  readonly pathAndQuery: string;
  /** Header names may be in any case. */
  readonly headers: Readonly<Record<string, unknown>>;
}

export interface MobileUpdateResponse {
  readonly status: number;
  /** Header names are in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array | null;
}

const BASE = "http://127.0.0.1";

/** Matches an asset path, capturing the runtime version and the digest. */
export const ASSET_PATH = new RegExp(
  `^${MOBILE_UPDATES_PATH_PREFIX}/assets/([^/?]+)/([0-9a-f]{64})$`,
);

/** Returns the normalized path and query; throws if they lie outside the update route. */
export function validatedBackendPath(pathAndQuery: string): string {
  if (!pathAndQuery.startsWith("/")) {
    throw new Error("Mobile update bridge path must be absolute.");
  }
  const url = URL.canParse(pathAndQuery, BASE) ? new URL(pathAndQuery, BASE) : null;
  const isOnRoute =
    url?.origin === BASE &&
    (url.pathname === MOBILE_UPDATES_PATH_PREFIX ||
      url.pathname.startsWith(`${MOBILE_UPDATES_PATH_PREFIX}/`));
  if (!isOnRoute) throw new Error("Mobile update bridge request left the allowed backend route.");
  return url.pathname + url.search;
}
