/*
 * Answers the update engine's requests with responses fetched from the paired computer through the
 * account session. The manifest is fetched once per handler and then repeated from memory. A
 * complete asset is collected in parts when a download meter is present, and other requests are
 * passed on as they are. Every response is buffered under a size limit, and cancellation is
 * checked before a request and around each part.
 */
import type { NativeAccountSessionAgent } from "@zanvo/zoda/authV3/session/sessionAgent";
import { joinBytes } from "@zanvo/zoda/lib/bytes";
import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";
import { ENGINE_HEADER_PREFIX } from "@zanvo/zoda/platform/updates/updateProtocol";
import type { MobileUiDownloadMeter } from "../mobileUiDownload";
import {
  ASSET_PATH,
  MOBILE_UPDATES_PATH_PREFIX,
  type MobileUpdateBridgeRequest,
  type MobileUpdateResponse,
} from "../mobileUpdateRoute";
import { downloadCancelled } from "../published/publishedAssetDownload";
import { MAX_MOBILE_UI_ASSET_BYTES } from "../published/publishedFeedDocuments";
import { isWholeNumber } from "../valueForms";

export type PairedBridgeAgent = Pick<NativeAccountSessionAgent, "authorizedFetch">;

const PAIRED_ASSET_PART_BYTES = 1_048_576;
const INVALID_PART = "The paired computer returned an invalid mobile app part.";
const ASSET_SIZE_HEADER = "x-zanvo-asset-size";

/**
 * Forwarded in addition to the engine's protocol headers. The endpoint token stays on the phone.
 */
const REQUEST_HEADERS = ["accept", "if-none-match", "range"];

/** Passes the update engine's requests on to the paired computer. */
export function createPairedBridgeHandler(
  agent: PairedBridgeAgent,
  transfer?: MobileUiDownloadMeter,
): (request: MobileUpdateBridgeRequest, path: string) => Promise<MobileUpdateResponse> {
  // Lives as long as the handler, so a new bridge starts with a fresh manifest. A fetch that fails
  // is not stored, and the next request tries again.
  let offer: MobileUpdateResponse | undefined;
  return async (request, path) => {
    throwIfCancelled(transfer);
    const { method } = request;
    const headers = forwardedRequestHeaders(request.headers);
    const fetchPath = (address: string): Promise<Response> =>
      agent.authorizedFetch(address, {
        method,
        headers,
        cache: "no-store",
        signal: transfer?.signal ?? null,
      });
    if (path === MOBILE_UPDATES_PATH_PREFIX && method === "GET") {
      // The engine requests the manifest again to download; it must get the one that we checked.
      offer ??= await bufferResponse(await fetchPath(path));
      return offer;
    }
    const assetKey = ASSET_PATH.exec(path)?.[2];
    // Parts are requested by query, so a request that already has a range is passed on unsplit.
    // Without a meter there is no progress to report, and the asset is fetched in one piece.
    if (transfer && assetKey && method === "GET" && headers.range === undefined) {
      return fetchPairedAssetInParts(assetKey, path, fetchPath, transfer);
    }
    return bufferResponse(await fetchPath(path));
  };
}

/**
 * Fetches an asset in parts, because a large one would block the tunnel without reporting progress.
 * A computer that does not support parts returns the whole asset to the first request.
 */
export async function fetchPairedAssetInParts(
  assetKey: string,
  assetPath: string,
  fetchPath: (path: string) => Promise<Response>,
  transfer: MobileUiDownloadMeter,
): Promise<MobileUpdateResponse> {
  const parts: Uint8Array[] = [];
  let offset = 0;
  // Set by the first part and then fixed; each later part must announce the same size.
  let size: number | undefined;
  for (;;) {
    throwIfCancelled(transfer);
    const response = await fetchPath(
      `${assetPath}?offset=${offset}&length=${PAIRED_ASSET_PART_BYTES}`,
    );
    throwIfCancelled(transfer);
    const buffered = await bufferResponse(response);
    // An error status goes back to the engine unchanged, and any parts collected so far are
    // dropped.
    if (buffered.status !== 200) return buffered;
    const part = buffered.body;
    const announced = buffered.headers[ASSET_SIZE_HEADER];
    // Only the first response may lack the size header. Later on, a missing header gives NaN and
    // is refused below.
    if (offset === 0 && announced === undefined) {
      transfer.onAssetBytes(assetKey, part.length);
      return buffered;
    }
    size ??= Number(announced);
    // Each part must have exactly the expected length. For 2,500,000 bytes the third starts at
    // 2,097,152 and must have 402,848. A size of at least 1 also means that no accepted part is
    // empty, so the loop always advances.
    if (
      !isWholeNumber(size, 1, MAX_MOBILE_UI_ASSET_BYTES) ||
      Number(announced) !== size ||
      part.length !== Math.min(PAIRED_ASSET_PART_BYTES, size - offset)
    ) {
      throw new Error(INVALID_PART);
    }
    parts.push(part);
    offset += part.length;
    // Reports the running total for this asset, not the length of the last part.
    transfer.onAssetBytes(assetKey, offset);
    if (offset === size) {
      const contentType = buffered.headers["content-type"] ?? "application/octet-stream";
      // The headers are built anew because those of the last part describe that part and not the
      // joined asset.
      return {
        status: 200,
        headers: { "content-type": contentType, "content-length": String(size) },
        body: joinBytes(parts),
      };
    }
  }
}

async function bufferResponse(
  response: Response,
): Promise<MobileUpdateResponse & { body: Uint8Array }> {
  const headers: Record<string, string> = {};
  response.headers.forEach((value, name) => {
    headers[name.toLowerCase()] = value;
  });
  const body = await readBoundedBytes(response, MAX_MOBILE_UI_ASSET_BYTES);
  // No bytes come back for a body over the limit, so nothing oversized reaches the engine.
  if (!body) throw new Error(INVALID_PART);
  return { status: response.status, headers, body };
}

function forwardedRequestHeaders(
  headers: Readonly<Record<string, unknown>>,
): Record<string, string> {
  const forwarded: Record<string, string> = {};
  for (const [givenName, value] of Object.entries(headers)) {
    const name = givenName.toLowerCase();
    const isWanted = REQUEST_HEADERS.includes(name) || name.startsWith(ENGINE_HEADER_PREFIX);
    // Values with line breaks are left out, since they could not be sent as a single header. All
    // other unlisted headers stay behind as well.
    if (isWanted && typeof value === "string" && !/[\r\n]/.test(value)) forwarded[name] = value;
  }
  return forwarded;
}

function throwIfCancelled(transfer: MobileUiDownloadMeter | undefined): void {
  // Without a meter or a signal there is nothing to cancel, and the request goes ahead.
  if (transfer?.signal?.aborted) throw downloadCancelled();
}
