/** Connects the open account's screen to heartbeat, notification hooks and live summary. */
import { useSessionStreamingText } from "@zanvo/zoda/hooks/storeHooks";
import {
  getOptionalDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import { currentReadOwnerScope, readOwnerScopeKey } from "@zanvo/zoda/host/readOwnerScope";
import { createLog } from "@zanvo/zoda/lib/log";
import { useStore } from "@zanvo/zoda/lib/useStore";
import {
  setHeartbeatSession,
  startDeviceHeartbeat,
} from "@zanvo/zoda/notifications/delivery/devices/deviceHeartbeat";
import { canUseRuntimeSettings } from "@zanvo/zoda/notifications/delivery/runtimeSettings";
import { zanvoLiveSessionDeepLink } from "@zanvo/zoda/notifications/delivery/sessions/sessionLinks";
import {
  registerZodaSessionNotificationBridge,
  type ZodaSessionNotificationBridgeOptions,
} from "@zanvo/zoda/notifications/delivery/sessions/sessionNotificationEvents";
import { updateLiveSessionNotification } from "@zanvo/zoda/notifications/live/liveSessionNotifications";
import { Component, lazy, type ReactNode, Suspense, useEffect } from "react";

const ZanvoLiveBridge = lazy(() => import("./liveBridge"));
const log = createLog("live summary");

/** Mount it once for the open account. It renders nothing. */
export function ZodaSessionNotificationBridge(options: ZodaSessionNotificationBridgeOptions) {
  const host = useStore({
    subscribe: subscribeDefaultZanvoZodaHostChanges,
    getSnapshot: getOptionalDefaultZanvoZodaHost,
  });
  const ownerKey = useStore({
    subscribe: host?.store?.subscribe ?? subscribeDefaultZanvoZodaHostChanges,
    getSnapshot: () => readOwnerScopeKey(currentReadOwnerScope(host)),
  });
  if (!host?.store) return null;
  // A new subtree for each owner: it erases the earlier account's summary and sends a first heartbeat.
  return (
    <SilentBoundary key={ownerKey}>
      <SessionEffects {...options} />
      <SilentBoundary>
        <Suspense fallback={null}>
          <ZanvoLiveBridge sessionDeepLink={zanvoLiveSessionDeepLink} />
        </Suspense>
      </SilentBoundary>
    </SilentBoundary>
  );
}

function SessionEffects({
  activeSessionId,
  extensionState,
  notificationScope,
  suppressCurrentSessionForeground,
}: ZodaSessionNotificationBridgeOptions): null {
  useEffect(() => {
    if (!canUseRuntimeSettings("devices")) return undefined;
    setHeartbeatSession(activeSessionId);
    return startDeviceHeartbeat();
  }, [activeSessionId]);

  const streaming = useSessionStreamingText(activeSessionId ?? "");
  useEffect(() => {
    if (!activeSessionId?.trim()) return;
    updateLiveSessionNotification(
      activeSessionId,
      streaming,
      zanvoLiveSessionDeepLink(activeSessionId),
    );
  }, [activeSessionId, streaming]);

  useEffect(
    () =>
      registerZodaSessionNotificationBridge({
        activeSessionId,
        extensionState,
        notificationScope,
        suppressCurrentSessionForeground,
      }),
    [activeSessionId, extensionState, notificationScope, suppressCurrentSessionForeground],
  );
  return null;
}

/** A failure in this invisible subtree must not take the screen down with it. */
class SilentBoundary extends Component<{ readonly children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(error: unknown): void {
    log.error("The notification bridge stopped.", error);
  }

  override render() {
    return this.state.failed ? null : this.props.children;
  }
}
