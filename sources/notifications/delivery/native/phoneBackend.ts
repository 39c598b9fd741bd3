/** Notifications in the phone's shade. */

import { quietly } from "@zanvo/zoda/lib/quietly";
import { openExternalLink } from "@zanvo/zoda/platform/links";
import { loadNotificationService } from "@zanvo/zoda/platform/notifications";
import type {
  NotificationPermission,
  NotificationService,
  NotificationTap,
} from "@zanvo/zoda/platform/notifications/notificationTypes";
import { nativeAppDeepLinkFromPath } from "@zanvo/zoda/zoda/deepLinks";
import type { NotificationChannel } from "../notificationRequest";
import type { NativeBackend } from "./nativeBackend";
import {
  channelFor,
  channelIdOf,
  channelSettingsOf,
  LIVE_ATTENTION_CHANNEL,
  LIVE_RUNNING_CHANNEL,
} from "./nativeChannels";
import { buttonsFor, contentFor, shouldPlayNotificationSound } from "./nativeContent";
import { nativeIdentifierFor } from "./nativeIdentifiers";

let configured = false;
/**
 * Kept apart from `configured`, because the tap handling can also be installed without
 * `configure`, and a repeated setup must not add a second listener.
 */
let tapListenerInstalled = false;
/**
 * The tap handled last, as "identifier:actionIdentifier".
 */
let lastTapKey: string | null = null;

export const phoneBackend: NativeBackend = {
  name: "phone notifications",

  async configure() {
    if (configured) return;
    const service = await loadNotificationService();
    // Decides what happens to a notification that arrives while the app is open: it is shown and
    // listed, the badge stays as it is, and the content decides about the sound.
    service.setForegroundHandler((content) => ({
      shouldShowBanner: true,
      shouldShowList: true,
      shouldSetBadge: false,
      shouldPlaySound: shouldPlayNotificationSound(content),
    }));
    // Prepares the live channels ahead of use. Others are set when `present` needs them.
    await Promise.all([
      setChannel(service, LIVE_RUNNING_CHANNEL),
      setChannel(service, LIVE_ATTENTION_CHANNEL),
    ]);
    await installNativeNotificationResponseHandling(service);
    // Set last, so a rejection above leaves it false and the next call repeats the whole setup.
    configured = true;
  },

  // Any status other than granted or "undetermined" counts as denied. Asking again is ruled out
  // just by an explicit `canAskAgain: false`; a missing value leaves it open.
  async permissionState() {
    const permission = await (await loadNotificationService()).getPermission();
    if (isGranted(permission)) return { status: "granted", canRequest: false };
    if (permission.status === "undetermined") return { status: "prompt", canRequest: true };
    return { status: "denied", canRequest: permission.canAskAgain !== false };
  },

  requestPermission: async () => (await loadNotificationService()).requestPermission(),

  async present(request) {
    const service = await loadNotificationService();
    const permission = await service.getPermission();
    if (!isGranted(permission)) {
      const reason = `${phoneBackend.name} permission ${permission.status ?? "denied"}`;
      return { delivered: false, reason };
    }
    const channel = channelFor(request);
    // Comes before `service.present`, because Android does not show a notification whose channel
    // does not exist.
    await setChannel(service, channel);
    const content = contentFor(request);
    const buttons = buttonsFor(request);
    // A request may have a category but no buttons. Its content then keeps the category id, and no
    // category is registered.
    if (content.categoryIdentifier && buttons.length > 0) {
      await service.setCategory(content.categoryIdentifier, buttons);
    }
    await service.present(nativeIdentifierFor(request), content, channelIdOf(channel));
    return { delivered: true };
  },

  async dismiss(request) {
    const identifier = nativeIdentifierFor(request);
    const service = await loadNotificationService();
    // The notification may be on screen or still scheduled, so both are tried. `allSettled` keeps
    // a failure of one from hiding the other or rejecting the dismissal.
    await Promise.allSettled([service.dismiss(identifier), service.cancelScheduled(identifier)]);
  },

  dismissAll: async () => (await loadNotificationService()).dismissAll(),
};

/**
 * Either field is enough, so a permission with status "granted" counts even if `granted` is false.
 */
export function isGranted({ granted, status }: NotificationPermission): boolean {
  return granted || status === "granted";
}

/** Opens the link of each tapped notification, and once that of the tap that launched the app. */
export async function installNativeNotificationResponseHandling(
  given?: NotificationService,
): Promise<void> {
  // Errors end here, so a failure in tap handling does not make `configure` reject.
  try {
    const service = given ?? (await loadNotificationService());
    if (!tapListenerInstalled) {
      service.onTap(openTap);
      tapListenerInstalled = true;
    }
    const tap = await service.launchTap();
    // A launch tap "n" with action "open" has the key "n:open". The first call opens it and stores
    // the key, and a second call finds the same key and skips it. A tap without an identifier
    // cannot be recognized again, so it is opened.
    if (tap && (!tap.identifier || keyOf(tap) !== lastTapKey)) openTap(tap);
  } catch {
    // Without tap handling, a tap still brings the app to the front.
  }
}

/** The scheme link of an allowed app path; null for every other link. */
export const normalizeNotificationResponseDeepLink = nativeAppDeepLinkFromPath;

function openTap(tap: NotificationTap): void {
  // The service also reports a tap that the listener has seen as the launch tap.
  lastTapKey = keyOf(tap);
  // The link comes from the notification's data and may be missing or foreign. It then becomes
  // null, and nothing is opened.
  const link = normalizeNotificationResponseDeepLink(tap.data?.deepLink);
  if (link) quietly(() => openExternalLink(link));
}

function keyOf({ identifier, actionIdentifier }: NotificationTap): string {
  return `${identifier}:${actionIdentifier}`;
}

function setChannel(service: NotificationService, channel: NotificationChannel): Promise<unknown> {
  return service.setChannel(channelIdOf(channel), channelSettingsOf(channel));
}
