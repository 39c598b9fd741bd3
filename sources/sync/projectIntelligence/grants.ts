/** Session execution grants and MCP read grants. The server defines their bodies and responses. */
import {
  projectIntelligencePath,
  projectIntelligenceReadGrantPath,
  projectIntelligenceSessionExecutionGrantPath,
} from "@zanvo/zoda/server/apiPaths";
import { withJson } from "@zanvo/zoda/server/privateOperations/operation";
import { requestJson } from "@zanvo/zoda/server/requests";

/** The launch that a session execution grant belongs to. */
export interface SessionExecutionBinding {
  /**
   * All three ids go into the query when the current grant is looked up, so none of them can be
   * left out.
   */
  readonly sessionId: string;
  readonly workspaceId: string;
  readonly executionEnvironmentId: string;
}

/**
 * The body is sent as given and the response comes back as unknown, so the caller has to check its
 * shape before using it.
 */
export async function issueProjectIntelligenceSessionExecutionGrant(
  projectId: string,
  request: unknown,
  signal?: AbortSignal,
): Promise<unknown> {
  return requestJson(
    projectIntelligencePath(projectId, "session-execution-grants"),
    withJson("POST", request, signal),
  );
}

/**
 * Finds a grant by the launch it belongs to, with no grant id needed. The response is unchecked
 * here as well.
 */
export async function getCurrentProjectIntelligenceSessionExecutionGrant(
  projectId: string,
  { sessionId, workspaceId, executionEnvironmentId }: SessionExecutionBinding,
  signal?: AbortSignal,
): Promise<unknown> {
  // URLSearchParams escapes the values, so an id containing "&" or "=" stays one parameter.
  const query = new URLSearchParams({ sessionId, workspaceId, executionEnvironmentId });
  return requestJson(
    projectIntelligencePath(projectId, "session-execution-grants.current", query),
    { signal },
  );
}

/**
 * The response is awaited but dropped: a caller learns only that the request succeeded, and a
 * failure rejects the promise.
 */
export async function revokeProjectIntelligenceSessionExecutionGrant(
  projectId: string,
  grantId: string,
  signal?: AbortSignal,
): Promise<void> {
  await requestJson(projectIntelligenceSessionExecutionGrantPath(projectId, grantId), {
    method: "DELETE",
    signal,
  });
}

/**
 * Works like the session grant call but posts to a separate collection, so the two kinds of grant
 * are not interchangeable.
 */
export async function issueProjectIntelligenceReadGrant(
  projectId: string,
  request: unknown,
  signal?: AbortSignal,
): Promise<unknown> {
  return requestJson(
    projectIntelligencePath(projectId, "mcp-read-grants"),
    withJson("POST", request, signal),
  );
}

/**
 * Needs the id of a read grant; ids of session execution grants go to the other revoke function,
 * which builds a different path.
 */
export async function revokeProjectIntelligenceReadGrant(
  projectId: string,
  grantId: string,
  signal?: AbortSignal,
): Promise<void> {
  await requestJson(projectIntelligenceReadGrantPath(projectId, grantId), {
    method: "DELETE",
    signal,
  });
}
