/*
 * Builds the upload and read requests for files and returns whatever the given transport makes of
 * them. The upload body is passed on unserialized.
 */
import { requestPath } from "../requestPath";
import type { PrivateOperationFetch } from "./operation";

export function createPrivateAttachmentOperations<Result>(send: PrivateOperationFetch<Result>) {
  return {
    uploadFileAttachment: async (body: BodyInit) =>
      send("/v1/files/upload", { method: "POST", body }),
    readFileAttachment: async (fileId: string) => send(requestPath`/v1/files/${fileId}`),
  };
}
