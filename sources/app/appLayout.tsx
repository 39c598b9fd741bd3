/** Places the session list beside the open session, or shows one of them where the window is narrow. */
import { onHardwareBack } from "@zanvo/zoda/platform/hardwareBack";
import { router } from "@zanvo/zoda/platform/router";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { ZODA_SHELL_DESKTOP_BREAKPOINT } from "@zanvo/zoda/shell/shellLayout";
import { EmptyState } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { type ReactElement, useEffect } from "react";
import { StyleSheet, View } from "react-native";
import { useOpenSessionId } from "./navigation";
import { SessionList } from "./sessions/sessionList";
import { SessionScreen } from "./sessions/sessionScreen";

export function AppLayout(): ReactElement {
  const { background, chromeSurface, border } = useZodaTheme();
  const isWide = useWindowSize().width >= ZODA_SHELL_DESKTOP_BREAKPOINT;
  const sessionId = useOpenSessionId();
  useEffect(() => onHardwareBack(router.back), []);
  return (
    <View style={[styles.panes, { backgroundColor: background }]}>
      {(isWide || sessionId === null) && (
        <View
          role={isWide ? "navigation" : "main"}
          aria-label="Sessions"
          style={
            isWide
              ? [styles.sidebar, { backgroundColor: chromeSurface, borderColor: border }]
              : styles.main
          }
        >
          <SessionList openSessionId={sessionId} />
        </View>
      )}
      {sessionId !== null && (
        <View role="main" style={styles.main}>
          <SessionScreen key={sessionId} sessionId={sessionId} isOnlyPane={!isWide} />
        </View>
      )}
      {sessionId === null && isWide && (
        <View role="main" style={[styles.main, styles.centered]}>
          <EmptyState
            icon="messages-square"
            title="No session is open"
            detail="Choose a session, or start a new one in a workspace."
          />
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  panes: { flex: 1, flexDirection: "row", minHeight: 0 },
  sidebar: { width: 320, borderRightWidth: 1 },
  main: { flex: 1, minWidth: 0 },
  centered: { justifyContent: "center" },
});
