/*
 * Builds backup requests and sends them through one of two transports, one for JSON results and
 * one for raw results. The choice depends on the operation and, for `sendBackupAction`, on the
 * action, so its callers must handle both result types.
 */
import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { type PrivateOperationFetch, withGivenOptions } from "./operation";

/** The name of an action, or a request to delete a previous backup. */
export type BackupAction = string | { readonly deletePrevious: string };

export function createPrivateBackupOperations<Json, Raw>(
  jsonTransport: PrivateOperationFetch<Json>,
  rawTransport: PrivateOperationFetch<Raw>,
) {
  const sendJson = withGivenOptions(jsonTransport);
  const sendRaw = withGivenOptions(rawTransport);
  return {
    readBackupStatus: async (signal?: AbortSignal, headers?: HeadersInit) =>
      sendJson("/v1/backups", { headers, signal }),
    sendBackupAction: async (
      action: BackupAction,
      { headers, body }: { readonly headers: HeadersInit; readonly body?: BodyInit },
    ): Promise<Json | Raw> => {
      // With `redirect: "error"` fetch rejects when the server redirects, so the headers and body
      // are not sent on to another address.
      const init: RequestInit = {
        method: action === "settings" ? "PUT" : "POST",
        body,
        headers,
        redirect: "error",
      };
      // Handled before the named actions, because the object form has a path of its own and
      // carries the name of a backup.
      if (typeof action !== "string") {
        const previous = verbatimPathSegment(action.deletePrevious);
        return sendRaw(`/v1/backups/restore/previous/${previous}/delete`, init);
      }
      // Just these two actions use the JSON transport. Any other name, "settings" included,
      // resolves to the raw result.
      const returnsJson = action === "authorize" || action === "recovery-key";
      const path = `/v1/backups/${verbatimPathSegment(action)}`;
      return returnsJson ? sendJson(path, init) : sendRaw(path, init);
    },
    restoreFromBackup: async (target: string, body: BodyInit, headers: HeadersInit) =>
      sendJson(`/v1/backups/restore/${verbatimPathSegment(target)}`, {
        method: "POST",
        body,
        headers,
        redirect: "error",
      }),
    saveS3BackupSettings: async (body: BodyInit, headers: HeadersInit) =>
      sendJson("/v1/backups/s3/settings", { method: "PUT", body, headers, redirect: "error" }),
  };
}
