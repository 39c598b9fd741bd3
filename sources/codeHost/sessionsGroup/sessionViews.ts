/** Loads a transcript when a screen shows its session and releases it when none does. */
import type { SessionViewOperations } from "@zanvo/zoda/host/hostGroups";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import { type HostContext, isCurrentOwner } from "../hostContext";
import type { StandaloneSyncClient } from "../syncClient/syncClientTypes";
import { beginForegroundTranscriptLoad } from "../syncClient/transcripts/transcriptPriority";
import { createDeferredSessionTranscriptReleaseController } from "./transcriptRelease";

export function createSessionViews(context: HostContext): {
  readonly operations: SessionViewOperations;
  clear(): void;
} {
  const { store, syncClient } = context;
  /** Sessions whose transcript stayed cached after their last view hid. It may have missed rows. */
  const retained = new Set<string>();
  /** For each view that waits for its session's key, the function that ends its priority. */
  const endsOfPriority = new Set<() => void>();
  const releases = createDeferredSessionTranscriptReleaseController((sessionId) => {
    if (syncClient?.leaveSession(sessionId)) retained.add(sessionId);
    else retained.delete(sessionId);
  });

  async function loadTranscript(client: StandaloneSyncClient, sessionId: string): Promise<void> {
    const owner = context.readCurrentOwnerScope();
    const { sessions, sessionMessages } = store.getSnapshot();
    const session = sessions.get(sessionId);
    const reopened = retained.delete(sessionId);
    const isLoaded = sessionMessages.get(sessionId)?.isLoaded;
    if (client.hasKey(sessionId)) {
      const isBusy = hasOpenTurn(session);
      await client.loadMessages(sessionId, { force: !isLoaded || isBusy || reopened });
      return;
    }
    const showState = (status: "loading" | "idle"): void =>
      store.getSnapshot().setSessionMessagesLoadState(sessionId, { status, error: null });
    // Until its row has been read, a session that the store lacks may as well exist.
    if (!session) showState("loading");
    // The session's own row brings its key, long before the account's list has been read.
    const endPriority = beginForegroundTranscriptLoad();
    endsOfPriority.add(endPriority);
    try {
      await client.refreshSession(sessionId);
      // After a change of the account, loading would start the client for the next one.
      if (isCurrentOwner(context, owner)) await client.loadMessages(sessionId);
    } catch (error) {
      if (!session && isCurrentOwner(context, owner)) showState("idle");
      throw error;
    } finally {
      endPriority();
      endsOfPriority.delete(endPriority);
    }
  }

  return {
    operations: {
      onSessionVisible(sessionId, viewId) {
        if (!syncClient) return;
        releases.visible(sessionId, viewId);
        syncClient.markSessionVisible(sessionId);
        loadTranscript(syncClient, sessionId).catch((error) =>
          context.reportError("Failed to load session messages.", error),
        );
      },
      onSessionHidden: releases.hidden,
    },
    clear() {
      releases.clear();
      for (const endPriority of endsOfPriority) endPriority();
    },
  };
}
