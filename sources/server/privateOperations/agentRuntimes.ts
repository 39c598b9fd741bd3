/*
 * Builds the requests that concern agent runtimes and hands them to the transport supplied by the
 * caller, whose result is returned as it is.
 */
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions } from "./operation";

export function createPrivateAgentRuntimeOperations<Result>(
  transport: PrivateOperationFetch<Result>,
) {
  const send = withGivenOptions(transport);
  return {
    listAgentRuntimes: async (scope: {
      readonly executionEnvironmentId: string;
      readonly signal: AbortSignal;
    }) => {
      // Encoded by hand because it lands in a query string: `a&b` becomes `a%26b` instead of
      // starting a second parameter.
      const environment = encodeURIComponent(scope.executionEnvironmentId);
      return send(`/v1/agent-runtimes?executionEnvironmentId=${environment}`, {
        signal: scope.signal,
      });
    },
    getAgentRuntimeBinding: async (sessionId: string, signal: AbortSignal) =>
      send(requestPath`/v1/sessions/${sessionId}/runtime-binding`, { signal }),
  };
}
