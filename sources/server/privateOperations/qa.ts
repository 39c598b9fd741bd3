/*
 * Builds the requests for QA readiness, packages, profile drafts, studio takes and the source map
 * of a project workspace. `workspace` makes the base path, and `draft` and `take` extend it for a
 * single item. Most operations send their request through the one transport, but two functions
 * return only a path and leave the request to the caller. Reads take their filters and paging in
 * the query, and writes take a free-form JSON body.
 */
import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestPath, requestQuery } from "../requestPath";
import {
  type PrivateOperationFetch,
  type ProjectWorkspaceRef,
  withGivenOptions,
  withJson,
} from "./operation";

/**
 * The filters and paging of one map source request. Leaving out `offset` or `limit` selects the
 * defaults that `getQaDraftMapSources` sets.
 */
export interface QaMapSourcePage {
  readonly offset?: number;
  readonly limit?: number;
  /**
   * Goes out under the shorter query name `generationId`.
   */
  readonly expectedGenerationId?: string | null;
  readonly screenId?: string | null;
  readonly mapNodeId?: string | null;
  readonly query?: string | null;
}

export function createPrivateQaOperations<Result>(transport: PrivateOperationFetch<Result>) {
  const send = withGivenOptions(transport);
  const workspace = ({ projectId, workspaceId }: ProjectWorkspaceRef): string =>
    requestPath`/v1/projects/${projectId}/workspaces/${workspaceId}`;
  const draft = (ref: ProjectWorkspaceRef, draftId: string): string =>
    `${workspace(ref)}/qa/profile-drafts/${verbatimPathSegment(draftId)}`;
  const take = (ref: ProjectWorkspaceRef, takeId: string): string =>
    workspace(ref) + requestPath`/qa/studio/takes/${takeId}`;

  return {
    // Takes no workspace reference, so anything that identifies the export has to be in the body.
    authorizeStudioExport: async (body: unknown, signal?: AbortSignal) =>
      send("/v1/studio/export-authority", withJson("POST", body, signal)),
    studioQaCommand: async (
      ref: ProjectWorkspaceRef,
      runId: string,
      body: unknown,
      signal?: AbortSignal,
    ) =>
      send(workspace(ref) + requestPath`/qa/runs/${runId}/studio`, withJson("POST", body, signal)),
    getStudioTake: async (ref: ProjectWorkspaceRef, takeId: string, signal?: AbortSignal) =>
      send(take(ref, takeId), { signal }),
    // Returns the path at once and sends nothing, so it is neither async nor abortable.
    studioTakeAssetPath: (ref: ProjectWorkspaceRef, takeId: string, assetId: string): string =>
      take(ref, takeId) + requestPath`/assets/${assetId}`,

    getQaReadiness: async (ref: ProjectWorkspaceRef, signal?: AbortSignal) =>
      send(`${workspace(ref)}/qa`, { signal }),
    generateQaPackage: async (ref: ProjectWorkspaceRef, body: unknown, signal?: AbortSignal) =>
      send(`${workspace(ref)}/qa/packages/generate`, withJson("POST", body, signal)),

    listQaDrafts: async (ref: ProjectWorkspaceRef, signal?: AbortSignal) =>
      send(`${workspace(ref)}/qa/profile-drafts`, { signal }),
    // With no page given, the defaults ask for offset 0 and limit 64. They replace undefined only,
    // and the type rules out null for these two fields.
    getQaDraftMapSources: async (
      ref: ProjectWorkspaceRef,
      { offset = 0, limit = 64, expectedGenerationId, ...filters }: QaMapSourcePage = {},
      signal?: AbortSignal,
    ) => {
      const query = requestQuery({
        // Passed as strings, because `requestQuery` omits the number 0.
        offset: String(offset),
        limit: String(limit),
        generationId: expectedGenerationId,
        screenId: filters.screenId,
        mapNodeId: filters.mapNodeId,
        query: filters.query,
      });
      // `query` is appended directly, so it has to bring its own `?`. The fixed `map-sources`
      // segment stands where `draft` would put a draft id.
      return send(`${workspace(ref)}/qa/profile-drafts/map-sources${query}`, { signal });
    },
    getQaDraft: async (ref: ProjectWorkspaceRef, draftId: string, signal?: AbortSignal) =>
      send(draft(ref, draftId), { signal }),
    // Posts to the same path that `listQaDrafts` reads; the method tells them apart.
    createQaDraft: async (ref: ProjectWorkspaceRef, body: unknown, signal?: AbortSignal) =>
      send(`${workspace(ref)}/qa/profile-drafts`, withJson("POST", body, signal)),
    decideQaDraft: async (
      ref: ProjectWorkspaceRef,
      draftId: string,
      body: unknown,
      signal?: AbortSignal,
    ) => send(`${draft(ref, draftId)}/decision`, withJson("POST", body, signal)),

    // Only builds a path, for a source map page limited to one entry. The caller sends the
    // request.
    sourceMapBenchmarkPreflightPath: (ref: ProjectWorkspaceRef): string =>
      `${workspace(ref)}/intelligence/source-map?limit=1`,
    getSourceMapPage: async (
      ref: ProjectWorkspaceRef,
      offset: number,
      limit: number,
      generation?: string | null,
      signal?: AbortSignal,
    ) => {
      // `URLSearchParams` keeps a zero, so the first page with a limit of 50 is
      // `offset=0&limit=50`.
      const query = new URLSearchParams({ offset: String(offset), limit: String(limit) });
      // Null and undefined leave the parameter out. Without this test they would be sent as the
      // words `null` or `undefined`.
      if (generation != null) query.set("generation", generation);
      return send(`${workspace(ref)}/intelligence/source-map?${query}`, { signal });
    },
    getSourceMapPassage: async (
      ref: ProjectWorkspaceRef,
      entryId: string,
      anchorId: string,
      signal?: AbortSignal,
    ) => {
      // An anchor is addressed below its entry, so both ids are needed, and each is passed through
      // `verbatimPathSegment` on its own.
      const entry = `${workspace(ref)}/intelligence/source-map/${verbatimPathSegment(entryId)}`;
      return send(`${entry}/anchors/${verbatimPathSegment(anchorId)}`, { signal });
    },
  };
}
