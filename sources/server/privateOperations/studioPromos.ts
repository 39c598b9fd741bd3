/*
 * Builds the requests for studio promos, their revisions, assets and scenarios within a project
 * workspace. `studio` makes the shared base path. JSON writes go through the local `sendJson`,
 * which adds the content type, while reads and asset bytes go straight to `send`. An asset is
 * written in chunks and read in ranges on the same path, and the caller keeps track of the
 * position in both cases.
 */
import { verbatimPathSegment } from "@zanvo/zoda/lib/urlPath";
import { requestPath } from "../requestPath";
import {
  JSON_CONTENT,
  type PrivateOperationFetch,
  type ProjectWorkspaceRef,
  withGivenOptions,
  withJson,
} from "./operation";

/**
 * Can be passed wherever a `ProjectWorkspaceRef` is expected, which is how the scenario operations
 * hand it to `studio`.
 */
export interface StudioScenarioRef extends ProjectWorkspaceRef {
  readonly scenarioId: string;
}

export function createPrivateStudioPromoOperations<Result>(
  transport: PrivateOperationFetch<Result>,
) {
  const send = withGivenOptions(transport);
  const studio = ({ projectId, workspaceId }: ProjectWorkspaceRef): string =>
    requestPath`/v1/projects/${projectId}/workspaces/${workspaceId}/qa/studio`;
  // `withJson` sets no headers, so the JSON content type is added here. The result is still
  // whatever the transport resolves to; the name refers to the request body.
  const sendJson = async (
    method: "POST" | "PUT",
    path: string,
    body: unknown,
    signal?: AbortSignal,
  ): Promise<Result> => send(path, { ...withJson(method, body, signal), headers: JSON_CONTENT });

  return {
    listStudioPromos: async (ref: ProjectWorkspaceRef, signal?: AbortSignal) =>
      send(`${studio(ref)}/promos`, { signal }),
    createStudioPromo: async (ref: ProjectWorkspaceRef, body: unknown, signal?: AbortSignal) =>
      sendJson("POST", `${studio(ref)}/promos`, body, signal),
    // A PUT to a fixed `/scenario` path under the promo, so a promo has one such address,
    // whichever scenario the body describes.
    pinStudioScenario: async (
      ref: ProjectWorkspaceRef,
      promoId: string,
      body: unknown,
      signal?: AbortSignal,
    ) => sendJson("PUT", studio(ref) + requestPath`/promos/${promoId}/scenario`, body, signal),
    /** Reads the latest revision unless one is given. */
    readStudioPromoRevision: async (
      ref: ProjectWorkspaceRef,
      promoId: string,
      revision?: string | number | null,
      signal?: AbortSignal,
    ) =>
      send(studio(ref) + requestPath`/promos/${promoId}/revisions/${revision ?? "head"}`, {
        signal,
      }),
    // Posts to the revision collection without a number in the path, whereas a read names one
    // revision or `head`.
    saveStudioPromoRevision: async (
      ref: ProjectWorkspaceRef,
      promoId: string,
      body: unknown,
      signal?: AbortSignal,
    ) => sendJson("POST", studio(ref) + requestPath`/promos/${promoId}/revisions`, body, signal),

    // The `/state` suffix separates this from `readStudioAssetRange`, which requests the content
    // on the bare asset path.
    readStudioAssetState: async (ref: ProjectWorkspaceRef, assetId: string, signal?: AbortSignal) =>
      send(studio(ref) + requestPath`/assets/${assetId}/state`, { signal }),
    // Sends one chunk per call; the caller splits the asset and passes the same `type` and `total`
    // with each chunk while moving `offset` on.
    uploadStudioAssetChunk: async (
      ref: ProjectWorkspaceRef,
      assetId: string,
      type: string,
      total: number,
      offset: number,
      bytes: BodyInit,
      signal?: AbortSignal,
    ) => {
      // Only `type` needs escaping, since the other two are numbers. `image/png` with a total of
      // 10 and an offset of 4 gives `type=image%2Fpng&total=10&offset=4`.
      const query = `type=${encodeURIComponent(type)}&total=${total}&offset=${offset}`;
      // The content type describes the chunk as plain bytes; the type of the whole asset is in the
      // query.
      return send(`${studio(ref)}${requestPath`/assets/${assetId}`}?${query}`, {
        method: "PUT",
        body: bytes,
        headers: { "Content-Type": "application/octet-stream" },
        signal,
      });
    },
    /** Both ends of the range are inclusive. */
    readStudioAssetRange: async (
      ref: ProjectWorkspaceRef,
      assetId: string,
      start: number,
      end: number,
      signal?: AbortSignal,
    ) =>
      send(studio(ref) + requestPath`/assets/${assetId}`, {
        headers: { Range: `bytes=${start}-${end}` },
        signal,
      }),

    listStudioScenarioFiles: async (ref: ProjectWorkspaceRef, signal?: AbortSignal) =>
      send(`${studio(ref)}/scenario-files`, { signal }),
    readStudioScenarioFile: async (ref: StudioScenarioRef, signal?: AbortSignal) =>
      send(studio(ref) + requestPath`/scenario-files/${ref.scenarioId}`, { signal }),
    // Uses the same path as the read above, with PUT as the method.
    writeStudioScenarioFile: async (ref: StudioScenarioRef, body: unknown, signal?: AbortSignal) =>
      sendJson("PUT", studio(ref) + requestPath`/scenario-files/${ref.scenarioId}`, body, signal),
    readStudioScenarioRecord: async (
      ref: StudioScenarioRef,
      recordKind: string,
      recordId: string,
      signal?: AbortSignal,
    ) => {
      // Records hang under `/scenarios/`, as does the commit, and not under the `/scenario-files/`
      // path used for the files.
      const records = `${studio(ref)}${requestPath`/scenarios/${ref.scenarioId}`}/records`;
      const query = `id=${encodeURIComponent(recordId)}`;
      // The kind is a path segment but the record id is a query value, so an id containing `/` is
      // sent as `%2F` and adds no path level.
      return send(`${records}/${verbatimPathSegment(recordKind)}?${query}`, { signal });
    },
    commitStudioScenario: async (ref: StudioScenarioRef, body: unknown, signal?: AbortSignal) =>
      sendJson(
        "POST",
        studio(ref) + requestPath`/scenarios/${ref.scenarioId}/commit`,
        body,
        signal,
      ),
  };
}
