/** Notifications, the projects' running work and background tasks, in one column. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { closeMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import {
  BackgroundTaskPanel,
  useBackgroundTaskSnapshot,
} from "@zanvo/zoda/liveActivity/tasks/backgroundTasksIndex";
import { IntelligenceLiveWorkSidebar } from "@zanvo/zoda/liveActivity/tasks/liveWorkSidebar";
import { markAllActionableNotificationsRead } from "@zanvo/zoda/notifications/actionable/actionableCenter";
import { selectNotifications } from "@zanvo/zoda/notifications/screens/centerSelection";
import { ActionableNotificationCenter } from "@zanvo/zoda/notifications/screens/notificationCenter";
import { useNotificationCenters } from "@zanvo/zoda/notifications/screens/useNotificationCenters";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { Button, Dialog, IconButton } from "@zanvo/zoda/ui/controls/uiKit";
import { panelFocusStyle } from "@zanvo/zoda/ui/overlays/overlayFocus";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { openSession, sessionPathOf } from "../navigation";
import { PaneHeader, PaneSection } from "../paneHeader";
import { ScreenBoundary } from "../screenBoundary";
import { sessionOfWorkItem } from "./sessionOfWorkItem";
import { useKeptFocus } from "./useKeptFocus";

/**
 * The header stays outside the scroll view and the error boundary, so the pane can still be closed
 * when a section below fails to render.
 */
export function ActivityPane(): ReactElement {
  const { unreadCount } = useNotificationCenters();
  const { tasks } = useBackgroundTaskSnapshot();
  // Spread onto the view around all sections, so that focus stays in the pane when a focused row
  // disappears, for example after an answer.
  const keptFocus = useKeptFocus();
  return (
    <>
      <PaneHeader title="Activity">
        {unreadCount > 0 && (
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
        <ScrollView>
          <View {...keptFocus} style={[styles.inset, panelFocusStyle]}>
            <View style={styles.inset}>
              <PaneSection title="Notifications" />
            </View>
            <Notifications />
            <View style={styles.inset}>
              {/* Project work loads only while the control hub is connected, and the phone only polls. */}
              {clientTarget() !== "phone" && (
                <>
                  <PaneSection title="Project work" />
                  <ProjectWork />
                </>
              )}
              <PaneSection title="Background tasks" />
            </View>
            <BackgroundTaskPanel tasks={tasks} />
          </View>
        </ScrollView>
      </ScreenBoundary>
    </>
  );
}

/**
 * Both selections put waiting entries first, so "Show earlier" only adds entries and does not
 * reorder those in view. The same objects serve the count and the list, which keeps the button's
 * number in step with what is shown.
 */
const LATEST = { waitingFirst: true, limit: 10 };
const ALL = { waitingFirst: true };

function Notifications(): ReactElement {
  const { inApp, center } = useNotificationCenters();
  // Goes from false to true only. The short list returns when the pane is mounted again.
  const [showsAll, setShowsAll] = useState(false);
  // The callback is wrapped in an object because React would call a bare function passed to the
  // setter as an updater, which would run the removal before the user confirms.
  const [removal, setRemoval] = useState<{ readonly run: () => void } | null>(null);
  const countOf = (selection: typeof ALL) =>
    selectNotifications(inApp.history, center, selection).length;
  // With 12 news and one waiting question, all 13 less the 11 listed gives 2. When nothing is cut
  // off the difference is 0 and the button disappears, as it does once all are shown.
  const hiddenCount = showsAll ? 0 : countOf(ALL) - countOf(LATEST);
  return (
    <>
      <ActionableNotificationCenter
        layout="content"
        compact={false}
        showFilters={false}
        hasScreen={(route) => sessionPathOf(route) !== null}
        confirmRemoval={(run) => setRemoval({ run })}
        {...(showsAll ? ALL : LATEST)}
      />
      <Dialog
        visible={removal !== null}
        title="Delete this request?"
        description="It still waits for you. It will be gone on all your devices, without an answer."
        confirmLabel="Delete"
        onConfirm={() => {
          // The removal runs only here. Closing the dialog just drops the callback, and the
          // request stays.
          removal?.run();
          setRemoval(null);
        }}
        onClose={() => setRemoval(null)}
      />
      {hiddenCount > 0 && (
        <Button
          label={`Show ${hiddenCount} earlier`}
          variant="ghost"
          size="sm"
          onPress={() => setShowsAll(true)}
        />
      )}
    </>
  );
}

/** This client has no screen for a work item, so it opens the session that works on it. */
function ProjectWork(): ReactElement {
  const { store } = useZanvoZodaHost();
  // Collects the work items that have a session, so the sidebar can tell which ones may be opened.
  // Sessions without a work item add an empty value, which equals no id.
  const startedIds = useZanvoZodaStorage(
    ({ sessions }) => new Set([...sessions.values()].map(({ workItemId }) => workItemId)),
  );
  function open(workItemId: string): void {
    // Reads the store at the moment of the press, not of the last render. If the session has gone
    // by then, nothing opens.
    const session = sessionOfWorkItem(store.getSnapshot().sessions.values(), workItemId);
    if (session) openSession(session.id);
  }
  return (
    <IntelligenceLiveWorkSidebar
      projectId={null}
      onOpen={open}
      canOpen={(workItemId) => startedIds.has(workItemId)}
    />
  );
}

/**
 * Used on the outer view and again around the headings, so headings are indented twice while the
 * notifications and the task panel get the outer inset only.
 */
const styles = StyleSheet.create({ inset: { paddingHorizontal: SPACING.xs } });
