/*
 * Builds the requests that probe a first-run restore, send its steps and read its outcome, over
 * whichever transport the caller supplies.
 */
import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions } from "./operation";

export function createPrivateFirstRunRestoreOperations<Result>(
  transport: PrivateOperationFetch<Result>,
) {
  const send = withGivenOptions(transport);
  return {
    probeFirstRunRestore: async (signal?: AbortSignal) =>
      send("/v1/backups/restore/first-run", { signal }),
    // Because the function is async, a step that verbatimPathSegment refuses becomes a rejected
    // promise, and nothing is sent.
    sendFirstRunRestore: async (step: string, body: BodyInit, headers: HeadersInit) =>
      send(`/v1/backups/restore/first-run/${verbatimPathSegment(step)}`, {
        method: "POST",
        body,
        headers,
      }),
    readRestoreOutcome: async (restoreId: string) =>
      send(requestPath`/v1/backups/restore/status/${restoreId}`),
  };
}
