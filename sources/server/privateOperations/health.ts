/*
 * Builds the health requests over two transports. Reads of findings, checks and external service
 * calls go through the JSON one, while probes, check runs and repairs go through the raw one, so
 * their callers get whatever `rawTransport` resolves to. Each function only puts together a path
 * and options, and leaves out options the caller did not give.
 */
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

export function createPrivateHealthOperations<Json, Raw>(
  jsonTransport: PrivateOperationFetch<Json>,
  rawTransport: PrivateOperationFetch<Raw>,
) {
  const sendJson = withGivenOptions(jsonTransport);
  const sendRaw = withGivenOptions(rawTransport);
  return {
    readOpenHealthFindings: async (signal?: AbortSignal, headers?: HeadersInit) =>
      sendJson("/v1/health/findings?state=open", { headers, signal }),
    readHealthChecks: async (signal?: AbortSignal, headers?: HeadersInit) =>
      sendJson("/v1/health/checks", { headers, signal }),
    readExternalServiceCalls: async (signal?: AbortSignal) =>
      sendJson("/v1/health/external-services/calls", { signal }),

    probeServerHealth: async (signal?: AbortSignal) => sendRaw("/v1/system/health", { signal }),
    runHealthChecks: async () => sendRaw("/v1/health/checks/run", { method: "POST" }),
    // Null and undefined both drop the query, while an empty subject still sends `?subject=`. A
    // subject of `disk a` becomes `?subject=disk%20a`.
    runHealthProbe: async (probeId: string, subject?: string | null) => {
      const query = subject == null ? "" : `?subject=${encodeURIComponent(subject)}`;
      return sendRaw(requestPath`/v1/health/probes/${probeId}/run` + query, { method: "POST" });
    },
    // The digest goes out twice, in the path and as `confirmDigest`. Both come from the same
    // argument, so they cannot disagree.
    recoverPackageService: async (digest: string) =>
      sendRaw(
        requestPath`/v1/extensions/sidecars/${digest}/recover`,
        withJson("POST", { confirmDigest: digest }),
      ),
    runHealthFindingAction: async (findingId: string, actionId: string, headers?: HeadersInit) =>
      sendRaw(requestPath`/v1/health/actions/${actionId}`, {
        ...withJson("POST", { findingId }),
        headers,
      }),
  };
}
