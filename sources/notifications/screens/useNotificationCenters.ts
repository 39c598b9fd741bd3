/*
 * Joins the subscriptions to both notification sources into one result with a combined unread
 * count, so a component using either hook renders again when one of them changes. The count-only
 * hook builds on the other and subscribes to both as well.
 */
import { useSyncExternalStore } from "react";
import {
  combinedNotificationUnreadCount,
  getActionableNotificationCenterSnapshot,
  subscribeActionableNotificationCenter,
} from "../actionable/actionableCenter";
import { useNotificationCenterSnapshot } from "../delivery/inAppNotifications";

/** The in-app history and the server's notifications. */
export function useNotificationCenters() {
  const inApp = useNotificationCenterSnapshot();
  const center = useSyncExternalStore(
    subscribeActionableNotificationCenter,
    getActionableNotificationCenterSnapshot,
  );
  return { inApp, center, unreadCount: combinedNotificationUnreadCount(inApp, center) };
}

export function useNotificationUnreadCount(): number {
  return useNotificationCenters().unreadCount;
}
