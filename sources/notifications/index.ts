/**
 * What the notifications offer to the layers above them. Lower layers import the modules directly.
 */
export { ZodaSessionNotificationBridge } from "@zanvo/zoda/liveActivity/pipeline/sessionNotificationBridge";
export {
  formatNotificationAge,
  formatSidebarNotificationBadgeCount,
} from "@zanvo/zoda/sessionMarks/ages";
export * from "./actionable/actionableCenter";
export * from "./actionable/actionableSession";
export * from "./delivery/accountNotifications";
export * from "./delivery/inAppNotifications";
export * from "./delivery/nativeNotifications";
export * from "./delivery/notificationDelivery";
export * from "./delivery/notificationPolicy";
export * from "./delivery/notificationRequest";
export * from "./delivery/notificationTiers";
export {
  accountNotificationToRequest,
  sessionNotificationToRequest,
} from "./delivery/sessions/eventRequests";
export * from "./delivery/sessions/sessionLinks";
export * from "./delivery/sessions/sessionNotificationEvents";
export * from "./screens/notificationPanel";
