/** The few forms of link that a notification may carry. */
import { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { isBoundedText } from "@zanvo/zoda/lib/records";

export const FLOW_RUN_ROUTE_PREFIX = "/flow/runs";
export const CONNECTIONS_CALLBACK_DEEP_LINK = `${ZANVO_ZODA_SCHEME}://connections/callback`;

const APP_LINK_PREFIX = `${ZANVO_ZODA_SCHEME}://`;
const WORKFLOW_ID = "[a-z]{2,10}_[A-Za-z0-9]+";
const WHOLE_WORKFLOW_ID = new RegExp(`^${WORKFLOW_ID}$`);
/**
 * The route begins with a slash of its own, so a matching link has three slashes after the colon,
 * as in ":///flow/runs/wf_a1/run_b2". Nothing may follow the second id, not even a query.
 */
const FLOW_RUN_LINK = new RegExp(
  `^${APP_LINK_PREFIX}${FLOW_RUN_ROUTE_PREFIX}/${WORKFLOW_ID}/${WORKFLOW_ID}$`,
);
const SESSION_PATH =
  /^\/sessions\/sess_[\w-]{1,195}\/notifications\/(?:latest|approval)(?:\/requests\/([^/]{1,512}))?(?:\/workflow-runs\/[a-z]{2,10}_[A-Za-z0-9]{1,128})?$/;
/**
 * Besides word characters, dots and hyphens, just three escapes are let through, in upper case. So
 * "a%2Fb" passes, but "a%2fb" and "a%20b" do not.
 */
const REQUEST_SEGMENT = /^(?:[\w.-]|%3A|%2F|%5C)+$/;
const CALLBACK_LINK = new RegExp(`^${CONNECTIONS_CALLBACK_DEEP_LINK}\\?([!-~]{1,4200})$`);

const PRODUCT_LINK = /^(?:zanvo|zanvo-code|zanvo-designer):(?:\/\/[^/]+)?(\/[^?#]*)?/i;
const PRODUCT_PATH = /^\/(?:launch|focus|setup|project|workflow|settings)(?:\/|$)/;
const REFUSED_IN_PRODUCT_LINK =
  /[@\r\n]|[?&](?:token|access_token|password|secret|authorization)=/i;

/** OAuth providers send the authorization code as "code"; our own relay renames it to "zoda". */
const CALLBACK_RESULTS = ["code", "zoda", "error"];
const CALLBACK_PARAMETERS = [...CALLBACK_RESULTS, "state", "error_description"];

export type ConnectionsCallback =
  | { readonly state: string; readonly zoda: string }
  | { readonly state: string; readonly error: string; readonly errorDescription?: string };

export function isAllowlistedDeepLink(value: unknown): value is string {
  if (typeof value !== "string") return false;
  // A link with the app's own prefix is decided entirely in this branch. It must not fall through
  // to the looser product pattern below.
  if (value.startsWith(APP_LINK_PREFIX)) {
    return (
      FLOW_RUN_LINK.test(value) ||
      isSessionNotificationPath(value.slice(APP_LINK_PREFIX.length)) ||
      parseConnectionsCallbackDeepLink(value) !== null
    );
  }
  if (value.startsWith("/")) return isSessionNotificationPath(value);
  // A link without a path, or one that the product pattern does not match, yields an empty string
  // here and is refused.
  return (
    !REFUSED_IN_PRODUCT_LINK.test(value) && PRODUCT_PATH.test(PRODUCT_LINK.exec(value)?.[1] ?? "")
  );
}

export function safeDeepLink(link: unknown): string | null {
  return isAllowlistedDeepLink(link) ? link : null;
}

/**
 * Reads the result of a connection attempt, or gives null if anything about the link is off. The
 * state must have 32 to 128 characters, and exactly one of the result parameters may be present,
 * so a link with both "code" and "error" is refused.
 */
export function parseConnectionsCallbackDeepLink(value: unknown): ConnectionsCallback | null {
  const query = typeof value === "string" ? readCallbackQuery(value) : null;
  const state = query?.get("state") ?? "";
  if (!query || !/^[\w-]{32,128}$/.test(state)) return null;
  if (CALLBACK_RESULTS.filter((name) => query.has(name)).length !== 1) return null;

  const error = query.get("error");
  const errorDescription = query.get("error_description");
  if (error === undefined) {
    const zoda = query.get("code") ?? query.get("zoda") ?? "";
    // An error description makes sense only beside an error, so a successful result that carries
    // one is refused as a whole.
    return /^[!-~]{1,2048}$/.test(zoda) && errorDescription === undefined ? { state, zoda } : null;
  }
  if (!/^[\w.:-]{1,64}$/.test(error)) return null;
  if (errorDescription === undefined) return { state, error };
  return isBoundedText(errorDescription, 512, 0) ? { state, error, errorDescription } : null;
}

/**
 * Both ids are checked before the link is put together, so what it returns also passes
 * `isAllowlistedDeepLink`. An id that does not fit throws a TypeError naming the argument.
 */
export function flowRunDeepLink(definitionId: string, runId: string): string {
  for (const [name, id] of Object.entries({ definitionId, runId })) {
    if (typeof id !== "string" || !WHOLE_WORKFLOW_ID.test(id)) {
      throw new TypeError(`${name} must match opaque workflow ID grammar.`);
    }
  }
  return `${APP_LINK_PREFIX}${FLOW_RUN_ROUTE_PREFIX}/${definitionId}/${runId}`;
}

/**
 * Takes a path with its leading slash, either given as such or cut from an app link. The request
 * segment is optional; "." and anything containing ".." are refused so that it cannot act as a
 * step to another directory. "a..b" is refused by the same rule.
 */
function isSessionNotificationPath(path: string): boolean {
  const match = SESSION_PATH.exec(path);
  if (!match) return false;
  const request = match[1];
  return (
    request === undefined ||
    (REQUEST_SEGMENT.test(request) && request !== "." && !request.includes(".."))
  );
}

/** Null unless every parameter is known and occurs once. */
function readCallbackQuery(link: string): Map<string, string> | null {
  const text = CALLBACK_LINK.exec(link)?.[1];
  if (text === undefined) return null;
  const query = new Map<string, string>();
  // URLSearchParams drops one leading "?", so it gets the link's own and not one of the query.
  for (const [name, value] of new URLSearchParams(`?${text}`)) {
    // One repeated or unknown name rejects the whole link, so no reader has to choose between two
    // values. Names are compared after decoding, which means an escaped spelling of a known name
    // counts as that name.
    if (query.has(name) || !CALLBACK_PARAMETERS.includes(name)) return null;
    query.set(name, value);
  }
  return query;
}
