/*
 * Feeds raw catalog items to the manifest mapper and asset paths to the URL resolver, and compares
 * the results. The mapper has three outcomes here: a manifest with fallbacks, null for an item to
 * skip, or an error. Relative paths are resolved against the server address that is set before
 * each test.
 */
import { setTestHost } from "@zanvo/zoda/host/testing/testHost";
import { beforeEach, expect, test } from "vitest";
import { catalogItem } from "../testing/extensionFixtures";
import { InvalidAssetPathError, resolveExtensionAssetUrl } from "./assetUrls";
import { mapPlatformCatalogItemToManifest as toManifest } from "./catalogManifest";

// The slash at the end of the server URL is not doubled in the results: paths continue with
// "/v1/".
beforeEach(() => {
  setTestHost({ serverUrl: "https://code.example/" });
});

test("a catalog item's missing and malformed fields fall back", () => {
  const item = catalogItem("x", {
    install: { installable: "yes" },
    source: { id: "registry", sourceKind: null },
    capabilities: "notifications.create",
    images: [null, { url: " " }, { url: "../../../../kv" }, { url: "a.png", alt: " " }],
    changelog: { entries: [{ version: "1", title: "First" }, { title: "No version" }] },
    components: [
      { id: "c", entry: " ", command: "run", args: ["-v"], placement: { required: true } },
    ],
    provides: [{ id: "p", type: "tool@1" }, { id: 1 }],
  });
  // One bad member does not cost the whole list. Of the four images, null, the blank URL and the
  // path that climbs out are dropped, and "a.png" stays without its blank `alt`. The blank `entry`
  // is rebuilt from `command` and `args`.
  expect(toManifest(item)).toEqual({
    id: "x",
    name: "x",
    description: "No description provided.",
    version: "0.0.0",
    publisher: "registry",
    kind: "extension",
    category: "developer",
    status: "preview",
    installable: false,
    defaultInstalled: false,
    images: [{ url: "https://code.example/v1/extensions/catalog/x/assets/a.png" }],
    changelog: { entries: [{ version: "1", title: "First" }] },
    components: [
      {
        id: "c",
        command: "run",
        args: ["-v"],
        entry: { command: "run", args: ["-v"] },
        placement: { kind: "", required: true },
      },
    ],
    provides: [{ id: "p", type: "tool@1" }],
  });
});

test("an unnamed item is skipped, and a named one needs its install record and components", () => {
  expect([null, { id: "x" }, { id: {}, name: "x" }].map(toManifest)).toEqual([null, null, null]);
  expect(() => toManifest(catalogItem("x", { install: undefined }))).toThrow("invalid item");
  expect(() => toManifest(catalogItem("x", { components: [null] }))).toThrow("invalid item");
});

// An explicit "theme" decides the first row. The next three rows have no kind and differ only in
// their ids, so there the id decides.
test.each([
  ["acme.calendar", "theme", "theme"],
  ["acme.Calendar", undefined, "source"],
  ["acme.screen", undefined, "host"],
  ["acme.build", undefined, "ui"],
  ["acme.x", "extension", "ui"],
])("%s of kind %s is in the category %s", (id, kind, category) => {
  expect(toManifest(catalogItem(id, { kind }))?.category).toBe(category);
});

// Segments are encoded one by one, so slashes still separate them. The percent sign is encoded
// too: "%2e" becomes "%252e" and cannot decode to a dot in one step.
test.each([
  ["//a//b c.png", "https://code.example/v1/extensions/e/assets/a/b%20c.png"],
  ["./shot.png", "https://code.example/v1/extensions/e/assets/./shot.png"],
  ["%2e%2e/..\\x", "https://code.example/v1/extensions/e/assets/%252e%252e/..%5Cx"],
  ["javascript:alert(1)", "https://code.example/v1/extensions/e/assets/javascript%3Aalert(1)"],
  [" HTTPS://cdn.example/a ", "HTTPS://cdn.example/a"],
  [" ", ""],
])("the asset path %j resolves to %j", (path, url) => {
  expect(resolveExtensionAssetUrl("e", path)).toBe(url);
});

// An id of ".." would itself be a step up in the URL, and a lone surrogate has no UTF-8 form to
// percent-encode.
test.each([
  ["e", "a/../../../../kv"],
  ["..", "a"],
  ["e", "\uD800"],
])("the asset %j, %j is refused", (id, path) => {
  expect(() => resolveExtensionAssetUrl(id, path)).toThrow(InvalidAssetPathError);
});
