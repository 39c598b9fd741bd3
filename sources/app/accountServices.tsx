/** Runs the services that follow the open account: notifications, heartbeat, tasks and incoming links. */
import { useExtensionState } from "@zanvo/zoda/extensions/state/extensionStore";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useIsDataReady } from "@zanvo/zoda/hooks/storeHooks";
import { useServerProjects } from "@zanvo/zoda/hooks/useServerProject";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { ZodaSessionNotificationBridge } from "@zanvo/zoda/liveActivity/pipeline/sessionNotificationBridge";
import { SuiteTasksProvider } from "@zanvo/zoda/liveActivity/tasks/suiteTasksProvider";
import { attachActionableNotificationSession } from "@zanvo/zoda/notifications/actionable/actionableSession";
import { attachAccountNotifications } from "@zanvo/zoda/notifications/delivery/accountNotifications";
import {
  getNativeNotificationPermissionState,
  registerNativePushTokenIfAvailable,
  requestNativeNotificationPermission,
} from "@zanvo/zoda/notifications/delivery/nativeNotifications";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { bindBackgroundTaskScope, refreshBackgroundTasks } from "@zanvo/zoda/sync/backgroundTasks";
import { type ReactElement, type ReactNode, useEffect, useLayoutEffect } from "react";
import { useActivityCoversSession } from "./activity/useActivityCoversSession";
import { useAnnouncedQuestions } from "./activity/useAnnouncedQuestions";
import { useAskInNewSession } from "./activity/useAskInNewSession";
import { useReadWithSession } from "./activity/useReadWithSession";
import { followIncomingLinks } from "./incomingLinks";
import { useOpenSessionId } from "./navigation";

export interface AccountServicesProps {
  /**
   * An effect depends on this function's identity, so passing a new function at each render would
   * detach and attach the notification session each time.
   */
  readonly authorizedFetch: FetchFunction;
  readonly children: ReactNode;
}

export function AccountServices({ authorizedFetch, children }: AccountServicesProps): ReactElement {
  const host = useZanvoZodaHost();
  const account = host.ui?.accountSession;
  const { projects } = useServerProjects();
  // A covered session cannot show its own requests, so they must arrive as notifications.
  const isSessionCovered = useActivityCoversSession();

  // This comes first, because a change of the center's scope empties its history.
  useLayoutEffect(() => attachAccountNotifications(host), [host]);
  // React runs the returned cleanup before the effect runs again, so the old account's session is
  // detached before the next one is attached. Without an account nothing is attached.
  useEffect(() => {
    if (!account) return;
    const { accountId, serverUrl } = account;
    return attachActionableNotificationSession({ accountId, serverUrl, authorizedFetch });
  }, [account, authorizedFetch]);
  const openSessionId = useOpenSessionId();
  // While the activity covers the open session, the hook gets null, as if none were open, because
  // the user cannot see what arrives there. The bridge below follows the same flag and then stops
  // suppressing that session's notifications.
  useReadWithSession(isSessionCovered ? null : openSessionId);
  useAnnouncedQuestions();
  useAskInNewSession();
  // The scope is bound before the refresh, so that the refresh runs under this host. On a change
  // of host the old binding is removed first.
  useEffect(() => {
    const unbind = bindBackgroundTaskScope(host);
    void refreshBackgroundTasks();
    return unbind;
  }, [host]);
  // The empty dependency list makes this run once per mount, which is once per opened account
  // screen. The phone returns the link follower's cleanup, so links stop being followed on
  // unmount; the other targets have nothing to undo.
  useEffect(() => {
    if (clientTarget() === "phone") {
      // This asks for the notification permission, without which no approval would reach the user.
      void registerNativePushTokenIfAvailable();
      return followIncomingLinks();
    }
    if (clientTarget() === "desktop") quietly(askToNotify);
    return undefined;
  }, []);

  return (
    <SuiteTasksProvider
      enabled
      projects={projects}
      accountId={account?.accountId ?? null}
      isDataReady={useIsDataReady()}
    >
      <ZodaSessionNotificationBridge
        activeSessionId={openSessionId}
        suppressCurrentSessionForeground={!isSessionCovered}
        extensionState={useExtensionState()}
      />
      {children}
    </SuiteTasksProvider>
  );
}

/**
 * Kept at module level because component state would be lost when the account is locked and this
 * component unmounts.
 */
let hasAskedToNotify = false;

/** Asks only where the user has not decided yet, and not again at each unlock. */
async function askToNotify(): Promise<void> {
  // The flag is tested after this await, and no other await lies between test and assignment. Two
  // overlapping calls can therefore not both get through.
  const { canRequest } = await getNativeNotificationPermissionState();
  if (!canRequest || hasAskedToNotify) return;
  // Set before the request, so a request that fails or is left unanswered is not repeated either.
  hasAskedToNotify = true;
  await requestNativeNotificationPermission();
}
