/** Shows the notification center's toasts over the top corner of the app, one for each session. */
import { firstString } from "@zanvo/zoda/lib/records";
import { collapseWhitespace } from "@zanvo/zoda/lib/text";
import { openMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import {
  dismissInAppNotification,
  type InAppNotification,
  markNotificationRead,
  useNotificationCenterSnapshot,
} from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import { toastDurationOf } from "@zanvo/zoda/notifications/delivery/toastDuration";
import { isNeedsYouHeadsUpCategory } from "@zanvo/zoda/notifications/live/liveCategories";
import { useNotificationTargetTitle } from "@zanvo/zoda/notifications/screens/targetTitle";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { ZODA_SHELL_DESKTOP_BREAKPOINT } from "@zanvo/zoda/shell/shellLayout";
import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";
import { Toast } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useEffect } from "react";
import { StyleSheet, View } from "react-native";
import { openPath, sessionPathOf } from "../navigation";
import { PANE_HEADER_HEIGHT } from "../paneHeader";
import { useToastTimer } from "./useToastTimer";

const TONES = { success: "success", warning: "warn", error: "danger", info: "info" } as const;

export interface ToastsProps {
  readonly sessionOnScreen: string | null;
  /** The activity pane lists the same notifications. */
  readonly showsActivity: boolean;
}

export function Toasts({ sessionOnScreen, showsActivity }: ToastsProps): ReactElement {
  const { notifications } = useNotificationCenterSnapshot();
  const isWide = useWindowSize().width >= ZODA_SHELL_DESKTOP_BREAKPOINT;
  const isSeen = (toast: InAppNotification): boolean =>
    showsActivity ||
    toast.readAt !== undefined ||
    (sessionOnScreen !== null && sessionOf(toast) === sessionOnScreen);
  const seen = notifications.filter(isSeen);
  // Otherwise they would come back once the user turns to something else.
  useEffect(() => dismiss(seen), [seen]);

  const unseen = notifications.filter((toast) => !isSeen(toast));
  const foremost = foremostOf(unseen);
  return (
    <View style={[styles.corner, pointerEventStyles.boxNone]}>
      {[...bySession(unseen)].map(([key, group]) => {
        const toast = foremostOf(group);
        // Several toasts would cover half of a phone's screen.
        const isHidden = !isWide && toast !== foremost;
        return toast && <SessionToast key={key} {...{ toast, group, isHidden }} />;
      })}
    </View>
  );
}

/** Shows one toast of a session in place of its whole group, which is dismissed together. */
function SessionToast({
  toast,
  group,
  isHidden,
}: {
  readonly toast: InAppNotification;
  readonly group: readonly InAppNotification[];
  readonly isHidden: boolean;
}): ReactElement | null {
  const { id, title, body, kind, deepLink } = toast;
  const timer = useToastTimer(id, toastDurationOf(toast), () => dismiss(group));
  const path = sessionPathOf(deepLink);
  const subject = useNotificationTargetTitle(path, {});
  if (isHidden) return null;
  const detail = [...new Set([subject, body])].filter(Boolean).join(" · ");
  const isOpenable = path !== null || needsUser(toast);
  function open(): void {
    dismiss(group);
    if (path) openPath(path);
    // A question that belongs to no session is answered in the activity pane.
    else openMobileDrawerSheet();
  }

  return (
    <Toast
      {...timer}
      layout="card"
      title={title}
      // A request keeps its lines: in one, a second command would pass for arguments of the first.
      detail={needsUser(toast) ? detail : collapseWhitespace(detail)}
      tone={TONES[kind]}
      actionLabel="Open"
      onAction={isOpenable ? open : undefined}
      onDismiss={() => dismiss(group)}
    />
  );
}

/** The latest toast that waits for the user; if none does, the latest problem, and then the latest news. */
function foremostOf(toasts: readonly InAppNotification[]): InAppNotification | undefined {
  const stays = (toast: InAppNotification): boolean => toastDurationOf(toast) === null;
  return toasts.findLast(needsUser) ?? toasts.findLast(stays) ?? toasts.at(-1);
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
  for (const toast of toasts) {
    dismissInAppNotification(toast.id);
    // The server lists a workflow's question until it is answered, so a reload announces it again.
    if (needsUser(toast) && !sessionOf(toast)) markNotificationRead(toast.id, { remember: true });
  }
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
