import type { NotificationService } from "./notificationTypes";

/** A browser has no such service; toasts take its place. */
export async function loadNotificationService(): Promise<NotificationService> {
  throw new Error("This is only available in the Zanvo phone app.");
}
