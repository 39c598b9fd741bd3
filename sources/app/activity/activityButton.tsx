/*
 * Draws a bell whose open state and toggle come from the drawer store and whose number comes from
 * the notification centers, so it keeps no state of its own.
 */
import { useMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { useNotificationUnreadCount } from "@zanvo/zoda/notifications/screens/useNotificationCenters";
import { IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";

/** Opens and closes the activity pane, and counts the unread notifications. */
export function ActivityButton(): ReactElement {
  const { isOpen, toggle } = useMobileDrawerSheet();
  // At zero the badge is left out and the label is plain "Activity"; at 1 it reads "Activity, 1
  // unread".
  const count = useNotificationUnreadCount();
  return (
    <IconButton
      icon="bell"
      accessibilityLabel={count > 0 ? `Activity, ${count} unread` : "Activity"}
      countBadge={count > 0 ? { count } : undefined}
      expanded={isOpen}
      onPress={toggle}
    />
  );
}
