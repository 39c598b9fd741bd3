/** The center through which the user reads and answers the server's notifications. */
export * from "./center/answers";
export type {
  ActionableNotificationCenterSnapshot,
  NotificationLoadStatus,
} from "./center/centerState";
export * from "./center/centerStore";
export { type ActionableNotificationFilter, notificationSourceName } from "./center/drawerItems";
export * from "./center/readState";
export {
  applyActionableNotificationSnapshot,
  refreshActionableNotifications,
} from "./center/refresh";
export { safeDeepLink } from "./contract/deepLinks";
export type * from "./items/itemTypes";
export { isNotificationAccessDenied } from "./transport/failures";
export { createSuiteActionableNotificationTransport } from "./transport/suiteTransport";
export type * from "./transport/transportTypes";
