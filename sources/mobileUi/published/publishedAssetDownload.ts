/*
 * Fetches one release asset and hands its bytes on only after they match the size and digest that
 * the release states. The transport is a replaceable function: one variant wraps a given `fetch`,
 * the other uses the global `fetch` and reports progress. Both read the body through the same
 * bounded reader, while the origin and digest checks sit in the shared caller.
 */
import { abortError } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";
import type { MobileUiDownloadMeter } from "../mobileUiDownload";
import {
  assertPackageOrigin,
  assertPinned,
  assertResponseOrigin,
  notDownloaded,
} from "./publishedFeed";
import { MAX_MOBILE_UI_ASSET_BYTES, type MobileUiReleaseAsset } from "./publishedFeedDocuments";

export interface DownloadOptions {
  readonly signal?: AbortSignal | undefined;
  /** `totalBytes` is 0 if unknown. */
  readonly onProgress: (loadedBytes: number, totalBytes: number) => void;
}

export interface DownloadedObject {
  readonly ok: boolean;
  /** The final URL after redirects; empty if the HTTP client does not report it. */
  readonly url: string;
  readonly bytes: Uint8Array;
}

/**
 * An implementation may resolve with `ok` false for an HTTP error or reject; `downloadAsset` fails
 * in both cases.
 */
export type Download = (url: string, options: DownloadOptions) => Promise<DownloadedObject>;

const ACCEPT = { accept: "application/octet-stream" };

/** Downloads an asset and verifies its size and digest against the release. */
export async function downloadAsset(
  download: Download,
  url: string,
  asset: MobileUiReleaseAsset,
  transfer: MobileUiDownloadMeter | undefined,
): Promise<Uint8Array> {
  assertPackageOrigin(url);
  // Refuses an oversized asset before any request is made.
  if (asset.sizeBytes > MAX_MOBILE_UI_ASSET_BYTES) {
    throw new Error("The published mobile UI object bounds are invalid.");
  }
  const object = await download(url, {
    signal: transfer?.signal,
    onProgress(loaded, total) {
      // With compression, the announced total differs from the asset's size, so scale the progress.
      const received = total > 0 ? (loaded / total) * asset.sizeBytes : loaded;
      // With 1000 bytes expected, 100 of 400 announced bytes count as 250. The cap is needed
      // because decompressed bytes can outnumber the announced ones, which would push the result
      // above the asset's size.
      transfer?.onAssetBytes(asset.sha256, Math.min(asset.sizeBytes, received));
    },
  });
  if (!object.ok) throw notDownloaded();
  if (object.url) assertResponseOrigin(object.url);
  await assertPinned(object.bytes, asset);
  // Marks the asset as complete even if the transport reported no progress, and only once the
  // digest has matched.
  transfer?.onAssetBytes(asset.sha256, asset.sizeBytes);
  return object.bytes;
}

/** Adapts a `fetch` function into a download that reports no progress. */
export function downloadThrough(fetchImpl: FetchFunction): Download {
  return async (url, { signal }) => {
    const response = await fetchImpl(url, {
      headers: ACCEPT,
      cache: "no-store",
      redirect: "error",
      signal: signal ?? null,
    });
    return readObject(response);
  };
}

export const downloadWithProgress: Download = async (url, { signal, onProgress }) => {
  // Ends before the request, so a download that is already cancelled causes no traffic.
  if (signal?.aborted) throw downloadCancelled();
  try {
    const response = await fetch(url, { headers: ACCEPT, signal: signal ?? null });
    // A missing header gives 0 and an unreadable one gives NaN, which also becomes 0, the value
    // for an unknown total.
    const total = Number(response.headers.get("content-length")) || 0;
    return await readObject(response, (loaded) => onProgress(loaded, total));
  } catch {
    // The signal, not the caught error, decides between the two outcomes, so a failure of any kind
    // after a cancel counts as the cancel.
    throw signal?.aborted ? downloadCancelled() : notDownloaded();
  }
};

export function downloadCancelled(): Error {
  return abortError("The mobile app download was cancelled.");
}

async function readObject(
  response: Response,
  onReceived?: (received: number) => void,
): Promise<DownloadedObject> {
  const { ok, url } = response;
  // The body of a failed response is not read.
  if (!ok) return { ok, url, bytes: new Uint8Array() };
  const bytes = await readBoundedBytes(response, MAX_MOBILE_UI_ASSET_BYTES, { onReceived });
  if (!bytes) throw notDownloaded();
  return { ok, url, bytes };
}
