/** Ties the process-wide notification state to the account that is open. */
import type { ZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { currentReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { sameAccountEpoch } from "@zanvo/zoda/records/ownerScope";
import { clearAllLiveSessionNotifications } from "../live/liveSessionNotifications";
import { forgetRecordedZanvoLiveActivity } from "../live/liveSources";
import {
  getNotificationCenterScope,
  isCurrentNotificationScope,
  type NotificationScope,
  setNotificationCenterScope,
} from "./inAppNotifications";
import {
  dismissAllNativeNotifications,
  ensureNativeNotificationsConfigured,
  registerNativePushTokenIfAvailable,
} from "./nativeNotifications";
import { hydrateNotificationPolicy } from "./notificationPolicy";
import { withdrawReadNotifications } from "./readNotifications";

/**
 * Call it on unlock, and its result on lock. It follows an account switch within the same host.
 * It never asks for the notification permission.
 */
export function attachAccountNotifications(host: ZanvoZodaHost): () => void {
  let attachedScope: NotificationScope | null = null;

  function followAccount(): void {
    const scope = currentReadOwnerScope(host);
    if (attachedScope && sameAccountEpoch(attachedScope, scope)) return;
    attachedScope = scope;
    enterScope(scope);
    quietly(() => hydrateNotificationPolicy(scope.accountId));
    registerPushToken();
  }

  followAccount();
  quietly(ensureNativeNotificationsConfigured);
  const stopFollowing = host.store?.subscribe(followAccount);
  const stopWithdrawing = withdrawReadNotifications();
  // The user may have granted the permission in the system's settings meanwhile.
  const stopRetrying = onAppActiveChange((active) => active && registerPushToken());

  return () => {
    stopFollowing?.();
    stopWithdrawing();
    stopRetrying();
    // The next account may have been attached already.
    if (attachedScope && isCurrentNotificationScope(attachedScope)) enterScope(null);
  };
}

/** Call it before the host can deliver events: the center drops what it received in another scope. */
export function enterAccountNotificationScope(host: ZanvoZodaHost): void {
  enterScope(currentReadOwnerScope(host));
}

function enterScope(scope: NotificationScope | null): void {
  if (scope && isCurrentNotificationScope(scope)) return;
  if (getNotificationCenterScope().accountId !== null) {
    quietly(clearAllLiveSessionNotifications);
    quietly(dismissAllNativeNotifications);
    forgetRecordedZanvoLiveActivity();
  }
  setNotificationCenterScope(scope);
}

function registerPushToken(): void {
  void registerNativePushTokenIfAvailable({ requestPermission: false });
}
