/** Turns a request into the content and the buttons that the phone presents. */
import { definedFields, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type {
  ArrivingContent,
  CategoryButton,
  NotificationContent,
} from "@zanvo/zoda/platform/notifications/notificationTypes";
import type { ZanvoNotificationRequest } from "../notificationRequest";
import { channelFor } from "./nativeChannels";
import { categoryIdFor, normalizeActions } from "./nativeIdentifiers";

/**
 * `silent` beats `sound`: with both true the result is false, and with neither set it is true. An
 * urgency of "normal" sets no interruption level, while other urgencies pass through unless
 * `native` names a level. `autoDismiss` is either false or absent.
 */
export function contentFor(request: ZanvoNotificationRequest): NotificationContent {
  const { title, body, urgency, native = {} } = request;
  return definedFields({
    title,
    subtitle: native.subtitle,
    body,
    data: nativeDataFor(request),
    sound: !native.silent && (native.sound ?? true),
    categoryIdentifier: categoryIdFor(request) || undefined,
    threadIdentifier: native.threadId ?? request.threadId,
    interruptionLevel: native.interruptionLevel ?? (urgency === "normal" ? undefined : urgency),
    priority: androidPriorityFor(request),
    badge: native.badge,
    sticky: native.sticky,
    autoDismiss: native.requireInteraction ? false : undefined,
    vibrate: channelFor(request).vibrationPattern,
  });
}

/** What a tap hands back to the app. */
export function nativeDataFor({
  data,
  deepLink,
  category,
}: ZanvoNotificationRequest): UnknownRecord {
  // The later spreads win: `data.deepLink` "old" with a `deepLink` of "/x" gives "/x". An empty or
  // missing `deepLink` leaves the one in `data` alone.
  return { ...data, ...(deepLink && { deepLink }), ...(category && { category }) };
}

/**
 * Goes through `normalizeActions` like `categoryIdFor`, so the category id and its buttons come
 * from the same list. A button opens the app unless `foreground` is false.
 */
export function buttonsFor(request: ZanvoNotificationRequest): CategoryButton[] {
  return normalizeActions(request.actions).map((action) => ({
    identifier: action.id,
    buttonTitle: action.title,
    ...(action.input && { textInput: { submitButtonTitle: "Send", placeholder: "" } }),
    options: definedFields({
      isDestructive: action.destructive,
      opensAppToForeground: action.foreground ?? true,
    }),
  }));
}

/**
 * Updates of a running live session stay quiet even when they carry a sound. A missing `sound`
 * counts as audible; false and null do not.
 */
export function shouldPlayNotificationSound({ sound, data }: ArrivingContent): boolean {
  const isProgress = data?.type === "live-session" && data.state === "running";
  return sound !== false && sound !== null && !isProgress;
}

/**
 * "normal" and a missing urgency both give "default".
 */
function androidPriorityFor({
  urgency,
}: ZanvoNotificationRequest): NotificationContent["priority"] {
  if (urgency === "critical" || urgency === "timeSensitive") return "max";
  return urgency === "passive" ? "low" : "default";
}
