/** Lists, acknowledges, dismisses and answers one server's notifications over HTTP. */
import { discardResponseBody } from "@zanvo/zoda/host/http";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { asArray, asRecord } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import { parseSuiteNotificationItem } from "../items/itemReader";
import type { NotificationActionResult } from "../items/itemTypes";
import { assertSafeNotificationActionInvoke } from "../items/sanitizers";
import type { ActionableNotificationTransport, NotificationQuery } from "./transportTypes";

/**
 * Base of every route here, relative to the server. It starts with a slash and is appended to a
 * base URL that has lost its own trailing slash.
 */
export const SUITE_NOTIFICATIONS_PATH = "/v1/suite/notifications";
export const SUITE_NOTIFICATION_ACTION_PATH = `${SUITE_NOTIFICATIONS_PATH}/actions`;

export function suiteNotificationListPath(query?: NotificationQuery): string {
  return SUITE_NOTIFICATIONS_PATH + scopeQuery(query);
}

/**
 * The id is encoded as one path segment, so an id such as "../a" becomes "..%2Fa" and cannot climb
 * to another route.
 */
export function suiteNotificationAckPath(id: string, query?: NotificationQuery): string {
  return `${SUITE_NOTIFICATIONS_PATH}/${pathSegment(id)}/ack${scopeQuery(query)}`;
}

export function suiteNotificationDismissPath(id: string, query?: NotificationQuery): string {
  return `${SUITE_NOTIFICATIONS_PATH}/${pathSegment(id)}/dismiss${scopeQuery(query)}`;
}

export function suiteNotificationActionInvokePath(): string {
  return SUITE_NOTIFICATION_ACTION_PATH;
}

export interface SuiteTransportOptions {
  readonly baseUrl: string;
  /** Must authenticate its requests unless `token` is given. */
  readonly fetchImpl?: FetchFunction;
  readonly token?: string;
  /** Asks for the producer's view. */
  readonly redactTokens?: boolean;
  /**
   * Handed to the item parser by `list` only. It is never sent to the server.
   */
  readonly consumerId?: string;
}

/**
 * Raised for a response outside the 2xx range. The `zoda` field is the same for every status, so
 * callers that must tell 403 from 500 have to read `status`.
 */
class SuiteNotificationError extends Error {
  override readonly name = "SuiteNotificationError";
  readonly zoda = "unavailable";
  readonly status: number;

  constructor(status: number) {
    super(`suite_notification_${status}`);
    this.status = status;
  }
}

export function createSuiteActionableNotificationTransport(
  options: SuiteTransportOptions,
): Required<Omit<ActionableNotificationTransport, "getListCoverage">> {
  const { fetchImpl = fetch, token, redactTokens, consumerId } = options;
  const baseUrl = options.baseUrl.replace(/\/$/, "");
  const headers: Record<string, string> = { "content-type": "application/json" };
  // A token may come with or without its scheme: "abc" and "Bearer abc" send the same header. With
  // no token or an empty one the header is absent, and authentication is left to `fetchImpl`.
  if (token) headers.authorization = token.startsWith("Bearer ") ? token : `Bearer ${token}`;

  // Returns the decoded JSON unchecked, so each caller has to parse it. A rejection of `fetchImpl`
  // itself reaches the caller unchanged, not as a `SuiteNotificationError`.
  async function request(method: string, path: string, body?: object): Promise<unknown> {
    const response = await fetchImpl(baseUrl + path, {
      method,
      headers,
      body: body && JSON.stringify(body),
    });
    if (!response.ok) {
      // Not awaited: the caller gets the error without waiting for the unread body to be disposed
      // of.
      void discardResponseBody(response);
      throw new SuiteNotificationError(response.status);
    }
    // A 204 has no body, and `json()` would reject on it. The empty object reads as a record with
    // no fields.
    return response.status === 204 ? {} : response.json();
  }

  // An answer that does not parse as an item resolves to undefined. The server has accepted the
  // change by then, so this is no failure.
  async function updateItem(path: string) {
    return parseSuiteNotificationItem(await request("POST", path)) ?? undefined;
  }

  return {
    async list(query) {
      const body = await request("GET", suiteNotificationListPath(query));
      // The server may answer with a bare array or with an object that holds the array in `items`.
      const records = asArray(Array.isArray(body) ? body : asRecord(body).items);
      // A record that the parser turns down becomes an empty array, which `flatMap` removes, so
      // one bad record does not cost the rest of the list.
      return records.flatMap(
        (record) => parseSuiteNotificationItem(record, { redactTokens, consumerId }) ?? [],
      );
    },
    ack: async (id) => updateItem(suiteNotificationAckPath(id)),
    dismiss: async (id) => updateItem(suiteNotificationDismissPath(id)),
    async respond(command) {
      // The check throws before anything is sent. Only these three fields travel; `notificationId`
      // and `choiceId` stay on this side.
      const { commandToken, expectedVersion, idempotencyKey } =
        assertSafeNotificationActionInvoke(command);
      const body = { commandToken, expectedVersion, idempotencyKey };
      return readActionResult(await request("POST", suiteNotificationActionInvokePath(), body));
    },
  };
}

/**
 * Only an explicit "app" leaves the parameter out. A missing query or scope gives "?scope=all",
 * which is what `ack` and `dismiss` send, as they pass no query.
 */
function scopeQuery(query: NotificationQuery = {}): string {
  return query.scope === "app" ? "" : "?scope=all";
}

/**
 * Only a literal true counts as success. An empty answer, as from a 204, therefore reads as not ok
 * with the reason "unknown_command".
 */
function readActionResult(body: unknown): NotificationActionResult {
  const record = asRecord(body);
  const ok = record.ok === true;
  const defaultReason = ok ? "ok" : "unknown_command";
  // Accepts a short code of 1 to 64 letters, digits, underscores or hyphens. "stale_version"
  // passes, while "Not found" has a space and gives way to the default.
  const reason =
    typeof record.reason === "string" && /^[\w-]{1,64}$/.test(record.reason)
      ? record.reason
      : defaultReason;
  const notification = parseSuiteNotificationItem(record.notification);
  // The `notification` key is left out when no item could be parsed, not set to undefined.
  return { ok, reused: record.reused === true, reason, ...(notification && { notification }) };
}
