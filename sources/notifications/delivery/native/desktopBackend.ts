/** Notifications through the desktop shell. */
import {
  claimForThisWindow,
  isOtherWindowFocused,
  shareWindowFocus,
} from "@zanvo/zoda/platform/browser/crossWindow";
import {
  type DesktopNotificationService,
  loadDesktopNotificationService,
} from "@zanvo/zoda/platform/desktopNotifications";
import { loadDesktopShell } from "@zanvo/zoda/platform/desktopShell";
import { router } from "@zanvo/zoda/platform/router";
import { openCanonicalAppDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import type { ZanvoNotificationRequest } from "../notificationRequest";
import type { NativeBackend } from "./nativeBackend";
import { nativeDataFor } from "./nativeContent";
import {
  nativeIdentifierFor,
  normalizeActions,
  notificationActionTypeId,
  numericNotificationId,
} from "./nativeIdentifiers";

/**
 * `configure` runs before each delivery. Without the wrapper, every delivery would add a listener,
 * and one click would open its link several times.
 */
const installDesktopResponseListener = onceSuccessful(async () => {
  const service = await loadDesktopNotificationService();
  await service.onAction((extra) => openLink(extra?.deepLink));
});

/** On Linux the shell reports a click as a window event. */
const installLinuxToastListener = onceSuccessful(async () => {
  const shell = await loadDesktopShell();
  await shell
    .currentWindow()
    .listen("zanvo-native-notification-open", ({ payload }) => openLink(payload));
});

const installFocusSharing = onceSuccessful(async () => shareWindowFocus());

/** Kept, because a window cannot claim anew what it holds already. */
const claimedIds = new Set<number>();

export const desktopBackend: NativeBackend = {
  name: "desktop notifications",

  // Does not reject when an installer fails, because `onceSuccessful` swallows the error. Delivery
  // then goes on without that part, and the next `configure` tries it again.
  async configure() {
    await installFocusSharing();
    await Promise.all([installDesktopResponseListener(), installLinuxToastListener()]);
  },

  async permissionState() {
    const granted = await (await loadDesktopNotificationService()).isPermissionGranted();
    // The service answers just yes or no, so a refusal looks the same as a question never asked.
    // Both become "prompt".
    return { status: granted ? "granted" : "prompt", canRequest: !granted };
  },

  requestPermission: async () => (await loadDesktopNotificationService()).requestPermission(),

  // The claim comes after the permission and focus checks, so a window that returns early takes no
  // claim. A window that loses the claim still reports success, since another window holds that
  // id.
  async present(request) {
    const service = await loadDesktopNotificationService();
    if (!(await service.isPermissionGranted())) {
      return { delivered: false, reason: `${desktopBackend.name} permission denied` };
    }
    if (request.native?.mode !== "always" && (await isOtherWindowFocused())) {
      return { delivered: false, reason: "another Zanvo window has the focus" };
    }
    const id = desktopIdFor(request);
    // Every window receives the event, and the system would show each window's notification.
    if (!(await claim(id))) return { delivered: true };
    // A subtitle "Fix login" and a body "Done" give "Fix login · Done". If one is missing, the
    // other stands without the separator. The button type is awaited while this argument is built,
    // so it is registered before the notification is sent.
    service.send({
      id,
      title: request.title,
      body: [request.native?.subtitle, request.body].filter(Boolean).join(" · ") || undefined,
      group: request.native?.threadId ?? request.threadId,
      silent: request.native?.silent,
      actionTypeId: await ensureDesktopActionTypes(service, request),
      extra: nativeDataFor(request),
    });
    return { delivered: true };
  },

  // Leaves the id in `claimedIds`, so this window can show a notification under the same id again.
  dismiss: async (request) =>
    (await loadDesktopNotificationService()).remove(desktopIdFor(request)),

  dismissAll: async () => (await loadDesktopNotificationService()).removeAll(),
};

/**
 * A won claim is remembered and answers later calls at once, which lets a repeated id update its
 * notification. A lost claim is not stored, so the next call asks again.
 */
async function claim(id: number): Promise<boolean> {
  if (claimedIds.has(id)) return true;
  const isOurs = await claimForThisWindow(`zanvo.notification.${id}`);
  if (isOurs) claimedIds.add(id);
  return isOurs;
}

async function ensureDesktopActionTypes(
  service: DesktopNotificationService,
  request: ZanvoNotificationRequest,
): Promise<string | undefined> {
  const actions = normalizeActions(request.actions);
  if (actions.length === 0) return undefined;
  const id = notificationActionTypeId(actions);
  try {
    await service.registerActionType(id, actions);
    return id;
  } catch {
    // This system has no buttons. The notification is still worth showing.
    return undefined;
  }
}

/**
 * Shared by `present` and `dismiss`. Both must see the same identifying fields, or the dismissal
 * misses its notification.
 */
function desktopIdFor(request: ZanvoNotificationRequest): number {
  return numericNotificationId(nativeIdentifierFor(request));
}

/**
 * Both listeners end here with a value of unknown type. It is passed on as it came, and nothing
 * waits for the outcome.
 */
function openLink(link: unknown): void {
  void openCanonicalAppDeepLink(link, router.push);
}

/** Overlapping calls share one attempt. A failure is ignored, and the next call tries again. */
function onceSuccessful(install: () => Promise<void>): () => Promise<void> {
  let attempt: Promise<void> | null = null;
  return () => {
    // A successful attempt stays stored, so `install` does not run again. After a failure the
    // variable is cleared before the waiting callers resume, so one that calls again at once
    // starts a new attempt.
    attempt ??= install().catch(() => {
      attempt = null;
    });
    return attempt;
  };
}
