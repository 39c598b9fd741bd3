/*
 * Answers the update engine's requests for a manifest or an asset from one published release. Each
 * request passes a path check and a method check, then goes to the manifest or the asset branch,
 * and both share one feed load. The manifest is sent as the exact bytes that were signed. Assets
 * are downloaded on demand and verified whole before any part is returned. Failures in either
 * branch end as JSON error responses, not as rejections.
 */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { lookUp } from "@zanvo/zoda/lib/records";
import {
  ENGINE_HEADERS,
  MANIFEST_MEDIA_TYPE,
  UPDATE_PROTOCOL_VERSION,
} from "@zanvo/zoda/platform/updates/updateProtocol";
import type { MobileUiDownloadMeter } from "../mobileUiDownload";
import {
  ASSET_PATH,
  MOBILE_UPDATES_PATH_PREFIX,
  type MobileUpdateBridgeRequest,
  type MobileUpdateResponse,
  validatedBackendPath,
} from "../mobileUpdateRoute";
import { isRuntimeVersion, isSameUpdate, isWholeNumber } from "../valueForms";
import {
  type Download,
  downloadAsset,
  downloadThrough,
  downloadWithProgress,
} from "./publishedAssetDownload";
import {
  loadPublishedMobileUiFeed,
  type PublishedMobileUiFeedOptions,
  type PublishedMobileUiFeedSnapshot,
  releaseUrl,
} from "./publishedFeed";
import type { MobileUiReleaseAsset } from "./publishedFeedDocuments";

export interface PublishedBridgeHandlerOptions extends PublishedMobileUiFeedOptions {
  /**
   * Takes precedence over `fetchImpl` for assets; the feed documents still go through `fetchImpl`
   * or the global `fetch`.
   */
  readonly downloadImpl?: Download | undefined;
  readonly transfer?: MobileUiDownloadMeter | undefined;
}

/** Never rejects: every failure becomes an error response for the engine. */
export type PublishedBridgeHandler = (
  request: MobileUpdateBridgeRequest,
) => Promise<MobileUpdateResponse>;

/** Serves one published release to the update engine. Without a snapshot it loads the feed itself, once. */
export function createPublishedMobileUiBridgeHandler(
  options: PublishedBridgeHandlerOptions,
  snapshot?: PublishedMobileUiFeedSnapshot,
): PublishedBridgeHandler {
  // Passing `fetchImpl` selects the transport without progress, so a meter then moves only when an
  // asset is complete.
  const download =
    options.downloadImpl ??
    (options.fetchImpl ? downloadThrough(options.fetchImpl) : downloadWithProgress);
  let feed = snapshot && Promise.resolve(snapshot);
  const loadFeed = (): Promise<PublishedMobileUiFeedSnapshot> => {
    // Stores the promise, not its result, so that requests arriving together share one load. A
    // rejected promise is kept as well: after a failed load this handler goes on answering 503.
    feed ??= loadPublishedMobileUiFeed(options);
    return feed;
  };

  async function serveManifest(request: MobileUpdateBridgeRequest): Promise<MobileUpdateResponse> {
    // Comes before the load, so a request with the wrong headers costs no download.
    assertEngineRequest(request, options);
    const { pointer, descriptor, manifestBytes } = await loadFeed();
    const headers = {
      "cache-control": "private, max-age=0, no-store",
      "content-type": MANIFEST_MEDIA_TYPE,
      [ENGINE_HEADERS.manifestFilters]: `desktopversion="${pointer.desktopVersion}"`,
      [ENGINE_HEADERS.protocolVersion]: UPDATE_PROTOCOL_VERSION,
      [ENGINE_HEADERS.structuredFieldValuesVersion]: "0",
      [ENGINE_HEADERS.signature]: descriptor.manifestSignature,
      etag: `"${pointer.manifest.sha256}"`,
    };
    // The engine already runs this release, so it gets the headers without a body.
    if (isSameUpdate(headerOf(request, ENGINE_HEADERS.currentUpdateId), pointer.updateId)) {
      return { status: 204, headers, body: null };
    }
    return { status: 200, headers, body: request.method === "GET" ? manifestBytes : null };
  }

  async function serveAsset(
    request: MobileUpdateBridgeRequest,
    path: string,
  ): Promise<MobileUpdateResponse> {
    // A path of another form leaves `runtimeVersion` undefined, which the next check turns into a
    // 404.
    const [, runtimeVersion, digest = ""] = ASSET_PATH.exec(path) ?? [];
    if (!isRuntimeVersion(runtimeVersion) || runtimeVersion !== options.runtimeVersion) {
      return errorResponse(404, "mobile_update_asset_not_found");
    }
    const { pointer, assets } = await loadFeed();
    const asset = lookUp(assets, digest);
    // The record must agree with the key it was found under. An absent asset fails the first
    // comparison, since undefined never equals the digest string.
    if (asset?.sha256 !== digest || asset.objectKey !== `assets/${digest}`) {
      return errorResponse(404, "mobile_update_asset_not_found");
    }
    const headers = assetHeaders(asset);
    // Size and type come from the release, so HEAD needs no download of the asset.
    if (request.method === "HEAD") return { status: 200, headers, body: null };
    const url = releaseUrl(pointer.runtimeVersion, pointer.updateId, asset.objectKey);
    // A range request downloads the whole asset too, because the digest covers all its bytes and a
    // part could not be verified.
    const bytes = await downloadAsset(download, url, asset, options.transfer);
    const range = headerOf(request, "range");
    return range ? serveRange(bytes, range, headers) : { status: 200, headers, body: bytes };
  }

  return async (request) => {
    let path: string;
    try {
      // The base address only makes the path parseable and is not contacted. Taking `pathname`
      // drops the query.
      path = new URL(validatedBackendPath(request.pathAndQuery), "http://127.0.0.1").pathname;
    } catch {
      return errorResponse(400, "invalid_mobile_update_path");
    }
    if (request.method !== "GET" && request.method !== "HEAD") {
      return errorResponse(405, "method_not_allowed");
    }
    if (path === MOBILE_UPDATES_PATH_PREFIX) {
      // `serveManifest` is async, so even the error thrown by its header check arrives here as a
      // rejection and becomes a 503.
      return serveManifest(request).catch(() =>
        errorResponse(503, "published_mobile_ui_unavailable"),
      );
    }
    return serveAsset(request, path).catch(() =>
      errorResponse(503, "published_mobile_ui_asset_unavailable"),
    );
  };
}

/** Parses a Range header into inclusive offsets; null unless it is a single satisfiable range. */
export function parseSingleRange(
  header: string,
  length: number,
): { readonly start: number; readonly end: number } | null {
  // A header of another form yields two empty strings, just like "bytes=-", and both are refused
  // by the next line.
  const [, first = "", last = ""] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? [];
  if (!first && !last) return null;
  // Tests the text, not the number: in "bytes=0-99" the first part is "0", a non-empty string, so
  // this is not a suffix.
  const isSuffix = !first;
  // "bytes=-0" asks for no bytes at all and cannot be satisfied.
  if (isSuffix && !isWholeNumber(Number(last), 1)) return null;
  // For 1000 bytes, "-100" starts at 900, and "-5000" would start below zero and is raised to 0.
  const start = isSuffix ? Math.max(0, length - Number(last)) : Number(first);
  const end = isSuffix || !last ? length - 1 : Number(last);
  // The pattern allows any number of digits, so values too large to be exact must be refused. With
  // empty content no start is below the length, so the result is null.
  const exists = Number.isSafeInteger(start) && Number.isSafeInteger(end) && start < length;
  // The order is checked before the end is clipped: "0-5000" of 1000 bytes becomes 0 to 999, while
  // "5-3" is refused.
  return exists && end >= start ? { start, end: Math.min(end, length - 1) } : null;
}

function serveRange(
  bytes: Uint8Array,
  header: string,
  headers: Readonly<Record<string, string>>,
): MobileUpdateResponse {
  const range = parseSingleRange(header, bytes.length);
  if (!range) {
    return {
      status: 416,
      headers: { ...headers, "content-range": `bytes */${bytes.length}` },
      body: null,
    };
  }
  // `subarray` excludes its end, hence the added 1: offsets 900 to 999 become `subarray(900,
  // 1000)`. The slice is a view of the same memory, not a copy.
  const slice = bytes.subarray(range.start, range.end + 1);
  return {
    status: 206,
    headers: {
      ...headers,
      "content-length": String(slice.length),
      "content-range": `bytes ${range.start}-${range.end}/${bytes.length}`,
    },
    body: slice,
  };
}

/**
 * A missing header is undefined and fails the comparison like a wrong one. The caller turns the
 * error into a 503.
 */
function assertEngineRequest(
  request: MobileUpdateBridgeRequest,
  { runtimeVersion, channel }: PublishedMobileUiFeedOptions,
): void {
  const isOurs =
    headerOf(request, ENGINE_HEADERS.platform) === "android" &&
    headerOf(request, ENGINE_HEADERS.protocolVersion) === UPDATE_PROTOCOL_VERSION &&
    headerOf(request, ENGINE_HEADERS.runtimeVersion) === runtimeVersion &&
    headerOf(request, ENGINE_HEADERS.channelName) === channel;
  if (!isOurs) throw new Error("The update request is for another phone or channel.");
}

/**
 * Long caching suits these responses because the path contains the digest: other content would
 * have another address.
 */
function assetHeaders(asset: MobileUiReleaseAsset): Record<string, string> {
  return {
    "accept-ranges": "bytes",
    "cache-control": "public, max-age=31536000, immutable",
    "content-length": String(asset.sizeBytes),
    "content-type": asset.contentType,
    etag: `"${asset.sha256}"`,
    "x-content-type-options": "nosniff",
  };
}

/**
 * Only the header's own name is lower-cased, so `name` must be given in lower case. A value that
 * is not a string counts as absent.
 */
function headerOf({ headers }: MobileUpdateBridgeRequest, name: string): string | undefined {
  const value = Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1];
  return typeof value === "string" ? value : undefined;
}

function errorResponse(status: number, code: string): MobileUpdateResponse {
  return {
    status,
    headers: { "cache-control": "no-store", "content-type": "application/json" },
    body: encodeUtf8(JSON.stringify({ error: code })),
  };
}
