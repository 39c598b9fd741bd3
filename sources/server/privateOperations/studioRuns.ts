/*
 * Builds the requests that list, read, start and change studio runs, and the addresses of a run's
 * evidence. `runs` gives the collection path of a project and `run` extends it by one id. The
 * three address functions return a path without calling the transport, so the caller decides how
 * to load it.
 */
import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { encodeProjectIntelligencePathSegment } from "../apiPaths";
import { requestPath } from "../requestPath";
import { JSON_CONTENT, type PrivateOperationFetch, withGivenOptions, withJson } from "./operation";

export function createPrivateStudioRunOperations<Result>(transport: PrivateOperationFetch<Result>) {
  const send = withGivenOptions(transport);
  const runs = (projectId: string): string =>
    `/v1/projects/${encodeProjectIntelligencePathSegment(projectId)}/studio/runs`;
  const run = (projectId: string, runId: string): string =>
    runs(projectId) + requestPath`/${runId}`;

  return {
    /** `query` must be empty or start with "?". */
    listStudioRuns: async (projectId: string, query: string, signal?: AbortSignal) => {
      // The query is joined to the path as it is: `?limit=5` works, but `limit=5` would give
      // `/studio/runslimit=5`. Because the function is async, the error reaches the caller as a
      // rejected promise, before any request is sent.
      if (query && !query.startsWith("?")) throw new Error("The request path is invalid.");
      return send(runs(projectId) + query, { signal });
    },
    readStudioRun: async (projectId: string, runId: string, signal?: AbortSignal) =>
      send(run(projectId, runId), { signal }),
    startStudioRun: async (projectId: string, body: unknown, signal?: AbortSignal) =>
      send(runs(projectId), { ...withJson("POST", body, signal), headers: JSON_CONTENT }),
    // The action is the last path segment, and the body is an empty JSON object that still carries
    // the JSON content type.
    changeStudioRun: async (
      projectId: string,
      runId: string,
      action: string,
      signal?: AbortSignal,
    ) =>
      send(`${run(projectId, runId)}/${verbatimPathSegment(action)}`, {
        ...withJson("POST", {}, signal),
        headers: JSON_CONTENT,
      }),
    listStudioProjects: async (signal?: AbortSignal) => send("/v1/studio/projects", { signal }),

    // Synchronous, and not abortable, because it only joins strings. The result is a path without
    // a host.
    studioRunScreenshotAddress: (projectId: string, runId: string, screenshotId: string): string =>
      run(projectId, runId) + requestPath`/evidence/screenshots/${screenshotId}`,
    studioRunLogAddress: (projectId: string, runId: string): string =>
      `${run(projectId, runId)}/evidence/log`,
    studioRunVideoAddress: (projectId: string, runId: string): string =>
      `${run(projectId, runId)}/evidence/video`,
  };
}
