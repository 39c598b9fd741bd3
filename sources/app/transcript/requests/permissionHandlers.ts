/** Connects the permission footer to the host's session operations. */
import type { AgentPermissionActionHandlers } from "@zanvo/zoda/agentChat";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { readTranscript } from "@zanvo/zoda/projection/turns/readTranscript";
import type { SessionMessagesEntry, ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";
import { EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE } from "@zanvo/zoda/store/planReviews";

const NO_LONGER_WAITING = /^stale$|no longer waiting/;

export function createPermissionHandlers(
  { sessions, store }: StandaloneZanvoZodaHost,
  onModeUnconfirmed: (message: string) => void,
): AgentPermissionActionHandlers {
  // An agent that has crashed leaves its requests open in the transcript.
  const abandoned = new Set<string>();
  async function answer(requestId: string, sent: Promise<void>): Promise<void> {
    try {
      await sent;
    } catch (error) {
      if (NO_LONGER_WAITING.test(messageOf(error))) abandoned.add(requestId);
      throw error;
    }
  }

  return {
    async approvePermission({ sessionId, requestId, mode, allowedTools, decision }) {
      await answer(
        requestId,
        sessions.allowPermission(sessionId, requestId, mode, allowedTools, decision),
      );
      // The host cancels an expired plan review without throwing. The footer would take that for an
      // approval and go on to allow all edits.
      const transcript = store.getSnapshot().sessionMessages.get(sessionId);
      const latest = transcript?.messages.findLast(({ tool }) => tool?.id === requestId);
      if (latest?.tool?.permission?.status === "canceled")
        throw new Error(EXPIRED_ZODA_PLAN_REVIEW_GUIDANCE);
    },
    denyPermission: async ({ sessionId, requestId, mode, allowedTools, decision, reason }) =>
      answer(
        requestId,
        sessions.denyPermission(sessionId, requestId, mode, allowedTools, decision, reason),
      ),
    updateSessionPermissionMode: async ({ sessionId, mode }) =>
      sessions.setPermissionMode(sessionId, mode),

    onError(_action, _error, { stage, message }) {
      if (stage !== "permission-mode") return;
      // An approved plan has left its place by now, and with it the footer that would say so.
      onModeUnconfirmed(message);
      return false;
    },

    async readPermissionStatus({ sessionId, requestId }) {
      // This reloads the transcript of a busy session in the background.
      sessions.onSessionVisible(sessionId);
      await sessions.refreshSession(sessionId);
      const transcript = await settledTranscript(store, sessionId);
      if (transcript?.loadState.status !== "ready")
        throw new Error("The transcript could not be read.");
      const pending = readTranscript(transcript.messages).pendingGates();
      const isPending = pending.some(({ id }) => id === requestId) && !abandoned.has(requestId);
      return isPending ? "pending" : "not-pending";
    },
  };
}

function settledTranscript(
  store: ZanvoZodaStore,
  sessionId: string,
): Promise<SessionMessagesEntry | undefined> {
  return new Promise((resolve) => {
    const check = (): void => {
      const entry = store.getSnapshot().sessionMessages.get(sessionId);
      if (entry?.loadState.status === "loading" || entry?.loadState.status === "refreshing") return;
      unsubscribe();
      resolve(entry);
    };
    const unsubscribe = store.subscribe(check);
    check();
  });
}
