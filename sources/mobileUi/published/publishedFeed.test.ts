/*
 * Publishes a valid release to a simulated store, changes one thing at a time, and checks that the
 * loader refuses it with the expected message. There are two kinds of change. `spoil` damages
 * bytes so that they no longer fit their digest, while `altered` publishes different content
 * consistently, so that the loader gets past the digest and reaches the checks on meaning. The
 * last tests replace the store with a bare `fetch` to cover redirects and endless bodies.
 */
import { randomUUID } from "node:crypto";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { beforeAll, expect, test, vi } from "vitest";
import {
  createMobileUiRelease,
  createPublisher,
  type MobileUiRelease,
} from "../../../dev/platform/mobileUiRelease";
import {
  createPublishedFeed,
  type PublishedFeedOptions,
} from "../../../dev/platform/publishedFeed";
import {
  loadPublishedMobileUiFeed,
  MOBILE_UI_PACKAGES_ORIGIN,
  type PublishedMobileUiFeedOptions,
} from "./publishedFeed";

/**
 * Created once for all tests and only read by them; changes go into the feed that each test
 * publishes.
 */
let release: MobileUiRelease;

beforeAll(() => {
  release = createMobileUiRelease({
    publisher: createPublisher(),
    title: "Zanvo",
    runtimeVersion: "1.0.0",
    pictureBytes: 5000,
  });
});

/**
 * Every call makes a new feed, so spoiling one does not affect other tests.
 */
function publish(altered?: PublishedFeedOptions["altered"]) {
  return createPublishedFeed({ release, packagesOrigin: MOBILE_UI_PACKAGES_ORIGIN, altered });
}

/**
 * The spread comes last, so a test can replace any option, including `fetchImpl`; the `feed`
 * argument is then unused.
 */
function load(feed = publish(), options: Partial<PublishedMobileUiFeedOptions> = {}) {
  const fetchImpl: FetchFunction = async (address, init) =>
    (await feed.fetch?.(new Request(address, init))) ?? new Response(null, { status: 404 });
  return loadPublishedMobileUiFeed({
    runtimeVersion: "1.0.0",
    channel: "production",
    fetchImpl,
    ...options,
  });
}

/**
 * `change` receives a freshly parsed manifest and returns just the fields to replace, so the
 * shared release stays intact.
 */
function manifestWith(change: (manifest: ReleaseManifest) => object) {
  const manifest = JSON.parse(Buffer.from(release.manifest).toString());
  return { manifest: change(manifest) };
}

interface ReleaseManifest {
  readonly id: string;
  readonly metadata: object;
  readonly launchAsset: object;
  readonly assets: readonly object[];
}

test("a release is loaded as it was published, from the stable pointer or from a pinned one", async () => {
  const stable = await load();
  expect(Buffer.from(stable.manifestBytes)).toEqual(Buffer.from(release.manifest));
  expect(stable.pointer.updateId).toBe(release.updateId);
  // The order of the keys is compared as well, not just the set.
  expect(Object.keys(stable.assets)).toEqual(release.assets.map(({ key }) => key));

  const feed = publish();
  const expectedUpdateId = release.updateId;
  // A pinned pointer needs both fields: the reference says what to fetch, and the id says which
  // release it must belong to.
  const pinned = { candidateFeedReference: feed.candidate, expectedUpdateId };
  expect((await load(feed, pinned)).pointer).toEqual(stable.pointer);
  // Without a reference the id merely checks the stable release, and its case does not matter.
  await load(feed, { expectedUpdateId: expectedUpdateId.toUpperCase() });
});

// The stable pointer is fetched without a known digest, so its damage shows up as an invalid
// document. The descriptor and the manifest are pinned by the pointer and fail the digest check
// instead.
test.each([
  ["pointer", "The public mobile UI feed is invalid."],
  ["descriptor", "The published mobile UI object failed its digest or size check."],
  ["manifest", "The published mobile UI object failed its digest or size check."],
] as const)("one changed byte in the %s refuses the release", async (object, message) => {
  const feed = publish();
  feed.spoil(object);
  await expect(load(feed)).rejects.toThrow(message);
});

test("one changed byte in a pinned pointer refuses the release though it may be valid JSON", async () => {
  const feed = publish();
  // Changes the first digit to one that surely differs. The digest stays well formed, so the
  // reference passes its form check and the refusal comes from comparing the downloaded bytes.
  const sha256 = feed.candidate.sha256.replace(/^./, (digit) => (digit === "0" ? "1" : "0"));
  const candidateFeedReference = { ...feed.candidate, sha256 };
  const pinned = { candidateFeedReference, expectedUpdateId: release.updateId };
  await expect(load(feed, pinned)).rejects.toThrow("failed its digest or size check");
});

const identity = "The public mobile UI feed identity is invalid.";
const descriptorIdentity = "The mobile UI release descriptor identity is invalid.";
const assetMap = "The mobile UI release asset map is invalid.";
/**
 * Passes as a pin by form, with a legal digest and size. The rows override the field they are
 * about.
 */
const pin = { url: "", sha256: "0".repeat(64), sizeBytes: 1 };

// Most rows change a single document. The manifest row changes the pointer and the descriptor
// together, because the descriptor is checked against the pointer before the manifest's address is
// looked at. The descriptor in the wrong place is still on the right origin, which shows that the
// full address counts.
test.each<[string, PublishedFeedOptions["altered"], string]>([
  ["another channel", { pointer: { channel: "beta" } }, identity],
  [
    "another runtime",
    { pointer: { runtimeVersion: "0.9.0", compatibleRuntimeVersions: ["0.9.0"] } },
    identity,
  ],
  [
    "runtimes out of order",
    { pointer: { compatibleRuntimeVersions: ["1.0.1", "1.0.0"] } },
    identity,
  ],
  ["a runtime twice", { pointer: { compatibleRuntimeVersions: ["1.0.0", "1.0.0"] } }, identity],
  ["runtimes without ours", { pointer: { compatibleRuntimeVersions: ["1.0.1"] } }, identity],
  ["more to transfer than to keep", { pointer: { transferSizeBytes: 9_000_000 } }, identity],
  ["a version of four numbers with a zero", { pointer: { desktopVersion: "1.0.0.0" } }, identity],
  [
    "a descriptor above the limit",
    { pointer: { descriptor: { ...pin, sizeBytes: 1_048_577 } } },
    "A public mobile UI feed document is too large.",
  ],
  [
    "a descriptor elsewhere",
    { pointer: { descriptor: { ...pin, url: `${MOBILE_UI_PACKAGES_ORIGIN}/release.json` } } },
    "The mobile UI feed descriptor URL is invalid.",
  ],
  [
    "a manifest elsewhere",
    {
      pointer: { manifest: pin },
      descriptor: { manifest: { ...pin, objectKey: "manifest.json" } },
    },
    "The mobile UI manifest URL is invalid.",
  ],
  [
    "a descriptor of another commit",
    { descriptor: { sourceSha: "b".repeat(40) } },
    descriptorIdentity,
  ],
  [
    "a signature by another key",
    { descriptor: { manifestSignature: 'sig="AAAA", keyid="other"' } },
    descriptorIdentity,
  ],
  [
    "no assets",
    { descriptor: { assets: {} } },
    "The mobile UI download size does not match its immutable asset map.",
  ],
  ["an asset under another name", { descriptor: { assets: { a: pin } } }, assetMap],
])("a release with %s is refused", async (_what, altered, message) => {
  await expect(load(publish(altered))).rejects.toThrow(message);
});

const manifestIdentity = "The signed mobile UI manifest identity is invalid.";
const otherAssets = "The signed mobile UI manifest asset set does not match its descriptor.";

// The published digests fit these altered manifests, so each refusal comes from the manifest's
// content. The id must match exactly here, although the caller's expected id may differ in case.
// The library row uses "lib.SO" to show that capitals do not hide the extension.
test.each<[string, (manifest: ReleaseManifest) => object, string]>([
  ["an id in another case", ({ id }) => ({ id: id.toUpperCase() }), manifestIdentity],
  [
    "another API version",
    ({ metadata }) => ({ metadata: { ...metadata, mobileUiApiVersion: 2 } }),
    manifestIdentity,
  ],
  [
    "the metadata of an older release",
    ({ metadata }) => ({ metadata: { ...metadata, desktopVersion: "0.9.0" } }),
    manifestIdentity,
  ],
  [
    "another channel",
    ({ metadata }) => ({ metadata: { ...metadata, channel: "beta" } }),
    manifestIdentity,
  ],
  ["another runtime", () => ({ runtimeVersion: "0.9.0" }), manifestIdentity],
  [
    "an asset missing",
    () => ({ assets: [] }),
    "The signed mobile UI manifest asset set is incomplete.",
  ],
  [
    "an asset twice",
    ({ assets }) => ({ assets: [...assets, ...assets] }),
    "The signed mobile UI manifest contains a duplicate or invalid asset key.",
  ],
  [
    "a native library",
    ({ assets }) => ({ assets: assets.map((asset) => ({ ...asset, fileExtension: "lib.SO" })) }),
    otherAssets,
  ],
  [
    "an asset on another origin",
    ({ launchAsset }) => ({ launchAsset: { ...launchAsset, url: "https://evil.example/a" } }),
    otherAssets,
  ],
  [
    "a launch asset that is no bundle",
    ({ launchAsset }) => ({ launchAsset: { ...launchAsset, fileExtension: "" } }),
    "The signed mobile UI launch asset is invalid.",
  ],
])("a manifest with %s is refused", async (_what, change, message) => {
  await expect(load(publish(manifestWith(change)))).rejects.toThrow(message);
});

test("the requested options must match the release", async () => {
  const feed = publish();
  const { candidate } = feed;
  const expectedUpdateId = release.updateId;
  // The first two are refused by form alone. A random id without a reference fails against the
  // loaded pointer, but with a reference it already fails the address comparison, since the id is
  // part of the address. The size 65,537 is one byte above the limit for a pinned pointer.
  const refusals: [Partial<PublishedMobileUiFeedOptions>, string][] = [
    [{ runtimeVersion: ".." }, "The Android mobile UI runtime is invalid."],
    [{ channel: "Production" }, "The mobile UI channel is invalid."],
    [{ expectedUpdateId: randomUUID() }, "does not match the expected update identity."],
    [{ candidateFeedReference: candidate }, "has no valid expected update identity."],
    [
      { candidateFeedReference: { ...candidate, sizeBytes: 65_537 }, expectedUpdateId },
      "The pinned candidate mobile UI feed reference is invalid.",
    ],
    [
      { candidateFeedReference: candidate, expectedUpdateId: randomUUID() },
      "The pinned candidate mobile UI feed reference is invalid.",
    ],
  ];
  // One feed serves every case, since a refused load leaves nothing behind in it.
  for (const [options, message] of refusals) {
    await expect(load(feed, options)).rejects.toThrow(message);
  }
});

/** The phone's `fetch` follows redirects even with `redirect: "error"`. */
test.each([
  [`${MOBILE_UI_PACKAGES_ORIGIN}/elsewhere.json`, "could not be downloaded."],
  ["https://evil.example/feed.json", "redirected outside the package origin."],
])("a document that was redirected to %s is refused", async (finalAddress, message) => {
  // `url` is a read-only getter on Response and is empty for one built by hand, so the final
  // address has to be defined on the object itself.
  const fetchImpl = vi.fn<FetchFunction>(async () => {
    const response = new Response("{}");
    Object.defineProperty(response, "url", { value: finalAddress });
    return response;
  });
  await expect(load(undefined, { fetchImpl })).rejects.toThrow(message);
  // The refusal must come at the pointer, before anything it names is requested.
  expect(fetchImpl).toHaveBeenCalledOnce();
});

test("a document is read no further than its limit", async () => {
  let sent = 0;
  // Produces chunks of 65,536 bytes for as long as the reader asks. The response has no
  // Content-Length, so the limit can be enforced only by counting what arrives.
  const endless = new ReadableStream<Uint8Array>({
    pull(controller) {
      sent += 65_536;
      controller.enqueue(new Uint8Array(65_536));
    },
  });
  const fetchImpl: FetchFunction = async () => new Response(endless);
  await expect(load(undefined, { fetchImpl })).rejects.toThrow("exceeds the allowed size.");
  // At most 30 chunks stay below this bound, which leaves some room for chunks buffered ahead of
  // the reader.
  expect(sent).toBeLessThan(2_000_000);
});
