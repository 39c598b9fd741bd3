import { MOBILE_UPDATES_PATH_PREFIX } from "@zanvo/zoda/platform/updates/updateProtocol";

export { MOBILE_UPDATES_PATH_PREFIX };

/** One request of the update engine, as the loopback endpoint hands it over. */
export interface MobileUpdateBridgeRequest {
  readonly requestId: string;
  readonly method: "GET" | "HEAD";
  readonly pathAndQuery: string;
  /** Names in any case. */
  readonly headers: Readonly<Record<string, unknown>>;
}

export interface MobileUpdateAnswer {
  readonly status: number;
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body: Uint8Array | null;
}

const BASE = "http://127.0.0.1";

/** The path of an asset, with its runtime version and its digest. */
export const ASSET_PATH = new RegExp(
  `^${MOBILE_UPDATES_PATH_PREFIX}/assets/([^/?]+)/([0-9a-f]{64})$`,
);

/** The path and query that the request comes down to; fails when that lies outside the update route. */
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
