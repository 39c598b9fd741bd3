// Loads a release from the public mobile UI feed and verifies each document's size and digest.

import { decodeUtf8 } from "@zanvo/zoda/lib/bytes";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { readBoundedBytes } from "@zanvo/zoda/lib/responseBody";
import { buildSettings } from "@zanvo/zoda/platform/buildSettings";
import { sha256Hex } from "@zanvo/zoda/platform/crypto";
import { MANIFEST_MEDIA_TYPE } from "@zanvo/zoda/platform/updates/updateProtocol";
import {
  isChannel,
  isDigest,
  isRuntimeVersion,
  isSameUpdate,
  isUpdateId,
  isWholeNumber,
} from "../valueForms";
import {
  assertDescriptor,
  assertManifest,
  assertPointer,
  type FeedPin,
  MAX_DOCUMENT_BYTES,
  type MobileUiFeedPointer,
  type MobileUiReleaseAsset,
  type MobileUiReleaseDescriptor,
} from "./publishedFeedDocuments";

/** The only origin that published releases may come from. */
export const MOBILE_UI_PACKAGES_ORIGIN = new URL(buildSettings.packagesOrigin).origin;

/**
 * Bounds both the size that a reference may state and the download itself.
 */
const MAX_CANDIDATE_POINTER_BYTES = 65_536;
const DOCUMENT_ACCEPT = `application/json, ${MANIFEST_MEDIA_TYPE}, application/octet-stream`;

/** Pins the feed pointer of one release. */
export type CandidateFeedReference = FeedPin;

export interface PublishedMobileUiFeedOptions {
  readonly runtimeVersion: string;
  readonly channel: string;
  /** Selects this release instead of the current stable one. Requires `expectedUpdateId`. */
  readonly candidateFeedReference?: CandidateFeedReference | undefined;
  /**
   * Without a candidate reference this only checks that the stable release is the expected one.
   */
  readonly expectedUpdateId?: string | undefined;
  readonly fetchImpl?: FetchFunction | undefined;
}

/** A published release whose descriptor and manifest match the digests in its feed pointer. */
export interface PublishedMobileUiFeedSnapshot {
  readonly pointer: MobileUiFeedPointer;
  readonly descriptor: MobileUiReleaseDescriptor;
  /** Exactly as published, since the signature is over these bytes. */
  readonly manifestBytes: Uint8Array<ArrayBuffer>;
  /**
   * Parsed from `manifestBytes` for reading. Serialising it again could give different bytes,
   * which the signature would not fit.
   */
  readonly manifest: UnknownRecord;
  readonly assets: Readonly<Record<string, MobileUiReleaseAsset>>;
}

/**
 * Follows a chain of documents. The pointer comes first and pins the descriptor and the manifest
 * by size and digest. Each document is checked before the next is requested, so a refusal stops
 * further downloads. Rejects on the first failure and never returns a partial snapshot.
 */
export async function loadPublishedMobileUiFeed(
  options: PublishedMobileUiFeedOptions,
): Promise<PublishedMobileUiFeedSnapshot> {
  const { runtimeVersion, channel, expectedUpdateId, fetchImpl = fetch } = options;
  // The form is checked before the value enters an address. A runtime of ".." would survive
  // `encodeURIComponent` and change the path.
  if (!isRuntimeVersion(runtimeVersion)) {
    throw new Error("The Android mobile UI runtime is invalid.");
  }
  if (!isChannel(channel)) throw new Error("The mobile UI channel is invalid.");

  const pointer = readJson(
    await fetchPointer(options, fetchImpl),
    "The public mobile UI feed is invalid.",
  );
  // Narrows the parsed value from unknown, so the pointer's fields may be used only after this
  // call.
  assertPointer(pointer, { channel, runtimeVersion });
  if (expectedUpdateId !== undefined && !isSameUpdate(pointer.updateId, expectedUpdateId)) {
    throw new Error("The mobile UI feed does not match the expected update identity.");
  }

  // The address is fully determined by the release's identity. Requiring equality keeps a pointer
  // from naming an object elsewhere, even on the same origin.
  if (pointer.descriptor.url !== expectedDescriptorUrl(pointer)) {
    throw new Error("The mobile UI feed descriptor URL is invalid.");
  }
  const descriptor = readJson(
    await fetchExpectedBytes(fetchImpl, pointer.descriptor, MAX_DOCUMENT_BYTES),
    "The mobile UI release descriptor is invalid.",
  );
  // Must precede the manifest steps, since the manifest is later compared with this descriptor.
  assertDescriptor(descriptor, pointer);

  if (pointer.manifest.url !== expectedManifestUrl(pointer)) {
    throw new Error("The mobile UI manifest URL is invalid.");
  }
  const manifestBytes = await fetchExpectedBytes(fetchImpl, pointer.manifest, MAX_DOCUMENT_BYTES);
  const invalidManifest = "The signed mobile UI manifest is invalid.";
  const manifest = readJson(manifestBytes, invalidManifest);
  // Valid JSON can also be a plain string or null, which has no fields to check.
  if (!isRecord(manifest)) throw new Error(invalidManifest);
  assertManifest(manifest, pointer, descriptor);

  return { pointer, descriptor, manifestBytes, manifest, assets: descriptor.assets };
}

export function assertCandidateFeedReference(
  reference: unknown,
  runtimeVersion: string,
  expectedUpdateId: string,
): asserts reference is CandidateFeedReference {
  if (!isCandidateFeedReference(reference, runtimeVersion, expectedUpdateId)) {
    throw new Error("The pinned candidate mobile UI feed reference is invalid.");
  }
}

/**
 * The address is rebuilt from the runtime and the update id, so a reference to another release's
 * pointer fails even if its digest and size are well formed.
 */
export function isCandidateFeedReference(
  reference: unknown,
  runtimeVersion: string,
  expectedUpdateId: string,
): reference is CandidateFeedReference {
  return (
    isRecord(reference) &&
    reference.url === releaseUrl(runtimeVersion, expectedUpdateId, "feed.json") &&
    isDigest(reference.sha256) &&
    isWholeNumber(reference.sizeBytes, 1, MAX_CANDIDATE_POINTER_BYTES)
  );
}

export function expectedDescriptorUrl(pointer: ReleaseIdentity): string {
  return releaseUrl(pointer.runtimeVersion, pointer.updateId, "release.json");
}

export function expectedManifestUrl(pointer: ReleaseIdentity): string {
  return releaseUrl(pointer.runtimeVersion, pointer.updateId, "manifest.json");
}

type ReleaseIdentity = Pick<MobileUiFeedPointer, "runtimeVersion" | "updateId">;

/** The address of one of a release's immutable objects. */
export function releaseUrl(runtimeVersion: string, updateId: string, objectKey: string): string {
  // Encoding turns a slash inside either part into "%2F", so neither can add a path segment.
  // `objectKey` is inserted as it is, because keys such as "assets/" plus a digest need their
  // slash.
  const release = `${encodeURIComponent(runtimeVersion)}/${encodeURIComponent(updateId)}`;
  return `${MOBILE_UI_PACKAGES_ORIGIN}/zanvo-zoda/mobile-ui/${release}/${objectKey}`;
}

/**
 * Checks where the bytes come from and how many there are, but not their content. Callers that
 * know a digest use `fetchExpectedBytes`.
 */
export async function fetchBytes(
  fetchImpl: FetchFunction,
  url: string,
  maximumBytes: number,
): Promise<Uint8Array<ArrayBuffer>> {
  assertPackageOrigin(url);
  const response = await fetchImpl(url, {
    headers: { accept: DOCUMENT_ACCEPT },
    cache: "no-store",
    redirect: "error",
  });
  if (!response.ok) throw notDownloaded();
  // Some clients leave the final address empty, and then there is nothing to compare. The origin
  // is checked first so that a redirect to another host gets its own message.
  if (response.url) {
    assertResponseOrigin(response.url);
    // The phone's `fetch` follows redirects even with `redirect: "error"`.
    if (new URL(response.url).href !== new URL(url).href) throw notDownloaded();
  }
  // The limit applies while reading, so an endless body is cut off instead of filling memory.
  const bytes = await readBoundedBytes(response, maximumBytes);
  if (!bytes) throw new Error("The published mobile UI object exceeds the allowed size.");
  return bytes;
}

export async function fetchExpectedBytes(
  fetchImpl: FetchFunction,
  pin: FeedPin,
  maximumBytes: number,
): Promise<Uint8Array<ArrayBuffer>> {
  // Checks the pin itself before any request: a size of 0, a size above the limit or a malformed
  // digest is refused.
  if (!isDigest(pin.sha256) || !isWholeNumber(pin.sizeBytes, 1, maximumBytes)) {
    throw new Error("The published mobile UI object bounds are invalid.");
  }
  const bytes = await fetchBytes(fetchImpl, pin.url, maximumBytes);
  await assertPinned(bytes, pin);
  return bytes;
}

export async function assertPinned(
  bytes: Uint8Array,
  pin: Pick<FeedPin, "sha256" | "sizeBytes">,
): Promise<void> {
  // The length is compared first, so bytes of the wrong size are refused without being hashed.
  if (bytes.length !== pin.sizeBytes || (await sha256Hex(bytes)) !== pin.sha256) {
    throw new Error("The published mobile UI object failed its digest or size check.");
  }
}

export function assertPackageOrigin(address: string): void {
  const url = URL.canParse(address) ? new URL(address) : null;
  // An address that cannot be parsed gives null and fails the origin comparison. User name,
  // password and fragment are not part of an origin, so they need their own tests.
  if (url?.origin !== MOBILE_UI_PACKAGES_ORIGIN || url.username || url.password || url.hash) {
    throw new Error("The mobile UI object is outside the pinned package origin.");
  }
}

/**
 * Separates an unreadable address from one on another origin, so that the message names the cause.
 */
export function assertResponseOrigin(address: string): void {
  if (!URL.canParse(address)) throw new Error("The mobile UI object response URL is invalid.");
  if (new URL(address).origin !== MOBILE_UI_PACKAGES_ORIGIN) {
    throw new Error("The mobile UI object redirected outside the package origin.");
  }
}

export function notDownloaded(): Error {
  return new Error("The published mobile UI object could not be downloaded.");
}

/**
 * Picks between the stable pointer of a runtime and one pinned by the caller. The stable one can
 * change, so no digest is known for it and only its size is bounded; a pinned one must also match
 * its digest.
 */
async function fetchPointer(
  { runtimeVersion, candidateFeedReference, expectedUpdateId }: PublishedMobileUiFeedOptions,
  fetchImpl: FetchFunction,
): Promise<Uint8Array> {
  if (!candidateFeedReference) {
    const stable = `${MOBILE_UI_PACKAGES_ORIGIN}/releases/mobile-ui/stable/${encodeURIComponent(runtimeVersion)}.json`;
    return fetchBytes(fetchImpl, stable, MAX_DOCUMENT_BYTES);
  }
  if (!isUpdateId(expectedUpdateId)) {
    throw new Error("The pinned candidate feed has no valid expected update identity.");
  }
  // Ties the reference to the expected id before the download, so a mismatch costs no request.
  assertCandidateFeedReference(candidateFeedReference, runtimeVersion, expectedUpdateId);
  return fetchExpectedBytes(fetchImpl, candidateFeedReference, MAX_CANDIDATE_POINTER_BYTES);
}

/**
 * Bytes that do not decode are parsed as empty text, which is not valid JSON, and so fail like any
 * broken document. JSON null gets through, which is why callers check the shape afterwards.
 */
function readJson(bytes: Uint8Array, failure: string): unknown {
  const document = parseJson(decodeUtf8(bytes) ?? "");
  if (document === undefined) throw new Error(failure);
  return document;
}
