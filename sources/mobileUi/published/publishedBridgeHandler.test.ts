/*
 * Runs the bridge handler against a simulated package store, without a network. Each test gets a
 * new release, feed and handler, because a handler keeps the feed it has loaded. Requests go
 * through `send`, and the addresses that reach the store are recorded in `fetched`, which lets
 * tests prove that something was answered without a download. The tables at the end exercise the
 * range parser and the path check directly.
 */
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { beforeEach, expect, test, vi } from "vitest";
import {
  createMobileUiRelease,
  createPublisher,
  type MobileUiRelease,
} from "../../../dev/platform/mobileUiRelease";
import { createPublishedFeed, type PublishedFeed } from "../../../dev/platform/publishedFeed";
import { createMobileUiDownloadMeter } from "../mobileUiDownload";
import { type MobileUpdateBridgeRequest, validatedBackendPath } from "../mobileUpdateRoute";
import {
  createPublishedMobileUiBridgeHandler,
  type PublishedBridgeHandler,
  parseSingleRange,
} from "./publishedBridgeHandler";
import { MOBILE_UI_PACKAGES_ORIGIN } from "./publishedFeed";

const publisher = createPublisher();
let release: MobileUiRelease;
let feed: PublishedFeed;
let handler: PublishedBridgeHandler;
/** The URLs requested from the package store. */
let fetched: string[];

/**
 * Records the address before answering, so failed requests are listed too. Whatever the feed does
 * not answer becomes a 404.
 */
const fetchImpl: FetchFunction = async (address, init) => {
  fetched.push(address);
  return (await feed.fetch?.(new Request(address, init))) ?? new Response(null, { status: 404 });
};

beforeEach(() => {
  release = createMobileUiRelease({
    publisher,
    title: "Zanvo",
    runtimeVersion: "1.0.0",
    pictureBytes: 1000,
  });
  feed = createPublishedFeed({ release, packagesOrigin: MOBILE_UI_PACKAGES_ORIGIN });
  fetched = [];
  handler = createPublishedMobileUiBridgeHandler({
    runtimeVersion: "1.0.0",
    channel: "production",
    fetchImpl,
  });
});

/**
 * The names are in mixed case on purpose of the lookup: the handler must find them whatever their
 * case.
 */
const engineHeaders = {
  "Expo-Platform": "android",
  "Expo-Protocol-Version": "1",
  "Expo-Runtime-Version": "1.0.0",
  "expo-channel-name": "production",
};

/**
 * The cast lets a test pass incomplete headers or a method that the handler refuses.
 */
function send(pathAndQuery: string, headers: object = {}, method = "GET") {
  const request = { requestId: "1", method, pathAndQuery, headers } as MobileUpdateBridgeRequest;
  return handler(request);
}

/**
 * Built on each call because `release` is replaced before every test. The default index picks the
 * asset of 1000 bytes that the range tests count on.
 */
function assetPath(index = 1): string {
  return `/v3/mobile-updates/assets/1.0.0/${release.assets[index]?.key}`;
}

test("the manifest is served exactly as signed, or as 204 to an engine that already runs it", async () => {
  // The query must not keep the path from being recognised as the manifest's.
  const { status, headers, body } = await send("/v3/mobile-updates?a=1", engineHeaders);
  expect(status).toBe(200);
  expect(Buffer.from(body ?? [])).toEqual(Buffer.from(release.manifest));
  expect(headers).toMatchObject({
    "content-type": "application/expo+json",
    "expo-protocol-version": "1",
    "expo-signature": release.manifestSignature,
    "expo-manifest-filters": 'desktopversion="1.0.0"',
  });

  // The upper-case id shows that update ids are compared without regard to case.
  const running = { ...engineHeaders, "expo-current-update-id": release.updateId.toUpperCase() };
  for (const method of ["GET", "HEAD"]) {
    const response = await send("/v3/mobile-updates", running, method);
    // The 204 must carry the same headers as the full answer above, signature included.
    expect(response).toEqual({ status: 204, headers, body: null });
  }
});

test("an asset is served whole or in ranges, and HEAD needs no download", async () => {
  const bytes = release.assets[1]?.bytes ?? new Uint8Array();
  expect(await send(`${assetPath()}?v=2`)).toMatchObject({ status: 200, body: bytes });

  // Offsets 900 to 999 are inclusive, which makes 100 bytes. The header is spelled "Range" here
  // and "range" below, and both must work.
  const range = await send(assetPath(), { Range: "bytes=900-" });
  expect(range).toMatchObject({ status: 206, body: bytes.slice(900) });
  expect(range.headers).toMatchObject({
    "content-length": "100",
    "content-range": "bytes 900-999/1000",
  });
  // The last byte has offset 999, so a range starting at 1000 cannot be satisfied.
  expect(await send(assetPath(), { range: "bytes=1000-" })).toMatchObject({
    status: 416,
    body: null,
    headers: { "content-range": "bytes */1000" },
  });

  // The requests above have already loaded the feed, so from here on any recorded address would be
  // a download of the asset itself.
  fetched = [];
  expect(await send(assetPath(), {}, "HEAD")).toMatchObject({
    status: 200,
    body: null,
    headers: { "content-length": "1000" },
  });
  expect(fetched).toEqual([]);
});

// The rows also fix the order of the checks. A POST outside the update route gives 400, not 405,
// because the path is checked before the method. The trailing slash makes a path that is not the
// manifest's, so it is looked up as an asset. The last row fails because the engine headers are
// absent.
test.each([
  ["POST", "/v3/mobile-updates", 405, "method_not_allowed"],
  ["POST", "/v3/capabilities", 400, "invalid_mobile_update_path"],
  ["GET", "/v3/mobile-updates/", 404, "mobile_update_asset_not_found"],
  [
    "GET",
    `/v3/mobile-updates/assets/1.0.0/${"0".repeat(64)}`,
    404,
    "mobile_update_asset_not_found",
  ],
  ["GET", "/v3/mobile-updates", 503, "published_mobile_ui_unavailable"],
])("%s %s gives %i", async (method, path, status, error) => {
  const response = await send(path, {}, method);
  expect(response.status).toBe(status);
  expect(JSON.parse(Buffer.from(response.body ?? []).toString())).toEqual({ error });
});

// Digests are compared exactly, unlike update ids, so the same digest in capitals names no asset.
test("an asset of another runtime or under an upper-case digest is not found", async () => {
  for (const path of [
    assetPath().replace("1.0.0", "1.0.1"),
    assetPath().replace(/[^/]+$/, (digest) => digest.toUpperCase()),
  ]) {
    expect((await send(path)).status).toBe(404);
  }
});

test("a changed byte in an asset is never served", async () => {
  // Loads the feed first, so the failure below can come only from the asset.
  await send("/v3/mobile-updates", engineHeaders);
  feed.spoil("asset");
  const response = await send(assetPath());
  expect(response.status).toBe(503);
  expect(Buffer.from(response.body ?? []).toString()).toBe(
    '{"error":"published_mobile_ui_asset_unavailable"}',
  );
});

// The handler keeps the promise of its first load, even a rejected one. Repairing the feed
// therefore does not help this handler; a new one would have to be created.
test("a failed feed load is not retried by the same handler", async () => {
  feed.spoil("manifest");
  expect((await send("/v3/mobile-updates", engineHeaders)).status).toBe(503);
  feed.spoil(null);
  expect((await send("/v3/mobile-updates", engineHeaders)).status).toBe(503);
});

test("a streamed download moves the meter, and a cancelled one ends at once", async () => {
  const cancel = new AbortController();
  const onProgress = vi.fn();
  const transfer = createMobileUiDownloadMeter({ cancelSignal: cancel.signal, onProgress });
  // Announces the 1000 bytes that `onProgress` is later expected to report as the total.
  transfer.start(1000);
  // Without `fetchImpl` the handler uses the global `fetch`, as on the phone.
  vi.stubGlobal("fetch", fetchImpl);
  // Replaces the handler from `beforeEach`, which was given a `fetchImpl` and would therefore use
  // the transport without progress.
  handler = createPublishedMobileUiBridgeHandler({
    runtimeVersion: "1.0.0",
    channel: "production",
    transfer,
  });
  expect((await send(assetPath())).status).toBe(200);
  expect(onProgress).toHaveBeenLastCalledWith({ receivedBytes: 1000, totalBytes: 1000 });

  // The feed is already loaded and the transport checks the signal before it calls `fetch`, so the
  // cancelled request must leave `fetched` empty.
  cancel.abort();
  fetched = [];
  expect((await send(assetPath())).status).toBe(503);
  expect(fetched).toEqual([]);
  vi.unstubAllGlobals();
});

// "-100" means the last 100 bytes. A suffix longer than the content starts at 0, and an end beyond
// the content is cut to 999.
test.each([
  ["bytes=0-99", 0, 99],
  ["bytes=-100", 900, 999],
  ["bytes=-5000", 0, 999],
  [" bytes=0-5000 ", 0, 999],
])("the range %s of 1000 bytes is %i to %i", (header, start, end) => {
  expect(parseSingleRange(header, 1000)).toEqual({ start, end });
});

// In order: a start just past the last byte, an end before the start, a suffix of no bytes, no
// numbers at all, two ranges, and another unit.
test.each(["bytes=1000-", "bytes=5-3", "bytes=-0", "bytes=-", "bytes=0-1,5-9", "items=0-1"])(
  "the range %s of 1000 bytes is invalid",
  (header) => {
    expect(parseSingleRange(header, 1000)).toBeNull();
  },
);

test("only paths inside the update route pass, after resolving dot segments", () => {
  // Dot segments are resolved in the path alone; those in the query stay as they are, and the
  // fragment is dropped.
  expect(validatedBackendPath("/v3/./mobile-updates/x?a=/../b#c")).toBe(
    "/v3/mobile-updates/x?a=/../b",
  );
  // These leave the route through plain or percent-encoded dots, name another host, use
  // backslashes, lack the leading slash, or merely begin with the same letters as the route.
  for (const path of [
    "v3/mobile-updates",
    "/v3/mobile-updates/../x",
    "/v3/mobile-updates/%2e%2e/x",
    "\\v3\\mobile-updates",
    "//host/v3/mobile-updates",
    "/\\host/v3/mobile-updates",
    "/v3/mobile-updates-of-others",
  ]) {
    expect(() => validatedBackendPath(path)).toThrow(/^Mobile update bridge/);
  }
});
