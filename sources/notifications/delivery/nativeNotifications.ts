/** Presents notifications through the operating system. A browser has none and reports "unavailable". */
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { isAppActive, onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { hasWindowFocus, onWindowEvent } from "@zanvo/zoda/platform/browser/page";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { SENSITIVE_VALUE_MASK } from "@zanvo/zoda/projection/turns/previewText";
import { containsSensitiveValue } from "@zanvo/zoda/projection/turns/sensitiveValues";
import { desktopBackend } from "./native/desktopBackend";
import type {
  NativeBackend,
  NativeDeliveryResult,
  NativeNotificationPermissionState,
} from "./native/nativeBackend";
import { phoneBackend } from "./native/phoneBackend";
import type { NotificationOs, ZanvoNotificationRequest } from "./notificationRequest";

export { openAppSettings as openNativeNotificationSettings } from "@zanvo/zoda/platform/links";
export { registerNativePushTokenIfAvailable } from "./devices/pushToken";
export {
  installNativeNotificationResponseHandling,
  normalizeNotificationResponseDeepLink,
} from "./native/phoneBackend";
export type { NativeDeliveryResult, NativeNotificationPermissionState };

const SYSTEMS = { phone: "android", desktop: "desktop", browser: "web" } as const;

export function currentNotificationOs(): NotificationOs {
  return SYSTEMS[clientTarget()];
}

/** On a desktop, a window that is in sight may still go unnoticed beside the program in use. */
export function isZanvoAppForeground(): boolean {
  return isAppActive() && (clientTarget() !== "desktop" || hasWindowFocus());
}

/** The listener may be called again without a change. */
export function onZanvoAppForegroundChange(listener: (isForeground: boolean) => void): () => void {
  const report = (): void => listener(isZanvoAppForeground());
  const stops = [
    onAppActiveChange(report),
    onWindowEvent("focus", report),
    onWindowEvent("blur", report),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Rejects when the service cannot be set up; the next call tries again. */
export function ensureNativeNotificationsConfigured(): Promise<void> {
  return backend().configure();
}

export async function getNativeNotificationPermissionState(): Promise<NativeNotificationPermissionState> {
  try {
    return await backend().permissionState();
  } catch {
    return { status: "unavailable", canRequest: false };
  }
}

/** Shows the system's prompt. */
export async function requestNativeNotificationPermission(): Promise<NativeNotificationPermissionState> {
  try {
    await ensureNativeNotificationsConfigured();
    await backend().requestPermission();
  } catch {
    // The state below says what the user has now.
  }
  return getNativeNotificationPermissionState();
}

/** Never rejects: a failure becomes the result's reason. */
export async function deliverNativeNotification(
  request: ZanvoNotificationRequest,
): Promise<NativeDeliveryResult> {
  try {
    await ensureNativeNotificationsConfigured();
    return await backend().present(withoutSecrets(request));
  } catch (error) {
    return { delivered: false, reason: `${backend().name} unavailable: ${messageOf(error)}` };
  }
}

export async function dismissNativeNotification(request: ZanvoNotificationRequest): Promise<void> {
  // The identifier may derive from the texts, so they are masked as they were for delivery.
  await backend()
    .dismiss(withoutSecrets(request))
    .catch(() => undefined);
}

/** Also removes what an earlier process or a push has left. Never rejects. */
export async function dismissAllNativeNotifications(): Promise<void> {
  await backend()
    .dismissAll()
    .catch(() => undefined);
}

/**
 * Where a link leads, behind the link's text. A word right behind it would be joined to that text, and could
 * hide a secret.
 */
const TARGET = / \(([^\s()]+)\)(?!\w)/g;

/** Agents write the texts and parts of the data. The system stores both and shows the texts. */
function withoutSecrets(request: ZanvoNotificationRequest): ZanvoNotificationRequest {
  const mask = (text: string) => {
    if (!containsSensitiveValue(text)) return text;
    // A long name in an address can look like a secret, and the text says enough without it.
    const rest = text.replace(TARGET, (target, address) =>
      containsSensitiveValue(address) ? "" : target,
    );
    return containsSensitiveValue(rest) ? SENSITIVE_VALUE_MASK : rest;
  };
  const data = Object.entries(request.data ?? {}).filter(
    // A tap needs its link, however random the ids in it look.
    ([key, value]) => key === "deepLink" || !holdsSecret(value),
  );
  return {
    ...request,
    title: mask(request.title),
    body: request.body && mask(request.body),
    data: Object.fromEntries(data),
  };
}

/** Each string is scanned by itself: in JSON text, quotes and "\n" hide where a secret begins. */
function holdsSecret(value: unknown): boolean {
  if (typeof value === "string") return containsSensitiveValue(value);
  if (typeof value !== "object" || value === null) return false;
  return Object.entries(value).flat().some(holdsSecret);
}

function backend(): NativeBackend {
  return clientTarget() === "desktop" ? desktopBackend : phoneBackend;
}
