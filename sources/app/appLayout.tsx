/** Places the session list, the open session and the activity pane side by side, as far as they fit. */
import {
  closeMobileDrawerSheet,
  useMobileDrawerSheet,
} from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { onHardwareBack } from "@zanvo/zoda/platform/hardwareBack";
import { router } from "@zanvo/zoda/platform/router";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { ZODA_SHELL_DESKTOP_BREAKPOINT } from "@zanvo/zoda/shell/shellLayout";
import { EmptyState } from "@zanvo/zoda/ui/controls/uiKit";
import { panelFocusStyle } from "@zanvo/zoda/ui/overlays/overlayFocus";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { type ReactElement, type RefAttributes, useEffect, useRef } from "react";
import { StyleSheet, View, type ViewProps } from "react-native";
import { ActivityPane } from "./activity/activityPane";
import { Toasts } from "./activity/toasts";
import { useActivityCoversSession } from "./activity/useActivityCoversSession";
import { mousePressesRef } from "./mousePresses";
import { leaveStartingSession, onScreenOpened, useOpenSessionId } from "./navigation";
import { SessionList } from "./sessions/sessionList";
import { SessionScreen } from "./sessions/sessionScreen";
import { useOpenStart } from "./sessions/sessionStarts";
import { useSessionRefreshOnPhone } from "./sessions/useSessionRefreshOnPhone";
import { useSessionRemoval } from "./sessions/useSessionRemoval";
import { useFocusRecovery } from "./useFocusRecovery";

/**
 * Which panes are mounted follows from the window's width, the open or starting session and
 * whether the activity pane is open. A pane that is not shown is unmounted, so whatever must
 * outlast it is kept here.
 */
export function AppLayout(): ReactElement {
  const { background, border } = useZodaTheme();
  const { width } = useWindowSize();
  const sessionId = useOpenSessionId();
  const start = useOpenStart();
  // A session that is still starting has no id yet, so its provisional id stands in. Here the real
  // id wins as soon as it exists, while in screenKey the provisional one does.
  const openId = sessionId ?? start?.provisional.id;
  // A session that gets its id keeps its screen: someone may be typing in it.
  const screenKey = start?.provisional.id ?? sessionId;
  const { isOpen: showsActivity } = useMobileDrawerSheet();
  const isWide = width >= ZODA_SHELL_DESKTOP_BREAKPOINT;
  const activityCoversSession = useActivityCoversSession();
  useBackAndNavigation(activityCoversSession);
  // The notice appears only together with the list. The dialog is rendered outside the panes, so
  // it does not depend on which of them are shown.
  const { removal, notice, dialog } = useSessionRemoval(sessionId);

  // At a width of 1239 or less, an open activity pane takes the session's place. Otherwise a wide
  // window keeps this pane even with nothing open, and a narrow one shows it only for an open or
  // starting session.
  const showsSession = !activityCoversSession && (isWide || openId !== undefined);
  // In a narrow window the list is what remains when neither a session nor the activity pane is
  // shown.
  const showsList = isWide || (!showsSession && !showsActivity);
  useSessionRefreshOnPhone(sessionId);
  // The list unmounts when another pane replaces it in a narrow window. Its scroll offset is held
  // here so that it is still known when the list mounts again.
  const listOffset = useRef(0);
  const sidePane = { borderColor: border };
  const activityPane: ViewProps & RefAttributes<View> = {
    role: "complementary",
    ref: useFocusRecovery(String(showsActivity)),
    tabIndex: -1,
    style: [styles.activity, sidePane, panelFocusStyle],
  };
  // This key changes when another session opens and when the activity pane opens or closes. It
  // does not change when a starting session gets its id, as long as screenKey keeps the
  // provisional one.
  const focusTarget = useFocusRecovery(`${screenKey} ${showsActivity}`);
  // Nothing can be done in an empty main pane, so the focus then goes to the list beside it.
  const isMainPaneEmpty = showsSession && openId === undefined;
  // These props go to whichever pane is the main one: the session, the activity pane when it
  // covers the session, or the list when it stands alone in a narrow window.
  const mainPane: ViewProps & RefAttributes<View> = {
    role: "main",
    ref: isMainPaneEmpty ? null : focusTarget,
    tabIndex: -1,
    style: [styles.main, panelFocusStyle],
  };
  // The one focusTarget is attached either here or to mainPane, never to both. In a narrow window
  // isMainPaneEmpty is false, because showsSession then requires an openId, so a list that stands
  // alone still gets the focus through mainPane.
  const listBesideIt: ViewProps & RefAttributes<View> = {
    role: "navigation",
    ref: isMainPaneEmpty ? focusTarget : null,
    tabIndex: -1,
    style: [styles.list, sidePane, panelFocusStyle],
  };
  return (
    <View ref={mousePressesRef} style={[styles.panes, { backgroundColor: background }]}>
      {showsList && (
        <View aria-label="Sessions" {...(isWide ? listBesideIt : mainPane)}>
          <SessionList openSessionId={sessionId} scrollOffset={listOffset} />
          {notice}
        </View>
      )}
      {showsSession && (
        <View {...mainPane}>
          {openId === undefined ? (
            <NoSession />
          ) : (
            <SessionScreen
              key={screenKey}
              sessionId={openId}
              start={sessionId === null ? start : undefined}
              isOnlyPane={!isWide}
              removal={removal}
            />
          )}
        </View>
      )}
      {showsActivity && (
        <View aria-label="Activity" {...(activityCoversSession ? mainPane : activityPane)}>
          <ActivityPane />
        </View>
      )}
      <Toasts sessionOnScreen={showsSession ? sessionId : null} showsActivity={showsActivity} />
      {dialog}
    </View>
  );
}

/** A pane that covers the session closes on the back button, and when a link leads somewhere. */
function useBackAndNavigation(activityCoversSession: boolean): void {
  // While the activity pane stands beside the session, nothing is subscribed and the pane stays
  // open when another screen opens.
  useEffect(
    () => (activityCoversSession ? onScreenOpened(closeMobileDrawerSheet) : undefined),
    [activityCoversSession],
  );
  // A session that is still starting belongs to the account that closes.
  useEffect(() => () => void leaveStartingSession(), []);
  // The handler captures activityCoversSession, so it has to be registered anew when that changes.
  // An old handler would go back in the history instead of closing the pane.
  useEffect(
    () =>
      onHardwareBack(() => {
        // Leaving a starting session comes first, and the router goes back only if there was none
        // to leave.
        if (!activityCoversSession) return leaveStartingSession() || router.back();
        closeMobileDrawerSheet();
        return true;
      }),
    [activityCoversSession],
  );
}

/**
 * Fills the main pane of a wide window only, since a narrow one shows the list when no session is
 * open.
 */
function NoSession(): ReactElement {
  return (
    <View style={styles.centered}>
      <EmptyState
        icon="messages-square"
        title="No session is open"
        detail="Choose a session, or start a new one in a workspace."
      />
    </View>
  );
}

/**
 * The two side panes have fixed widths and the main pane takes the rest: at 1240, the least width
 * for all three, that is 1240 - 320 - 360 = 560. With minWidth 0, long content cannot push the
 * main pane wider than its share.
 */
const styles = StyleSheet.create({
  panes: { flex: 1, flexDirection: "row", minHeight: 0 },
  list: { width: 320, borderRightWidth: 1 },
  main: { flex: 1, minWidth: 0 },
  activity: { width: 360, borderLeftWidth: 1 },
  centered: { flex: 1, justifyContent: "center" },
});
