/** Shows the notification center's toasts over the top corner of the app. */
import { numberOr } from "@zanvo/zoda/lib/records";
import {
  dismissInAppNotification,
  type InAppNotification,
  markNotificationRead,
  useNotificationCenterSnapshot,
} from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { useNotificationTargetTitle } from "@zanvo/zoda/notifications/screens/targetTitle";
import { router } from "@zanvo/zoda/platform/router";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { Toast } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { canonicalAppPathFromDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import { type ReactElement, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { PANE_HEADER_HEIGHT } from "../paneHeader";

const TONES = { success: "success", warning: "warn", error: "danger", info: "info" } as const;
const DEFAULT_DURATION_MS = 8000;

export function Toasts(): ReactElement {
  const { notifications } = useNotificationCenterSnapshot();
  return (
    <View style={[styles.corner, pointerEventStyles.boxNone]}>
      {notifications.map((notification) => (
        <NotificationToast key={notification.id} notification={notification} />
      ))}
    </View>
  );
}

function NotificationToast({
  notification,
}: {
  readonly notification: InAppNotification;
}): ReactElement {
  const { id, title, body, kind, deepLink } = notification;
  const [isHeld, setHeld] = useState(false);
  const duration = isHeld ? null : durationOf(notification);
  useEffect(() => {
    if (duration === null) return;
    const timer = setTimeout(() => dismissInAppNotification(id), duration);
    return () => clearTimeout(timer);
  }, [id, duration]);

  const path = canonicalAppPathFromDeepLink(deepLink);
  const subject = useNotificationTargetTitle(path, {});
  function open(target: string): void {
    markNotificationRead(id, { remember: true });
    dismissInAppNotification(id);
    router.push(target);
  }

  return (
    <Toast
      layout="card"
      title={title}
      detail={[subject, body].filter(Boolean).join(" · ")}
      tone={TONES[kind]}
      actionLabel="Open"
      onAction={path === null ? undefined : () => open(path)}
      onDismiss={() => dismissInAppNotification(id)}
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      onFocus={() => setHeld(true)}
      onBlur={() => setHeld(false)}
    />
  );
}

/** Null for a toast that stays: warnings and errors, such as an agent waiting for approval, need the user. */
function durationOf({ kind, data }: InAppNotification): number | null {
  if (data?.toastDurationMs === null || kind === "warning" || kind === "error") return null;
  return numberOr(data?.toastDurationMs, DEFAULT_DURATION_MS);
}

const styles = StyleSheet.create({
  corner: {
    position: "absolute",
    top: PANE_HEADER_HEIGHT,
    right: 0,
    width: 400,
    maxWidth: "100%",
    padding: SPACING.md,
    gap: SPACING.sm,
  },
});
