/*
 * Stands in for the desktop notification loader in tests, handing out whichever service was
 * installed last.
 */
import type { DesktopAction, DesktopNotification, DesktopNotificationService } from "./index";

export type { DesktopAction, DesktopNotification, DesktopNotificationService };

let installed: DesktopNotificationService | null = null;

export function setMemoryDesktopNotificationService(
  service: DesktopNotificationService | null,
): void {
  installed = service;
}

export async function loadDesktopNotificationService(): Promise<DesktopNotificationService> {
  // Rejects rather than returning null, so install a service before the code under test loads one.
  if (!installed) throw new Error("The test installed no desktop notification service.");
  return installed;
}
