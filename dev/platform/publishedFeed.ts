/*
 * Builds the documents of one release from the inside out and serves them from memory. The
 * manifest comes first, then the descriptor that pins and signs it, then the pointer that pins
 * both. That order is fixed, because each pin is the digest and size of bytes that must already be
 * final. After creation only the spoiled kind changes: spoil sets it and fetch reads it on every
 * request.
 */
import { digestOf, type MobileUiRelease, toBytes, withChangedByte } from "./mobileUiRelease";
import type { Service } from "./serve";

export const FEED_OBJECTS = ["pointer", "descriptor", "manifest", "asset"] as const;
export type FeedObject = (typeof FEED_OBJECTS)[number];

export interface PublishedFeed extends Service {
  /** Pins the release's own pointer, as a device's acceptance command does. */
  readonly candidate: { readonly url: string; readonly sha256: string; readonly sizeBytes: number };
  /** Serves that object with one corrupted byte from now on; null restores all objects. */
  spoil(object: FeedObject | null): void;
}

export interface PublishedFeedOptions {
  readonly release: MobileUiRelease;
  /** Where clients find the published packages. */
  readonly packagesOrigin: string;
  /** Overrides for a document's fields. The digests and the signature still match. */
  readonly altered?: Partial<Record<"pointer" | "descriptor" | "manifest", object>>;
}

/** The published feed with one release, which is the stable one too. */
export function createPublishedFeed(options: PublishedFeedOptions): PublishedFeed {
  const { release, packagesOrigin, altered = {} } = options;
  const { runtimeVersion, desktopVersion, channel, updateId, totalBytes } = release;
  const folder = `/zanvo-zoda/mobile-ui/${runtimeVersion}/${updateId}`;
  // The digest and size are taken from the very bytes that are served, so a pin has to be made
  // after the last change to its document.
  const pin = (path: string, bytes: Uint8Array) => ({
    url: packagesOrigin + path,
    sha256: digestOf(bytes),
    sizeBytes: bytes.length,
  });
  // Overrides replace whole top-level fields. Without them the release's own bytes are used as
  // they are, since serialising again could change the digest.
  const manifest = altered.manifest
    ? toBytes({ ...JSON.parse(Buffer.from(release.manifest).toString()), ...altered.manifest })
    : release.manifest;
  const manifestPin = pin(`${folder}/manifest.json`, manifest);
  // Spread into both the descriptor and the pointer, so the two agree on these fields unless an
  // override changes one of them.
  const identity = {
    platform: "android",
    channel,
    runtimeVersion,
    compatibleRuntimeVersions: [runtimeVersion],
    desktopVersion,
    sourceSha: "a".repeat(40),
    componentDigest: digestOf(release.manifest),
    mobileUiApiVersion: 1,
    updateId,
    totalDownloadSizeBytes: totalBytes,
    signerCertificateSha256: digestOf(Buffer.from(release.publisher.publicKey, "base64url")),
  };
  // The signature covers the manifest with its overrides applied. The descriptor's own overrides
  // are spread last, so they can replace any field, even the signature.
  const descriptor = toBytes({
    ...identity,
    schemaVersion: "zanvo.mobile-ui.release.v1",
    manifestSignature: release.publisher.sign(manifest),
    manifest: {
      objectKey: "manifest.json",
      sha256: manifestPin.sha256,
      sizeBytes: manifestPin.sizeBytes,
    },
    assets: Object.fromEntries(
      release.assets.map(({ key, contentType, bytes }) => [
        key,
        { sha256: key, objectKey: `assets/${key}`, sizeBytes: bytes.length, contentType },
      ]),
    ),
    ...altered.descriptor,
  });
  // Made after the descriptor's overrides, so an altered descriptor still matches its pin here.
  const pointer = toBytes({
    ...identity,
    schemaVersion: "zanvo.mobile-ui.feed.v1",
    transferSizeBytes: totalBytes,
    descriptor: pin(`${folder}/release.json`, descriptor),
    manifest: manifestPin,
    ...altered.pointer,
  });

  // The stable path and the release's own feed.json hold the same pointer bytes. Spoiling works by
  // kind: "pointer" affects both paths, and "asset" affects every asset.
  const objects = new Map<string, { readonly kind: FeedObject; readonly bytes: Uint8Array }>([
    [`/releases/mobile-ui/stable/${runtimeVersion}.json`, { kind: "pointer", bytes: pointer }],
    [`${folder}/feed.json`, { kind: "pointer", bytes: pointer }],
    [`${folder}/release.json`, { kind: "descriptor", bytes: descriptor }],
    [`${folder}/manifest.json`, { kind: "manifest", bytes: manifest }],
    ...release.assets.map(
      ({ key, bytes }) => [`${folder}/assets/${key}`, { kind: "asset", bytes }] as const,
    ),
  ]);
  let spoiled: FeedObject | null = null;

  return {
    candidate: pin(`${folder}/feed.json`, pointer),
    spoil(object) {
      spoiled = object;
    },
    fetch(request) {
      const object = objects.get(new URL(request.url).pathname);
      if (!object) return null;
      // The pins describe the unspoiled bytes, so a client that checks digests can notice the
      // changed byte.
      const bytes = object.kind === spoiled ? withChangedByte(object.bytes) : object.bytes;
      return new Response(new Uint8Array(bytes), {
        headers: { "content-length": String(bytes.length) },
      });
    },
  };
}
