/*
 * Builds the requests used by the desktop app: a health probe, update status and update requests,
 * a session's file journal and the list of screen sources. The supplied transport sends them.
 */
import { requestPath } from "../requestPath";
import { JSON_CONTENT, type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

export function createPrivateDesktopOperations<Result>(transport: PrivateOperationFetch<Result>) {
  const send = withGivenOptions(transport);
  return {
    probeCore: async (signal?: AbortSignal) => send("/v1/system/health", { signal }),
    readQaUpdateStatus: async () => send("/v1/desktop/qa-update/status", { method: "GET" }),
    requestQaUpdate: async (currentCommit: string, candidateCommit: string) =>
      send("/v1/desktop/qa-update/request", {
        ...withJson("POST", { currentCommit, candidateCommit }),
        headers: JSON_CONTENT,
      }),
    readFileJournal: async (agentSessionId: string) =>
      send(requestPath`/v1/agent-sessions/${agentSessionId}/files/journal`),
    // The list is fetched afresh each time, as `no-store` bypasses the HTTP cache, and a redirect
    // fails instead of being followed.
    listRecorderScreenSources: async (signal?: AbortSignal) =>
      send("/v1/screen/sources", { method: "GET", signal, cache: "no-store", redirect: "error" }),
  };
}
