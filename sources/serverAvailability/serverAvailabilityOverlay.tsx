/*
 * Renders the caller's screen and lays a full-size panel over it while the snapshot's phase is
 * "unavailable" or "recovered". A hook creates a monitor for the server address, and its reports
 * land in React state through `onChange`; the overlay takes the phase from that state and hands
 * the check progress and the next due time to the retry screen. With a preview phase no monitor is
 * created and the snapshot is made up locally. The effect that creates the monitor has to stay
 * ahead of the one that attaches the focus and realtime triggers, because the second reads the ref
 * that the first fills.
 */
import { StatusScreen } from "@zanvo/zoda/accountScreens/statusScreen";
import { isLoopbackServerUrl } from "@zanvo/zoda/appVersion/appVersion";
import { zanvoNativeBundledBackendStarting } from "@zanvo/zoda/desktop/desktopShell";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { subscribeControlRealtimeConnection } from "@zanvo/zoda/realtime/controlInvalidation";
import { useDesktopChromeOverlayActive } from "@zanvo/zoda/shell/chromeRegistrations";
import {
  panelFocusStyle,
  ScreenCoveredContext,
  useDialogFocusBoundary,
} from "@zanvo/zoda/ui/overlays/overlayFocus";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { PAGE_GUTTER } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import { StyleSheet, View } from "react-native";
import {
  attachServerHeartbeatFocusHandlers,
  INITIAL_SERVER_AVAILABILITY,
  SERVER_HEARTBEAT_INTERVAL_MS,
  ServerAvailabilityMonitor,
  type ServerAvailabilityMonitorOptions,
  type ServerAvailabilityPhase,
  type ServerAvailabilitySnapshot,
} from "./serverAvailabilityMonitor";
import { displayServerAddress, formatRetryCountdown } from "./serverHealth";

export interface ServerAvailabilityOverlayProps {
  readonly serverUrl: string;
  /** Shows this phase without contacting the server. */
  readonly previewPhase?: ServerAvailabilityPhase;
  /**
   * Receives the monitor's `hasReturned` flag. A different function on a later render is picked up
   * without restarting the monitor.
   */
  readonly onAnswer?: ServerAvailabilityMonitorOptions["onAnswer"];
  /** The covered screen. It stays mounted, but out of the keyboard's reach while it cannot be seen. */
  readonly children?: ReactNode;
}

/** Covers its parent while the server is unavailable, and briefly after it has come back. */
export function ServerAvailabilityOverlay({
  serverUrl,
  previewPhase,
  onAnswer,
  children,
}: ServerAvailabilityOverlayProps): ReactElement {
  const { background } = useZodaTheme();
  const { snapshot, checkNow } = useServerAvailability(serverUrl, previewPhase, onAnswer);
  const isRecovered = snapshot.phase === "recovered";
  // The recovered phase blocks as well, so the confirmation covers the screen until the snapshot
  // moves on to another phase.
  const isBlocking = isRecovered || snapshot.phase === "unavailable";
  useDesktopChromeOverlayActive(isBlocking);
  // State and not a ref: attaching the panel causes another render, which passes the mounted view
  // to the focus boundary. It returns to null when the panel unmounts.
  const [panel, setPanel] = useState<View | null>(null);
  useDialogFocusBoundary({ visible: isBlocking, active: true, panel });
  return (
    <>
      {children !== undefined && (
        <View style={styles.screen} {...{ inert: isBlocking }}>
          <ScreenCoveredContext value={isBlocking}>{children}</ScreenCoveredContext>
        </View>
      )}
      {isBlocking && (
        <View
          ref={setPanel}
          testID="server-availability-overlay"
          role="alert"
          tabIndex={-1}
          // A browser allows this only on dialogs; there `inert` keeps the screen behind out of reach.
          aria-modal={isNativeBuild || undefined}
          aria-label={isRecovered ? "Server connection restored" : "Server unavailable"}
          style={[
            StyleSheet.absoluteFill,
            styles.overlay,
            panelFocusStyle,
            { backgroundColor: background },
          ]}
        >
          {isRecovered ? (
            <StatusScreen
              icon="check-circle"
              title="You’re connected"
              detail="The server is available again. Continue where you left off."
            />
          ) : (
            <UnavailableScreen
              serverUrl={serverUrl}
              snapshot={snapshot}
              isPreview={previewPhase !== undefined}
              onCheck={checkNow}
            />
          )}
        </View>
      )}
    </>
  );
}

function useServerAvailability(
  serverUrl: string,
  previewPhase: ServerAvailabilityPhase | undefined,
  onAnswer: ServerAvailabilityOverlayProps["onAnswer"],
) {
  // Reading the callback through this holder keeps `onAnswer` itself out of the effect's
  // dependencies. A caller that passes a new inline function on each render would otherwise stop
  // and restart the monitor each time.
  const latestOnAnswer = useLatest(onAnswer);
  const [snapshot, setSnapshot] = useState(INITIAL_SERVER_AVAILABILITY);
  const monitor = useRef<ServerAvailabilityMonitor>(null);

  useEffect(() => {
    if (previewPhase) {
      // Only the unavailable preview has a countdown. It runs down to 0:00 and stays there, since
      // no monitor sets a new due time.
      const nextCheckAt =
        previewPhase === "unavailable" ? Date.now() + SERVER_HEARTBEAT_INTERVAL_MS : null;
      setSnapshot({ phase: previewPhase, checking: false, nextCheckAt });
      return undefined;
    }
    const current = new ServerAvailabilityMonitor({
      serverUrl,
      onChange: setSnapshot,
      onAnswer: (hasReturned) => latestOnAnswer.current?.(hasReturned),
      ownStartInProgress: isLoopbackServerUrl(serverUrl)
        ? zanvoNativeBundledBackendStarting
        : undefined,
    });
    monitor.current = current;
    current.start();
    // Stops the monitor of this effect run through the local constant, whatever the ref holds by
    // then.
    return () => current.stop();
  }, [serverUrl, previewPhase, latestOnAnswer]);

  // Reduced to a boolean so that the effect below runs again on entering or leaving the outage,
  // not on each snapshot with a new due time.
  const isMissing = snapshot.phase === "unavailable";
  // After a long outage, the next automatic check can be two minutes away.
  useEffect(() => {
    const current = monitor.current;
    if (!isMissing || !current) return;
    const stopFocus = attachServerHeartbeatFocusHandlers(current);
    const stopRealtime = subscribeControlRealtimeConnection((isConnected) => {
      // A realtime connection that comes up hints that the server can be reached again, so the
      // check runs at once. A lost connection is ignored here.
      if (isConnected) void current.checkNow();
    });
    return () => {
      stopFocus();
      stopRealtime();
    };
  }, [isMissing]);

  // Looks the monitor up when called, so a press reaches the current one. In a preview opened from
  // the start the ref is null and the call does nothing.
  return { snapshot, checkNow: () => void monitor.current?.checkNow() };
}

interface UnavailableScreenProps {
  readonly serverUrl: string;
  readonly snapshot: ServerAvailabilitySnapshot;
  readonly isPreview: boolean;
  readonly onCheck: () => void;
}

function UnavailableScreen({
  serverUrl,
  snapshot: { checking, nextCheckAt },
  isPreview,
  onCheck,
}: UnavailableScreenProps): ReactElement {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    // The tick only redraws the countdown; it starts no check. With 61,200 ms left, the formatter
    // rounds up to 62 seconds and shows "1:02"; a due time in the past shows "0:00".
    const clock = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(clock);
  }, []);
  return (
    <StatusScreen
      icon="server"
      title="Server isn’t available"
      detail={`Zanvo can’t reach the server at ${displayServerAddress(serverUrl)}. Your entries stay on this screen and we’ll retry automatically.`}
      primary={{
        label: checking ? "Checking…" : "Check now",
        accessibilityLabel: "Check server now",
        loading: checking,
        disabled: checking || isPreview,
        onPress: onCheck,
      }}
      quiet={
        nextCheckAt === null
          ? undefined
          : `Next check in ${formatRetryCountdown(nextCheckAt - now)}`
      }
    />
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  overlay: {
    zIndex: 10_000,
    alignItems: "center",
    justifyContent: "center",
    padding: PAGE_GUTTER,
    pointerEvents: "auto",
  },
});
