/** Connects the open account's screen to heartbeat, notification hooks and live summary. */
import { useSessionStreamingText } from "@zanvo/zoda/hooks/storeHooks";
import {
  getOptionalDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
} from "@zanvo/zoda/host/defaultHost";
import { currentReadOwnerScope, readOwnerScopeKey } from "@zanvo/zoda/host/readOwnerScope";
import { ErrorBoundary } from "@zanvo/zoda/lib/errorBoundary";
import { quietly } from "@zanvo/zoda/lib/quietly";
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
import { lazy, Suspense, useEffect } from "react";

/**
 * Loaded on first render. If the import fails, lazy throws while rendering and the inner boundary
 * catches it, so SessionEffects keeps running without the live summary.
 */
const ZanvoLiveBridge = lazy(() => import("./liveBridge"));
const STOPPED = "The notification bridge stopped.";

/** Mount it once for the open account. It renders nothing. */
export function ZodaSessionNotificationBridge(options: ZodaSessionNotificationBridgeOptions) {
  const host = useStore({
    subscribe: subscribeDefaultZanvoZodaHostChanges,
    getSnapshot: getOptionalDefaultZanvoZodaHost,
  });
  // Hooks cannot be skipped, so without a store this falls back to the subscription for host
  // changes. With a store it follows that store, and a new owner in the same host also changes the
  // key.
  const ownerKey = useStore({
    subscribe: host?.store?.subscribe ?? subscribeDefaultZanvoZodaHostChanges,
    getSnapshot: () => readOwnerScopeKey(currentReadOwnerScope(host)),
  });
  // This return must stay below both hooks, since React needs the same hooks in each render. On
  // sign-out it unmounts the subtree, and the cleanups of its effects run.
  if (!host?.store) return null;
  // A new subtree for each owner: it erases the earlier account's summary and sends a first heartbeat.
  return (
    <ErrorBoundary key={ownerKey} message={STOPPED}>
      <SessionEffects {...options} />
      <ErrorBoundary message={STOPPED}>
        <Suspense fallback={null}>
          <ZanvoLiveBridge sessionDeepLink={zanvoLiveSessionDeepLink} />
        </Suspense>
      </ErrorBoundary>
    </ErrorBoundary>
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
    // The session is set before the start. A change of session runs the returned cleanup and then
    // starts the heartbeat again; the permission above is checked anew at that point too.
    setHeartbeatSession(activeSessionId);
    return startDeviceHeartbeat();
  }, [activeSessionId]);

  // The hook has to run even when no session is open, so a missing id is passed as "".
  const streaming = useSessionStreamingText(activeSessionId ?? "");
  useEffect(() => {
    if (!activeSessionId?.trim()) return;
    // The id can come from any link. The link builder throws for " ..", which must not stop the bridge.
    quietly(() =>
      updateLiveSessionNotification(
        activeSessionId,
        streaming,
        zanvoLiveSessionDeepLink(activeSessionId),
      ),
    );
  }, [activeSessionId, streaming]);

  // A change in any of the four options removes the old registration before the new one is made.
  // They are compared by identity, so an extensionState object built anew in each render registers
  // again each time.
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
