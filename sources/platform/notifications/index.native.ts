/*
 * Adapts expo-notifications to the NotificationService interface. loadNotificationService imports
 * the library and returns an object whose methods each hand over to one library call, reshaping
 * arguments where the two sides differ. Live taps and the tap that launched the app both pass
 * through tapOf, so callers get one shape for either.
 */
import { isOneOf, lookUp } from "@zanvo/zoda/lib/records";
import type { NotificationResponse } from "expo-notifications";
import type { NotificationService, NotificationTap } from "./notificationTypes";

const INTERRUPTION_LEVELS = ["passive", "active", "timeSensitive", "critical"] as const;

/** The library starts work of its own when it loads, so it is loaded only on first use. */
export async function loadNotificationService(): Promise<NotificationService> {
  const library = await import("expo-notifications");
  const { NONE, MIN, LOW, DEFAULT, HIGH, MAX } = library.AndroidImportance;
  const { PUBLIC, PRIVATE, SECRET } = library.AndroidNotificationVisibility;
  // "default" has no entry because setChannel falls back to DEFAULT: "HIGH" is lowered to "high"
  // and gives HIGH, while "default", "loud" or no importance gives DEFAULT.
  const importances = { none: NONE, min: MIN, low: LOW, high: HIGH, max: MAX };
  const visibilities = { public: PUBLIC, private: PRIVATE, secret: SECRET };

  return {
    getPermission: () => library.getPermissionsAsync(),
    requestPermission: () => library.requestPermissionsAsync(),
    setForegroundHandler: (handler) =>
      library.setNotificationHandler({
        handleNotification: async ({ request }) => handler(request.content),
      }),
    // The optional fields are spread in only when present, so the library never gets them as
    // undefined. Its own spelling is `lockscreenVisibility`, with a small "s".
    setChannel: (id, { importance = "", lockScreenVisibility, vibrationPattern, ...settings }) =>
      library.setNotificationChannelAsync(id, {
        ...settings,
        importance: lookUp(importances, importance.toLowerCase()) ?? DEFAULT,
        ...(vibrationPattern && { vibrationPattern: [...vibrationPattern] }),
        ...(lockScreenVisibility && { lockscreenVisibility: visibilities[lockScreenVisibility] }),
      }),
    setCategory: (id, buttons) => library.setNotificationCategoryAsync(id, [...buttons]),
    // A level outside INTERRUPTION_LEVELS is left out, and the notification still appears. The
    // trigger names only a channel and no time, so it is shown at once.
    present: (identifier, { vibrate, interruptionLevel, ...content }, channelId) =>
      library.scheduleNotificationAsync({
        identifier,
        content: {
          ...content,
          ...(vibrate && { vibrate: [...vibrate] }),
          ...(isOneOf(INTERRUPTION_LEVELS, interruptionLevel) && { interruptionLevel }),
        },
        trigger: { channelId },
      }),
    dismiss: (identifier) => library.dismissNotificationAsync(identifier),
    dismissAll: () => library.dismissAllNotificationsAsync(),
    cancelScheduled: (identifier) => library.cancelScheduledNotificationAsync(identifier),
    // The subscription is not handed back, so a listener cannot be removed, and each further call
    // adds another one.
    onTap(listener) {
      library.addNotificationResponseReceivedListener((response) => listener(tapOf(response)));
    },
    async launchTap() {
      const response = library.getLastNotificationResponse();
      return response && tapOf(response);
    },
    pushToken: async () => (await library.getDevicePushTokenAsync()).data,
  };
}

function tapOf({
  notification: { request },
  actionIdentifier,
}: NotificationResponse): NotificationTap {
  return { identifier: request.identifier, actionIdentifier, data: request.content.data };
}
