export { ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";

export const NOTIFICATION_ACTION_EVENT_TYPE = "suite.notification.action";
export const NOTIFICATION_ID_PREFIX = "ntf_";
export const NOTIFICATION_COMMAND_PREFIX = "ntcmd_";
export const HOST_KNOWN_ACTION_KIND = "human-task-respond";
export const NOTIFICATION_RESOURCE_KIND = "human-task";
export const NOTIFICATION_IDEMPOTENCY_PREFIX = "human-task:";

/**
 * The list serves twice: the type is derived from it, and document validation checks incoming
 * states against it. A state added here is therefore accepted in both places.
 */
export const NOTIFICATION_STATES = ["unread", "read", "dismissed", "resolved", "expired"] as const;
export type NotificationState = (typeof NOTIFICATION_STATES)[number];

/** A notification is inert: neither it nor its actions may carry code, addresses or authority. */
export const FORBIDDEN_NOTIFICATION_ACTION_FIELDS = [
  "callbackUrl",
  "callback",
  "url",
  "href",
  "script",
  "javascript",
  "zoda",
  "credentials",
  "password",
  "secret",
  "accessToken",
  "authorization",
  "authorizationTicket",
  "authorized",
  "connectionId",
  "deviceId",
  "socketId",
  "clientConnection",
  "sessionConnection",
] as const;

export const DEEP_LINK_REFUSED = "Deep links must be allowlisted and contain no credentials.";
export const ACTION_KIND_REFUSED =
  "Notification actions must be host-known human-task-respond commands.";

/**
 * Carries a machine-readable `zoda` beside the message, so that callers can branch without parsing
 * text. The fixed `name` tells it apart from other errors.
 */
export class NotificationActionError extends Error {
  override readonly name = "NotificationActionError";
  readonly zoda: string;

  constructor(zoda: string, message: string) {
    super(message);
    this.zoda = zoda;
  }
}

/**
 * The prefix goes in unescaped, which works because it has no characters special to a regular
 * expression. At least one letter or digit must follow: "ntcmd_a1" passes, while "ntcmd_" and
 * "ntcmd_a-1" do not.
 */
const COMMAND_TOKEN = new RegExp(`^${NOTIFICATION_COMMAND_PREFIX}[A-Za-z0-9]+$`);

export function isCommandToken(value: unknown): value is string {
  return typeof value === "string" && COMMAND_TOKEN.test(value);
}

/**
 * The same text gives the same key, so a repeated request can be recognized; "abc" becomes
 * "human-task:abc". The text is not checked here.
 */
export function notificationIdempotencyKey(text: string): string {
  return NOTIFICATION_IDEMPOTENCY_PREFIX + text;
}
