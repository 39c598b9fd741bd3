/*
 * Refreshes the sessions and lists them as summaries. A refresh starts the sync client if there is
 * one, otherwise fetches the rows when the server persists them, and on a purely local host loads
 * nothing.
 */
import type { SessionListOperations } from "@zanvo/zoda/host/hostGroups";
import { normalizeSession, toSessionSummary } from "@zanvo/zoda/sessions/sessionRecord";
import type { HostContext } from "../hostContext";
import { loadResource } from "../resources/resourceRefresh";
import { readRequiredArrayPayload } from "../syncClient/wireValues";

export function createSessionList(context: HostContext): SessionListOperations {
  const { store, api, syncClient, serverPersistence } = context;

  async function refreshSessions(): Promise<void> {
    if (syncClient) {
      await syncClient.start();
    } else if (serverPersistence) {
      await loadResource(context, "sessions", async (signal) => {
        const list = await api.fetchJson("/v1/sessions", { signal });
        const rows = readRequiredArrayPayload(list, "sessions");
        return { resource: "sessions", rows: rows.map(normalizeSession) };
      });
    }
  }

  return {
    async listSessions() {
      await refreshSessions();
      // The snapshot is taken after the refresh; one taken earlier could lack the rows just
      // loaded.
      return [...store.getSnapshot().sessions.values()].map(toSessionSummary);
    },
    refreshSessions,
    // Without a sync client this does nothing and still resolves.
    async refreshSession(sessionId) {
      await syncClient?.refreshSession(sessionId);
    },
  };
}
