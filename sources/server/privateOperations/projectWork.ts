/*
 * Builds the requests for task comments, attachments, work item searches and work lanes. Two
 * transports are in play: attachment uploads and downloads use the raw one, and the rest use the
 * JSON one. `workItem` gives the base path that the comment and attachment operations extend.
 */
import { requestPath } from "../requestPath";
import { type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

/** A file picked by the user. */
export type TaskAttachmentFile = Blob & { readonly name: string };

export function createPrivateProjectWorkOperations<Json, Raw>(
  jsonTransport: PrivateOperationFetch<Json>,
  rawTransport: PrivateOperationFetch<Raw>,
) {
  const sendJson = withGivenOptions(jsonTransport);
  const sendRaw = withGivenOptions(rawTransport);
  const workItem = (projectId: string, workItemId: string): string =>
    requestPath`/v1/projects/${projectId}/intelligence/work-items/${workItemId}`;

  return {
    // The limit is fixed at 100 and no offset or cursor is sent, so a caller cannot ask for a
    // further page. The attachment list works the same way.
    listTaskComments: async (projectId: string, workItemId: string, signal?: AbortSignal) =>
      sendJson(`${workItem(projectId, workItemId)}/comments?limit=100`, { signal }),
    addTaskComment: async (projectId: string, workItemId: string, body: unknown) =>
      sendJson(`${workItem(projectId, workItemId)}/comments`, withJson("POST", body)),

    listTaskAttachments: async (projectId: string, workItemId: string, signal?: AbortSignal) =>
      sendJson(`${workItem(projectId, workItemId)}/attachments?limit=100`, { signal }),
    uploadTaskAttachment: async (
      projectId: string,
      workItemId: string,
      file: TaskAttachmentFile,
      operationId: string,
    ) => {
      // The body is the file itself, so its name and the operation id have to travel in the query.
      // `URLSearchParams` escapes them: `plan v2.txt` becomes `name=plan+v2.txt`.
      const query = new URLSearchParams({ name: file.name, operationId });
      // A `Blob` whose type is not known has an empty `type`, and `||` replaces that with the
      // generic binary type; `??` would let the empty string through.
      return sendRaw(`${workItem(projectId, workItemId)}/attachments?${query}`, {
        method: "POST",
        body: file,
        headers: { "Content-Type": file.type || "application/octet-stream" },
      });
    },
    downloadTaskAttachment: async (projectId: string, workItemId: string, attachmentId: string) =>
      sendRaw(workItem(projectId, workItemId) + requestPath`/attachments/${attachmentId}/content`),

    /** `query` is the query string without the leading "?". */
    searchProjectWorkItems: async (projectId: string, query: string, signal?: AbortSignal) =>
      sendJson(
        `${requestPath`/v1/projects/${projectId}/intelligence/work-items/search`}?${query}`,
        { signal },
      ),
    // Looks items up by session, so no project id is needed.
    listSessionWorkItems: async (sessionId: string, signal?: AbortSignal) =>
      sendJson(requestPath`/v1/sessions/${sessionId}/work-items`, { signal }),

    listWorkLanePools: async (projectId: string) =>
      sendJson(requestPath`/v1/projects/${projectId}/lanes`),
    // `expectedRevision` is sent beside the new size without being checked here, so the caller
    // must supply the revision that its change is based on.
    resizeWorkLanePool: async (
      projectId: string,
      poolId: string,
      expectedRevision: number,
      size: number,
    ) =>
      sendJson(
        requestPath`/v1/projects/${projectId}/lanes/${poolId}`,
        withJson("PUT", { expectedRevision, size }),
      ),
    // A POST without a body: the two ids in the path say everything.
    installWorkLaneWorkflows: async (projectId: string, poolId: string) =>
      sendJson(requestPath`/v1/projects/${projectId}/lanes/${poolId}/workflows`, {
        method: "POST",
      }),
  };
}
