/** The record in which every notification travels, and its normalization. */
import { isOneOf, trimmedOrNull, type UnknownRecord } from "@zanvo/zoda/lib/records";

export const DEFAULT_NOTIFICATION_TITLE = "Zanvo Zoda";

export const NOTIFICATION_KINDS = ["success", "warning", "error", "info"] as const;
export const NOTIFICATION_URGENCIES = ["passive", "normal", "timeSensitive", "critical"] as const;
export const NOTIFICATION_SYSTEMS = ["web", "desktop", "android", "ios"] as const;
export const NATIVE_MODES = ["auto", "always", "backgroundOnly", "never"] as const;
export const TARGET_SCOPES = [
  "currentDevice",
  "activeDevice",
  "allDevices",
  "specificDevice",
] as const;

export type NotificationKind = (typeof NOTIFICATION_KINDS)[number];
export type NotificationUrgency = (typeof NOTIFICATION_URGENCIES)[number];
export type NotificationOs = (typeof NOTIFICATION_SYSTEMS)[number];
export type NotificationNativeMode = (typeof NATIVE_MODES)[number];
export type NotificationTargetScope = (typeof TARGET_SCOPES)[number];

export interface NotificationOrigin {
  /** "agent", "extension", "extensionApp" or another producer's own word. */
  readonly kind: string;
  readonly extensionId?: string;
  readonly appId?: string;
  readonly label?: string;
}

export interface NotificationTarget {
  readonly os?: readonly NotificationOs[];
  readonly scope?: NotificationTargetScope;
}

export interface NotificationRequestAction {
  readonly id: string;
  readonly title: string;
  /** The button asks for a typed reply. */
  readonly input?: boolean;
  readonly destructive?: boolean;
  /** The button brings the app to the front. True when absent. */
  readonly foreground?: boolean;
}

/** An Android notification channel. */
export interface NotificationChannel {
  readonly id: string;
  readonly name?: string;
  readonly description?: string;
  /** The name of an Android importance level, such as "low", "default" or "high". */
  readonly importance?: string;
  /** A string names a sound. */
  readonly sound?: boolean | string;
  readonly vibrationPattern?: readonly number[];
  readonly lights?: boolean;
  readonly bypassDnd?: boolean;
  readonly badge?: boolean;
  readonly lockScreenVisibility?: "public" | "private" | "secret";
}

export interface NotificationNativeOptions {
  /** What the notification is about. Android shows it beside the app's name. */
  readonly subtitle?: string;
  /** Overrides the policy's mode for this request. */
  readonly mode?: NotificationNativeMode;
  /** A plain string is ignored. */
  readonly channel?: NotificationChannel | string;
  readonly threadId?: string;
  readonly collapseId?: string;
  readonly categoryId?: string;
  readonly sound?: boolean | string;
  readonly silent?: boolean;
  readonly interruptionLevel?: string;
  readonly badge?: number;
  /** The notification cannot be swiped away. */
  readonly sticky?: boolean;
  readonly requireInteraction?: boolean;
}

export interface ZanvoNotificationRequest {
  readonly id?: string;
  /** A later notification with the same collapse id replaces the earlier one. */
  readonly collapseId?: string;
  readonly threadId?: string;
  readonly title: string;
  readonly body?: string;
  readonly kind?: NotificationKind | "warn";
  readonly urgency?: NotificationUrgency;
  /** Dotted, such as "session.completed". It selects the policy's tier. */
  readonly category?: string;
  readonly deepLink?: string;
  readonly data?: UnknownRecord;
  readonly target?: NotificationTarget;
  readonly actions?: readonly NotificationRequestAction[];
  readonly native?: NotificationNativeOptions;
}

export interface NormalizedNotificationRequest extends ZanvoNotificationRequest {
  readonly kind: NotificationKind;
  readonly urgency: NotificationUrgency;
}

export function normalizeNotificationKind(value: unknown): NotificationKind {
  if (value === "warn") return "warning";
  return isOneOf(NOTIFICATION_KINDS, value) ? value : "info";
}

export function notificationId(prefix: string): string {
  return `${prefix}:${Date.now().toString(36)}:${Math.random().toString(36).slice(2, 8)}`;
}

export function normalizeZanvoNotificationRequest(
  request: ZanvoNotificationRequest,
): NormalizedNotificationRequest {
  const title = trimmedOrNull(request.title);
  if (!title) throw new Error("notification title is required");
  const { body: givenBody, ...fields } = request;
  const body = trimmedOrNull(givenBody);
  return {
    ...fields,
    title,
    ...(body && { body }),
    kind: normalizeNotificationKind(request.kind),
    urgency: isOneOf(NOTIFICATION_URGENCIES, request.urgency) ? request.urgency : "normal",
  };
}
