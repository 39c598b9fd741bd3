/** Runs the services that follow the open account: notifications, heartbeat, tasks and incoming links. */
import { useExtensionState } from "@zanvo/zoda/extensions/state/extensionStore";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useIsDataReady } from "@zanvo/zoda/hooks/storeHooks";
import { useServerProjects } from "@zanvo/zoda/hooks/useServerProject";
import { parseAppLink } from "@zanvo/zoda/lib/appLinks";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { createLog } from "@zanvo/zoda/lib/log";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { openMobileDrawerSheetFromLink } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { ZodaSessionNotificationBridge } from "@zanvo/zoda/liveActivity/pipeline/sessionNotificationBridge";
import { SuiteTasksProvider } from "@zanvo/zoda/liveActivity/tasks/suiteTasksProvider";
import { attachActionableNotificationSession } from "@zanvo/zoda/notifications/actionable/actionableSession";
import { attachAccountNotifications } from "@zanvo/zoda/notifications/delivery/accountNotifications";
import {
  getNativeNotificationPermissionState,
  registerNativePushTokenIfAvailable,
  requestNativeNotificationPermission,
} from "@zanvo/zoda/notifications/delivery/nativeNotifications";
import { initialLink, onLink } from "@zanvo/zoda/platform/links";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { bindBackgroundTaskScope, refreshBackgroundTasks } from "@zanvo/zoda/sync/backgroundTasks";
import { openCanonicalAppDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import { type ReactElement, type ReactNode, useEffect, useLayoutEffect } from "react";
import { useActivityCoversSession } from "./activity/useActivityCoversSession";
import { useAnnouncedQuestions } from "./activity/useAnnouncedQuestions";
import { useAskInNewSession } from "./activity/useAskInNewSession";
import { useNotificationRefreshOnPhone } from "./activity/useNotificationRefreshOnPhone";
import { useReadWithSession } from "./activity/useReadWithSession";
import { openPath, useOpenSessionId } from "./navigation";

const log = createLog("app links");

export interface AccountServicesProps {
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
  useEffect(() => {
    if (!account) return;
    const { accountId, serverUrl } = account;
    return attachActionableNotificationSession({ accountId, serverUrl, authorizedFetch });
  }, [account, authorizedFetch]);
  const openSessionId = useOpenSessionId();
  useReadWithSession(isSessionCovered ? null : openSessionId);
  useAnnouncedQuestions();
  useAskInNewSession();
  useNotificationRefreshOnPhone();
  useEffect(() => {
    const unbind = bindBackgroundTaskScope(host);
    void refreshBackgroundTasks();
    return unbind;
  }, [host]);
  useEffect(() => {
    if (clientTarget() === "phone") return startPhoneServices();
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

let hasAskedToNotify = false;

/** Asks only where the user has not decided yet, and not again at each unlock. */
async function askToNotify(): Promise<void> {
  const { canRequest } = await getNativeNotificationPermissionState();
  if (!canRequest || hasAskedToNotify) return;
  hasAskedToNotify = true;
  await requestNativeNotificationPermission();
}

/** The link for the next account that opens: the one that launched the app, or that came while none was open. */
let takeWaitingLink: () => Promise<string | null> = initialLink;

function startPhoneServices(): () => void {
  // This asks for the notification permission, without which no approval would reach the user.
  void registerNativePushTokenIfAvailable();
  quietly(async () => followLink(await takeWaitingLink()));
  const stopFollowing = onLink(followLink);
  return () => {
    stopFollowing();
    let waitingLink: string | null = null;
    const stopWaiting = onLink((link) => {
      waitingLink = link;
    });
    takeWaitingLink = async () => {
      stopWaiting();
      return waitingLink;
    };
  };
}

async function followLink(link: string | null): Promise<void> {
  if (link === null || openMobileDrawerSheetFromLink(link)) return;
  if (await openCanonicalAppDeepLink(link, openPath)) return;
  // The link itself stays out of the log, because it may hold a pairing code.
  const reason = parseAppLink(link) ? "links may not open its page" : "it is not for this app";
  log.warn(`Ignored a link: ${reason}.`);
}
