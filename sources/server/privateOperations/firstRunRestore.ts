import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestPath } from "../requestPath";
import type { PrivateOperationFetch } from "./operation";

export function createPrivateFirstRunRestoreOperations<Result>(
  send: PrivateOperationFetch<Result>,
) {
  return {
    probeFirstRunRestore: async (signal?: AbortSignal) =>
      send("/v1/backups/restore/first-run", { signal }),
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
