/** Derives the ids under which the operating system knows a notification and its buttons. */
import { fnv1a } from "@zanvo/zoda/lib/hash";
import { trimmedOrNull } from "@zanvo/zoda/lib/records";
import type { NotificationRequestAction, ZanvoNotificationRequest } from "../notificationRequest";

/** Begins the identifier of a session's ongoing notification, which carries the encoded session id. */
export const LIVE_IDENTIFIER_PREFIX = "zanvo-live-";

const MAX_ACTIONS = 4;

export function nativeIdentifierFor(request: ZanvoNotificationRequest): string {
  const source =
    request.id ??
    request.collapseId ??
    request.native?.collapseId ??
    `${request.title}:${request.body ?? ""}`;
  const limit = source.startsWith(LIVE_IDENTIFIER_PREFIX) ? 240 : 120;
  return toSystemId(source, limit) || `zanvo-${Date.now()}`;
}

export function toSystemId(text: string, limit: number): string {
  return text
    .trim()
    .replace(/[^\w.-]+/g, "-")
    .slice(0, limit);
}

/** Empty when the request has neither a category nor buttons. */
export function categoryIdFor(request: ZanvoNotificationRequest): string {
  const actions = normalizeActions(request.actions);
  const source =
    request.native?.categoryId ??
    request.category ??
    (actions.length > 0 ? notificationActionTypeId(actions) : "");
  return source
    .trim()
    .replace(/[^\w.]+/g, "_")
    .slice(0, 80);
}

export function normalizeActions(
  actions: readonly NotificationRequestAction[] = [],
): NotificationRequestAction[] {
  return actions
    .flatMap((action) => {
      const id = trimmedOrNull(action.id);
      const title = trimmedOrNull(action.title);
      return id && title ? [{ ...action, id, title }] : [];
    })
    .slice(0, MAX_ACTIONS);
}

export function notificationActionTypeId(actions: readonly NotificationRequestAction[]): string {
  return `zanvo_${fnv1a(actions.map(({ id }) => id).join("|"))}`;
}

/** The desktop shell wants a positive 32-bit integer. */
export function numericNotificationId(text: string): number {
  return fnv1a(text) & 0x7fffffff;
}
