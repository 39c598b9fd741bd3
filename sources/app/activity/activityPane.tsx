/** Notifications, the projects' running work and background tasks, in one column. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { closeMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import {
  BackgroundTaskPanel,
  useBackgroundTaskSnapshot,
} from "@zanvo/zoda/liveActivity/tasks/backgroundTasksIndex";
import { IntelligenceLiveWorkSidebar } from "@zanvo/zoda/liveActivity/tasks/liveWorkSidebar";
import { markAllActionableNotificationsRead } from "@zanvo/zoda/notifications/actionable/actionableCenter";
import { ActionableNotificationCenter } from "@zanvo/zoda/notifications/screens/notificationCenter";
import { useNotificationUnreadCount } from "@zanvo/zoda/notifications/screens/useNotificationCenters";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { Button, IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { openSession } from "../navigation";
import { PaneHeader, PaneSection } from "../paneHeader";
import { ScreenBoundary } from "../screenBoundary";
import { sessionOfWorkItem } from "./sessionOfWorkItem";

export function ActivityPane(): ReactElement {
  const { store } = useZanvoZodaHost();
  const hasUnread = useNotificationUnreadCount() > 0;
  const { tasks } = useBackgroundTaskSnapshot();

  /** This client has no screen for a work item, so it opens the session that works on it. */
  function openWorkItem(workItemId: string): void {
    const session = sessionOfWorkItem(store.getSnapshot().sessions.values(), workItemId);
    if (session) openSession(session.id);
  }

  return (
    <>
      <PaneHeader title="Activity">
        {hasUnread && (
          <Button
            label="Mark all read"
            variant="ghost"
            size="sm"
            onPress={() => quietly(markAllActionableNotificationsRead)}
          />
        )}
        <IconButton icon="x" accessibilityLabel="Close activity" onPress={closeMobileDrawerSheet} />
      </PaneHeader>
      <ScreenBoundary>
        <ScrollView contentContainerStyle={styles.inset}>
          <View style={styles.inset}>
            <PaneSection title="Notifications" />
          </View>
          <ActionableNotificationCenter layout="content" compact={false} showFilters={false} />
          <View style={styles.inset}>
            {/* Project work loads only while the control hub is connected, and the phone only polls. */}
            {clientTarget() !== "phone" && (
              <>
                <PaneSection title="Project work" />
                <IntelligenceLiveWorkSidebar projectId={null} onOpen={openWorkItem} />
              </>
            )}
            <PaneSection title="Background tasks" />
          </View>
          <BackgroundTaskPanel tasks={tasks} />
        </ScrollView>
      </ScreenBoundary>
    </>
  );
}

const styles = StyleSheet.create({ inset: { paddingHorizontal: SPACING.xs } });
