/** Stops, kills, deletes and archives a session. */
import type { SessionControlOperations, TerminalOperations } from "@zanvo/zoda/host/hostGroups";
import { settlesWithin } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { requestPath } from "@zanvo/zoda/server/requestPath";
import {
  applySessionUpdates,
  type HostContext,
  isCurrentOwner,
  prepareAsOwner,
  stillHoldsSession,
} from "../hostContext";
import { hasNewerActivity } from "../syncClient/transcripts/turnLiveness";
import { jsonRequest } from "../syncClient/wireValues";
import { agentRequest, readAgentVerdict } from "./agentRequests";

/**
 * The longest time that a kill or a deletion waits for the terminals.
 */
const TERMINAL_CLEANUP_MS = 3000;

/**
 * Flags, times and model are reset together, so no stale start time or model outlives its turn.
 */
const NO_TURN = {
  thinking: false,
  thinkingAt: 0,
  turnInFlight: false,
  turnInFlightAt: 0,
  activeTurnModel: null,
} as const;

export function createSessionControl(
  context: HostContext,
  terminals: Pick<TerminalOperations, "closeTerminals">,
): SessionControlOperations {
  const { store, api, syncClient, serverPersistence } = context;

  // Asks the daemon to stop and returns its verdict. The store changes only if the stop was
  // accepted, no newer activity came in meanwhile and the same owner still holds the session; the
  // verdict is returned either way.
  async function abortServerSession(sessionId: string): Promise<boolean> {
    const owner = context.readCurrentOwnerScope();
    const sessionNow = () => store.getSnapshot().sessions.get(sessionId);
    const before = sessionNow();
    const { ok } = readAgentVerdict(
      await api.fetchJson(...agentRequest(context, sessionId, "abort")),
    );
    // If activeAt was 1 before the request and is 2 now, the stop concerned an earlier turn and
    // must not end the running one.
    const isOutdated = hasNewerActivity(before, sessionNow());
    if (ok && !isOutdated && stillHoldsSession(context, sessionId, owner)) {
      // Without a new `activeAt`: rows that are under way may already know of the next turn.
      const stopped = { id: sessionId, ...NO_TURN, active: false, updatedAt: Date.now() };
      applySessionUpdates(context, [stopped], owner);
    }
    return ok;
  }

  /** Best effort: a chat has no machine, and an offline machine must not block a deletion. */
  async function closeTerminals(sessionId: string, reason: string): Promise<void> {
    // A cleanup that fails or takes too long lets the caller go on. A change of owner during the
    // wait rejects instead, which keeps the caller from sending its abort or DELETE for the next
    // account.
    await prepareAsOwner(context, () =>
      settlesWithin(
        terminals.closeTerminals(sessionId, { reason, signal: "SIGTERM" }),
        TERMINAL_CLEANUP_MS,
      ),
    );
  }

  return {
    async abortSession(sessionId) {
      if (serverPersistence) {
        if (!(await abortServerSession(sessionId)))
          throw new Error("The runtime did not accept the Stop request.");
      } else if (store.getSnapshot().sessions.get(sessionId)?.thinking) {
        // No daemon can confirm a local stop, so the turn is simply reset; a session that is not
        // thinking is left untouched.
        applySessionUpdates(context, [{ id: sessionId, ...NO_TURN }]);
      }
    },
    // Failures come back as a result with a message, whereas abortSession throws. Terminals are
    // closed first, even on a host that then has no runtime to stop.
    async killSession(sessionId) {
      try {
        await closeTerminals(sessionId, "session.kill");
        if (!serverPersistence)
          return {
            success: false,
            message: "No connected Zanvo Zoda agent runtime is available to kill.",
          };
        const success = await abortServerSession(sessionId);
        return {
          success,
          message: success ? "Session aborted." : "Abort request was rejected by the daemon.",
        };
      } catch (error) {
        return { success: false, message: messageOf(error) };
      }
    },
    async deleteSession(sessionId) {
      const owner = context.readCurrentOwnerScope();
      try {
        await closeTerminals(sessionId, "session.delete");
        if (serverPersistence)
          await api.fetchJson(requestPath`/v1/sessions/${sessionId}`, { method: "DELETE" });
        // The server has done the deletion, but the store now belongs to someone else and may hold
        // the same id, so success is returned without touching it.
        if (!isCurrentOwner(context, owner)) return { success: true };
        if (syncClient) syncClient.forgetDeletedSession(sessionId);
        else store.getSnapshot().deleteSession(sessionId);
        return { success: true };
      } catch (error) {
        return { success: false, message: messageOf(error) };
      }
    },
    async archiveSession(sessionId, archived = true) {
      const owner = context.readCurrentOwnerScope();
      if (serverPersistence)
        await api.fetchJson(
          requestPath`/v1/sessions/${sessionId}/archive`,
          jsonRequest("POST", { archived }),
        );
      // The session may have been deleted or the owner changed during the request, and writing now
      // would bring the row back.
      if (!stillHoldsSession(context, sessionId, owner)) return;
      if (archived) syncClient?.releaseSession(sessionId);
      store.getSnapshot().setSessionArchived(sessionId, archived);
      // Another device may have changed it since. A read that fails is repeated.
      syncClient?.refreshSession(sessionId).catch(() => undefined);
    },
  };
}
