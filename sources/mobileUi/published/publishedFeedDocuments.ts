// Schemas and consistency checks for the feed's three documents: pointer, descriptor and manifest.

import { isRecord, lookUp, type UnknownRecord } from "@zanvo/zoda/lib/records";
import {
  MOBILE_UPDATES_LOOPBACK_ORIGIN,
  MOBILE_UPDATES_PATH_PREFIX,
  SCRIPT_BUNDLE_MEDIA_TYPE,
} from "@zanvo/zoda/platform/updates/updateProtocol";
import * as v from "valibot";
import {
  isDigest,
  isReleaseVersion,
  isRuntimeVersion,
  isSourceCommit,
  isUpdateId,
  isWholeNumber,
} from "../valueForms";

export const MOBILE_UI_FEED_SCHEMA = "zanvo.mobile-ui.feed.v1";
const RELEASE_SCHEMA = "zanvo.mobile-ui.release.v1";
/**
 * Equals 96 × 1024 × 1024 bytes and limits each asset on its own; the sum over all assets is held
 * to the pointer's total instead.
 */
export const MAX_MOBILE_UI_ASSET_BYTES = 100_663_296;
/**
 * Equals 1024 × 1024 bytes. The comparison in assertPointer uses a strict "greater than", so a
 * document of exactly this size still passes.
 */
export const MAX_DOCUMENT_BYTES = 1_048_576;

/**
 * Checks only the shape of the header value, anchored at both ends. A match says nothing about
 * whether the signature belongs to the manifest.
 */
const MANIFEST_SIGNATURE = /^sig="[A-Za-z0-9+/=]+", keyid="main"$/;
const MEDIA_TYPE =
  /^[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*\/[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*(?:;[ -~]*)?$/;
/** Native code, which a mobile UI update must never contain. */
const NATIVE_CODE_EXTENSION = /\.(?:aab|aar|apk|apks|dex|dll|dylib|exe|jar|so)$/i;

/**
 * Without a maximum, undefined is passed on and only the lower bound is given. The number type in
 * the result rests entirely on the predicate, because v.custom does no checking of its own.
 */
const wholeNumber = (minimum: number, maximum?: number) =>
  v.custom<number>((value) => isWholeNumber(value, minimum, maximum));
const digest = v.custom<string>(isDigest);
/**
 * The url is checked only for being a string here; the digest and size are what tie the pin to
 * particular content.
 */
const pinSchema = v.object({ url: v.string(), sha256: digest, sizeBytes: wholeNumber(1) });

/**
 * The two v.check steps run only once the object itself has matched, so they can compare sizes and
 * read the version list without testing the types again.
 */
const pointerSchema = v.pipe(
  v.object({
    schemaVersion: v.literal(MOBILE_UI_FEED_SCHEMA),
    platform: v.literal("android"),
    channel: v.string(),
    runtimeVersion: v.string(),
    /** Every runtime that this UI runs on, in order. */
    compatibleRuntimeVersions: v.array(v.string()),
    /** The product release that the UI belongs to. */
    desktopVersion: v.custom<string>(isReleaseVersion),
    sourceSha: v.custom<string>(isSourceCommit),
    componentDigest: digest,
    mobileUiApiVersion: v.literal(1),
    updateId: v.custom<string>(isUpdateId),
    /** The sum of the asset sizes. */
    totalDownloadSizeBytes: wholeNumber(1),
    /** The compressed size, which is shown to the user. */
    transferSizeBytes: wholeNumber(1),
    signerCertificateSha256: digest,
    descriptor: pinSchema,
    manifest: pinSchema,
  }),
  v.check((pointer) => pointer.transferSizeBytes <= pointer.totalDownloadSizeBytes),
  v.check((pointer) =>
    isCompatibleRuntimeWindow(pointer.compatibleRuntimeVersions, pointer.runtimeVersion),
  ),
);

/**
 * The identity fields that a descriptor shares with the pointer are not declared here. v.object
 * tolerates undeclared keys, and isDescriptorOf compares them afterwards. The assets value is only
 * known to be a record at this point, so its declared type holds only after assertDescriptor has
 * checked the entries.
 */
const descriptorSchema = v.object({
  schemaVersion: v.literal(RELEASE_SCHEMA),
  mobileUiApiVersion: v.literal(1),
  /** The verbatim value of the engine's signature header. */
  manifestSignature: v.pipe(v.string(), v.regex(MANIFEST_SIGNATURE)),
  manifest: v.object({
    objectKey: v.literal("manifest.json"),
    sha256: digest,
    sizeBytes: v.number(),
  }),
  assets: v.custom<Readonly<Record<string, MobileUiReleaseAsset>>>(isRecord),
});

const assetSchema = v.object({
  sha256: digest,
  objectKey: v.string(),
  sizeBytes: wholeNumber(1, MAX_MOBILE_UI_ASSET_BYTES),
  contentType: v.pipe(v.string(), v.regex(MEDIA_TYPE)),
});

/** The release's identity fields, which must be equal in the pointer and the descriptor. */
const SHARED_FIELDS = [
  "platform",
  "channel",
  "runtimeVersion",
  "desktopVersion",
  "sourceSha",
  "componentDigest",
  "updateId",
  "totalDownloadSizeBytes",
  "signerCertificateSha256",
] as const satisfies readonly (keyof MobileUiFeedPointer)[];

/** The URL of a feed object, with its expected digest and size. */
export type FeedPin = Readonly<v.InferOutput<typeof pinSchema>>;
export type MobileUiFeedPointer = Readonly<v.InferOutput<typeof pointerSchema>>;
export type MobileUiReleaseDescriptor = Readonly<v.InferOutput<typeof descriptorSchema>>;
export type MobileUiReleaseAsset = Readonly<v.InferOutput<typeof assetSchema>>;

/**
 * The channel and runtime version are the values that the caller expects, and both must match
 * exactly. The other two assertions take the narrowed pointer as their reference, so this one has
 * to come first.
 */
export function assertPointer(
  pointer: unknown,
  { channel, runtimeVersion }: { readonly channel: string; readonly runtimeVersion: string },
): asserts pointer is MobileUiFeedPointer {
  // The schema test must stay first: the comparisons after it read properties of a value that is
  // still unknown until then.
  if (
    !v.is(pointerSchema, pointer) ||
    pointer.channel !== channel ||
    pointer.runtimeVersion !== runtimeVersion
  ) {
    throw new Error("The public mobile UI feed identity is invalid.");
  }
  // Testing the larger of the two pins covers both. With 2,000 bytes for the descriptor and
  // 1,048,577 for the manifest, the maximum is 1,048,577 and the pointer is refused.
  const pinned = Math.max(pointer.descriptor.sizeBytes, pointer.manifest.sizeBytes);
  if (pinned > MAX_DOCUMENT_BYTES) {
    throw new Error("A public mobile UI feed document is too large.");
  }
}

export function assertDescriptor(
  descriptor: unknown,
  pointer: MobileUiFeedPointer,
): asserts descriptor is MobileUiReleaseDescriptor {
  // This also proves that assets is a record, which the loop over its entries needs.
  if (!isDescriptorOf(descriptor, pointer)) {
    throw new Error("The mobile UI release descriptor identity is invalid.");
  }
  let totalBytes = 0;
  for (const [key, asset] of Object.entries(descriptor.assets)) {
    // Each entry is stored under its own digest: for key K, sha256 must be K and objectKey must be
    // "assets/K". The manifest check depends on this, because it looks assets up by digest.
    if (!v.is(assetSchema, asset) || asset.sha256 !== key || asset.objectKey !== `assets/${key}`) {
      throw new Error("The mobile UI release asset map is invalid.");
    }
    totalBytes += asset.sizeBytes;
  }
  // Assets of 700 and 300 bytes need a pointer total of exactly 1000. An empty map sums to 0 and
  // fails, since the pointer's total is at least 1.
  if (totalBytes !== pointer.totalDownloadSizeBytes) {
    throw new Error("The mobile UI download size does not match its immutable asset map.");
  }
}

/** Checks only the fields that the phone relies on; the update engine handles the rest. */
export function assertManifest(
  manifest: UnknownRecord,
  pointer: MobileUiFeedPointer,
  descriptor: MobileUiReleaseDescriptor,
): void {
  // These values are still unknown, so the condition below must establish that metadata and
  // launchAsset are records and assets is an array before they are used.
  const { metadata, launchAsset, assets } = manifest;
  if (
    manifest.id !== pointer.updateId ||
    manifest.runtimeVersion !== pointer.runtimeVersion ||
    !isRecord(metadata) ||
    metadata.channel !== pointer.channel ||
    metadata.desktopVersion !== pointer.desktopVersion ||
    metadata.mobileUiApiVersion !== 1 ||
    metadata.totalDownloadSizeBytes !== pointer.totalDownloadSizeBytes ||
    !isRecord(launchAsset) ||
    !Array.isArray(assets)
  ) {
    throw new Error("The signed mobile UI manifest identity is invalid.");
  }
  const keys = new Set<string>();
  // The launch asset goes through the same checks as the others and counts as one of the
  // descriptor's assets. Listing it again in assets is therefore refused as a duplicate key.
  for (const asset of [launchAsset, ...assets]) {
    if (!isRecord(asset)) {
      throw new Error("The signed mobile UI manifest contains an invalid asset.");
    }
    const { key } = asset;
    if (!isDigest(key) || keys.has(key)) {
      throw new Error("The signed mobile UI manifest contains a duplicate or invalid asset key.");
    }
    keys.add(key);
    // An undefined entry is refused by isReleasedAsset, so a key that the descriptor lacks ends
    // the check here.
    if (!isReleasedAsset(asset, lookUp(descriptor.assets, key), pointer.runtimeVersion)) {
      throw new Error("The signed mobile UI manifest asset set does not match its descriptor.");
    }
  }
  // Every key was found in the descriptor and none occurred twice, so equal counts mean equal
  // sets. With three released assets, a launch asset plus one other gives 2 and is refused.
  if (keys.size !== Object.keys(descriptor.assets).length) {
    throw new Error("The signed mobile UI manifest asset set is incomplete.");
  }
  if (
    launchAsset.contentType !== SCRIPT_BUNDLE_MEDIA_TYPE ||
    launchAsset.fileExtension !== ".bundle"
  ) {
    throw new Error("The signed mobile UI launch asset is invalid.");
  }
}

function isDescriptorOf(
  descriptor: unknown,
  pointer: MobileUiFeedPointer,
): descriptor is MobileUiReleaseDescriptor {
  if (!v.is(descriptorSchema, descriptor)) return false;
  // Widening the type gives access to the fields that the descriptor schema does not declare. v.is
  // returns only a boolean and leaves the value as it was, so those fields are still present.
  const identity: UnknownRecord = descriptor;
  // The version list is kept out of SHARED_FIELDS because === on two arrays compares references;
  // it is compared by length and then element by element.
  const versions = identity.compatibleRuntimeVersions;
  return (
    SHARED_FIELDS.every((field) => identity[field] === pointer[field]) &&
    Array.isArray(versions) &&
    versions.length === pointer.compatibleRuntimeVersions.length &&
    versions.every((version, index) => version === pointer.compatibleRuntimeVersions[index]) &&
    descriptor.manifest.sha256 === pointer.manifest.sha256 &&
    descriptor.manifest.sizeBytes === pointer.manifest.sizeBytes
  );
}

function isReleasedAsset(
  asset: UnknownRecord,
  released: MobileUiReleaseAsset | undefined,
  runtimeVersion: string,
): boolean {
  // The complete URL is built and compared as a string, so another host, folder, runtime or query
  // is refused. For runtime "1.0.0" and key K, the address must end in "/assets/1.0.0/K".
  const folder = `${MOBILE_UPDATES_LOOPBACK_ORIGIN}${MOBILE_UPDATES_PATH_PREFIX}/assets`;
  return (
    released !== undefined &&
    asset.contentType === released.contentType &&
    asset.url === `${folder}/${runtimeVersion}/${asset.key}` &&
    typeof asset.fileExtension === "string" &&
    !NATIVE_CODE_EXTENSION.test(asset.fileExtension)
  );
}

/** Whether the versions are strictly ascending and include the phone's own. */
function isCompatibleRuntimeWindow(versions: readonly string[], runtimeVersion: string): boolean {
  // An empty list fails because it cannot include the phone's version. The strict comparison also
  // refuses repeats: in ["1.0.0", "1.0.0"] the second entry is not greater than the first. Index 0
  // has no predecessor to compare with.
  return (
    versions.includes(runtimeVersion) &&
    versions.every(
      (version, index) =>
        isRuntimeVersion(version) && (index === 0 || (versions[index - 1] as string) < version),
    )
  );
}
