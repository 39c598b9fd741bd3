import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useAllWorkspaces, useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { captureOwner } from "@zanvo/zoda/host/readOwnerScope";
import { closeMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { useMobileDrawerAskDraft } from "@zanvo/zoda/liveActivity/drawer/useAskDraft";
import { pushInAppNotification } from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { Workspace } from "@zanvo/zoda/records/workspace";
import { sessionActivityMarker } from "@zanvo/zoda/sessionMarks/readMarkers";
import { useEffect, useEffectEvent } from "react";
import { fillSessionDraft } from "../composer/openDraft";
import { openSession } from "../navigation";
import { failureSentence, startSessionIn } from "../sessions/startSessionIn";

/** What the user types into the summary notification's "Ask" waits in the composer of a new session. */
export function useAskInNewSession(): void {
  const host = useZanvoZodaHost();
  const account = host.ui?.accountSession;
  const { text, setText } = useMobileDrawerAskDraft(host);
  const workspace = useLatestWorkspace();

  const ask = useEffectEvent(async (account: RequestIdentity, workspace: Workspace) => {
    setText("");
    const owner = captureOwner(host);
    try {
      const sessionId = await startSessionIn(workspace);
      if (!owner.isSameAccount()) return;
      fillSessionDraft(account, sessionId, text);
      openSession(sessionId);
    } catch (error) {
      if (!owner.isSameAccount()) return;
      // Asking has opened the activity pane, which shows no toasts.
      closeMobileDrawerSheet();
      const title = "No session could be opened for your text.";
      // The text comes first, because a toast cuts off its end and nothing else shows the text.
      const body = `${text} · ${failureSentence(error)}`;
      pushInAppNotification({ title, body, kind: "error" });
    }
  });
  useEffect(() => {
    if (text && workspace && account) void ask(account, workspace);
  }, [account, text, workspace]);
}

/** The workspace in which the user worked last. */
function useLatestWorkspace(): Workspace | undefined {
  const workspaces = useAllWorkspaces();
  const latestId = useZanvoZodaStorage(
    ({ sessions }) =>
      [...sessions.values()]
        .filter(({ workspaceId }) => workspaces.some(({ id }) => id === workspaceId))
        .sort((a, b) => sessionActivityMarker(b) - sessionActivityMarker(a))[0]?.workspaceId,
  );
  return workspaces.find(({ id }) => id === latestId) ?? workspaces[0];
}
