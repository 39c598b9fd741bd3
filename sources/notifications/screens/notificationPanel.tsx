import type { ReactElement } from "react";
import {
  ActionableNotificationCenter,
  type ActionableNotificationCenterProps,
} from "./notificationCenter";

export {
  formatNotificationAge,
  formatSidebarNotificationBadgeCount,
} from "@zanvo/zoda/sessionMarks/ages";

export type NotificationPanelProps = Pick<
  ActionableNotificationCenterProps,
  "height" | "emptyState" | "onClose"
>;

/** The notification center as a ready-made panel: a header, and no filter chips. */
export function NotificationPanel(props: NotificationPanelProps): ReactElement {
  return <ActionableNotificationCenter {...props} compact={false} showHeader showFilters={false} />;
}
