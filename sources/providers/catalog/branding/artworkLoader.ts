/** Loads a family's artwork files. Nothing is returned before its address, type, size and digest pass. */
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { decodeAnyBase64, decodeUtf8, encodeBase64 } from "@zanvo/zoda/lib/bytes";
import { lookUp } from "@zanvo/zoda/lib/records";
import { readBytesWithin } from "@zanvo/zoda/lib/responseBody";
import { sha256Hex } from "@zanvo/zoda/platform/crypto";
import { discardResponseBody, requestOk } from "@zanvo/zoda/server/requests";
import type { ProviderBrandAsset } from "../catalogTypes";
import { BUILTIN_PACKAGE_ID, isAssetDigest } from "../identifiers";

export { sha256Hex, sha256HexPure } from "@zanvo/zoda/platform/crypto";

const SVG = "image/svg+xml";
const MAXIMUM_BYTES = { "image/png": 1_048_576, [SVG]: 262_144 };
const ASSET_ROUTE = "/v1/llm/provider-family-assets/";
const DIGEST_PREFIX = "sha256:";
const INLINE_PREFIX = /^data:(image\/png|image\/svg\+xml);base64,/i;
const RETRY_AFTER_FAILURE_MS = 60_000;

const loads = new Map<string, Promise<string>>();
const hostNumbers = new WeakMap<object, number>();
let lastHostNumber = 0;

/** Names the current host and account; each scope fetches and verifies its own copy of a file. */
export function currentArtworkScope(): string {
  const host = getOptionalDefaultZanvoZodaHost();
  if (!host) return "no-host";
  if (!hostNumbers.has(host)) {
    lastHostNumber += 1;
    hostNumbers.set(host, lastHostNumber);
  }
  return `${hostNumbers.get(host)}:${host.ui?.accountSession?.accountId ?? "no-account"}`;
}

/** Resolves with the text of an SVG, or with a data address for a PNG. `packageId` declared the file. */
export async function loadVerifiedArtwork(
  packageId: string,
  file: ProviderBrandAsset,
  scope: string,
): Promise<string> {
  if (!isAssetDigest(file.digest)) throw new Error("Invalid provider branding digest.");
  const maximum = lookUp(MAXIMUM_BYTES, file.mediaType);
  if (maximum === undefined) throw new Error("Unsupported provider branding media type.");

  const key = [scope, file.digest, file.mediaType].join("|");
  const cached = loads.get(key);
  if (cached) return cached;
  const load = readAndVerify(packageId, file, maximum);
  loads.set(key, load);
  // A failure is remembered for a while, so that a list of marks does not repeat the request.
  load.catch(() => setTimeout(() => loads.delete(key), RETRY_AFTER_FAILURE_MS));
  return load;
}

async function readAndVerify(
  packageId: string,
  file: ProviderBrandAsset,
  maximum: number,
): Promise<string> {
  const bytes = INLINE_PREFIX.test(file.url)
    ? inlineDataBytes(packageId, file, maximum)
    : await download(file, maximum);
  if (bytes.length === 0 || bytes.length > maximum)
    throw new Error("Provider branding bytes are empty or too large.");
  if (DIGEST_PREFIX + (await sha256Hex(bytes)) !== file.digest) {
    throw new Error("Provider branding bytes failed digest verification.");
  }
  if (file.mediaType !== SVG) return `data:${file.mediaType};base64,${encodeBase64(bytes)}`;
  const text = decodeUtf8(bytes);
  if (text === null) throw new Error("Provider branding SVG is not valid UTF-8.");
  return text.replace(/^\uFEFF/, "");
}

function inlineDataBytes(
  packageId: string,
  { url, mediaType }: ProviderBrandAsset,
  maximum: number,
): Uint8Array {
  if (packageId !== BUILTIN_PACKAGE_ID)
    throw new Error("Only host built-ins may supply inline provider artwork.");
  const [prefix = "", inlineType = ""] = INLINE_PREFIX.exec(url) ?? [];
  const base64 = url.slice(prefix.length);
  const wellFormed =
    inlineType.toLowerCase() === mediaType &&
    base64.length <= Math.ceil((maximum * 4) / 3) &&
    /^[A-Za-z0-9+/=]+$/.test(base64);
  const bytes = wellFormed ? decodeAnyBase64(base64) : null;
  if (!bytes) throw new Error("Inline provider branding data is malformed or too large.");
  return bytes;
}

async function download(
  { url, digest, mediaType }: ProviderBrandAsset,
  maximum: number,
): Promise<Uint8Array> {
  // The request carries the account's credentials, so the catalog must not choose its address.
  if (url !== ASSET_ROUTE + digest.slice(DIGEST_PREFIX.length)) {
    throw new Error("Provider branding URL is outside the authenticated asset route.");
  }
  const response = await requestOk(url);
  const refusal = refusalOf(response, mediaType);
  if (refusal) {
    void discardResponseBody(response);
    throw new Error(refusal);
  }
  const bytes = await readBytesWithin(response, maximum);
  if (!bytes) throw new Error("Provider branding response exceeded the size limit.");
  return bytes;
}

function refusalOf({ ok, status, headers, body }: Response, mediaType: string): string | null {
  if (!ok) return `Provider branding asset request failed (${status}).`;
  if (headers.get("content-type")?.split(";")[0]?.trim().toLowerCase() !== mediaType) {
    return "Provider branding response media type did not match its declaration.";
  }
  // Without a stream the body can only be read whole, so its declared length has to be usable.
  const declaredLength = Number(headers.get("content-length"));
  if (!body && !(Number.isFinite(declaredLength) && declaredLength >= 0)) {
    return "Provider branding response cannot be safely bounded.";
  }
  return null;
}
