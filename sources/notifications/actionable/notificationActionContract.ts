/** The rules that keep an actionable notification inert, and the reference stores that follow them. */
export { createInMemoryHumanTaskStore } from "@zanvo/zoda/workflow/humanTaskContract";
export * from "./contract/constants";
export * from "./contract/deepLinks";
export { validateNotificationActionDocument } from "./contract/documentValidation";
export {
  type HumanTaskNotification,
  type NotificationDelivery,
  withoutCommandTokens,
} from "./contract/humanTaskNotification";
export * from "./contract/notificationActionStore";
