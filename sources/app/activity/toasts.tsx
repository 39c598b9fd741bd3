/** Shows the notification center's toasts over the top corner of the app, one for each session. */
import { firstString, numberOr } from "@zanvo/zoda/lib/records";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { openMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import {
  dismissInAppNotification,
  type InAppNotification,
  useNotificationCenterSnapshot,
} from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { isNeedsYouHeadsUpCategory } from "@zanvo/zoda/notifications/live/liveCategories";
import { useNotificationTargetTitle } from "@zanvo/zoda/notifications/screens/targetTitle";
import { router } from "@zanvo/zoda/platform/router";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { Toast } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { sessionPathOf } from "../navigation";
import { PANE_HEADER_HEIGHT } from "../paneHeader";

const TONES = { success: "success", warning: "warn", error: "danger", info: "info" } as const;
const DEFAULT_DURATION_MS = 8000;

export interface ToastsProps {
  readonly sessionOnScreen: string | null;
  /** The activity pane lists the same notifications. */
  readonly showsActivity: boolean;
}

export function Toasts({ sessionOnScreen, showsActivity }: ToastsProps): ReactElement {
  const { notifications } = useNotificationCenterSnapshot();
  const isInView = (toast: InAppNotification): boolean =>
    showsActivity || (sessionOnScreen !== null && sessionOf(toast) === sessionOnScreen);
  const seen = notifications.filter(isInView);
  // Otherwise they would come back once the user turns to something else.
  useEffect(() => dismiss(seen), [seen]);

  return (
    <View style={[styles.corner, pointerEventStyles.boxNone]}>
      {[...bySession(notifications.filter((toast) => !isInView(toast)))].map(([key, toasts]) => (
        <SessionToast key={key} toasts={toasts} />
      ))}
    </View>
  );
}

/** Shows the latest of the toasts, but one that waits for the user first. */
function SessionToast({ toasts }: { readonly toasts: readonly InAppNotification[] }) {
  const [isHeld, setHeld] = useState(false);
  const shown = toasts.findLast(needsUser) ?? toasts.at(-1);
  const duration = isHeld || !shown ? null : durationOf(shown);
  const shownId = shown?.id;
  const close = useLatest(() => dismiss(toasts));
  useEffect(() => {
    if (duration === null || !shownId) return;
    const timer = setTimeout(() => close.current(), duration);
    return () => clearTimeout(timer);
  }, [shownId, duration, close]);

  const path = sessionPathOf(shown?.deepLink);
  const subject = useNotificationTargetTitle(path, {});
  if (!shown) return null;
  const isOpenable = path !== null || needsUser(shown);
  function open(): void {
    dismiss(toasts);
    if (path) router.push(path);
    // A question that belongs to no session is answered in the activity pane.
    else openMobileDrawerSheet();
  }

  return (
    <Toast
      layout="card"
      title={shown.title}
      detail={[subject, shown.body].filter(Boolean).join(" · ")}
      tone={TONES[shown.kind]}
      actionLabel="Open"
      onAction={isOpenable ? open : undefined}
      onDismiss={() => dismiss(toasts)}
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      onFocus={() => setHeld(true)}
      onBlur={() => setHeld(false)}
    />
  );
}

function bySession(toasts: readonly InAppNotification[]): Map<string, InAppNotification[]> {
  const groups = new Map<string, InAppNotification[]>();
  for (const toast of toasts) {
    const key = sessionOf(toast) ?? toast.id;
    groups.set(key, [...(groups.get(key) ?? []), toast]);
  }
  return groups;
}

function sessionOf({ data }: InAppNotification): string | undefined {
  return firstString(data?.sessionId);
}

function needsUser({ category }: InAppNotification): boolean {
  return isNeedsYouHeadsUpCategory(category);
}

function dismiss(toasts: readonly InAppNotification[]): void {
  for (const { id } of toasts) dismissInAppNotification(id);
}

/** Null for a toast that stays, because it waits for the user or reports a problem. */
function durationOf(toast: InAppNotification): number | null {
  const { kind, data } = toast;
  if (data?.toastDurationMs === null || kind === "warning" || kind === "error") return null;
  return needsUser(toast) ? null : numberOr(data?.toastDurationMs, DEFAULT_DURATION_MS);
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
