/** Maps an item of the platform's catalog to a manifest. */
import { asArray, asRecord, firstString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { jsonObject, requireValid } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { nonEmpty, readPlatformProvides } from "../contracts/providesEntries";
import { catalogItemHasThemeProvidesEntries } from "../contracts/themeEntries";
import { InvalidAssetPathError, resolveCatalogExtensionAssetUrl } from "./assetUrls";
import { nonBlank, readComponent, textsOf } from "./manifestFields";
import type {
  ExtensionChangelog,
  ExtensionComponent,
  ExtensionImage,
  ExtensionManifest,
} from "./manifestTypes";

/** What a named item must have. Its other fields fall back to defaults. */
const catalogItem = v.looseObject({ install: jsonObject, components: v.array(jsonObject) });

/**
 * Everything but `install` and `components` is typed as unknown, so each other field has to be
 * checked where it is read.
 */
export type PlatformCatalogItem = v.InferOutput<typeof catalogItem>;

/** Returns null for an item without an id or a name, and throws for a malformed one. */
export function mapPlatformCatalogItemToManifest(value: unknown): ExtensionManifest | null {
  const id = nonEmpty(asRecord(value).id);
  const name = nonEmpty(asRecord(value).name);
  // This comes before validation, so an item without a name is skipped even if the rest of it is
  // malformed, while a named item without `install` throws.
  if (!id || !name) return null;
  const item = requireValid(catalogItem, value, "The extension catalog holds an invalid item.");
  const source = asRecord(item.source);
  // Only the boolean counts: the text "true" leaves the item a preview that cannot be installed.
  const installable = item.install.installable === true;
  return {
    sourceKind: firstString(source.sourceKind),
    catalogSourceId: firstString(source.catalogSourceId),
    id,
    name,
    description: nonEmpty(item.description) ?? "No description provided.",
    version: nonEmpty(item.version) ?? "0.0.0",
    publisher: nonEmpty(item.publisher) ?? nonEmpty(source.kind) ?? nonEmpty(source.id) ?? "Zanvo",
    kind: nonEmpty(item.kind) ?? "extension",
    category: inferCategory(id, item),
    icon: nonBlank(item.icon),
    images: readImages(id, item.images),
    changelog: readChangelog(asRecord(item.changelog)),
    status: installable ? "available" : "preview",
    installable,
    defaultInstalled: false,
    capabilities: textsOf(item.capabilities),
    requires: item.requires,
    permissions: item.permissions,
    updateChannels: item.updateChannels,
    publisherTrustStatus: item.publisherTrustStatus,
    shiftSource: item.shiftSource,
    contractIds: textsOf(item.contractIds),
    components: item.components.map(readCatalogComponent),
    provides: readPlatformProvides(item.provides),
  };
}

/**
 * The first match wins, so the order of the tests matters. The patterns match anywhere in the id:
 * "acme.calendar-ui" is a "source", because the calendar test runs before the one for "ui". `kind`
 * is the item's own value, without the "extension" default that the manifest shows, so an item
 * lacking it can still end as "developer".
 */
function inferCategory(
  id: string,
  { kind, provides }: UnknownRecord,
): ExtensionManifest["category"] {
  if (catalogItemHasThemeProvidesEntries({ kind, provides })) return "theme";
  if (/messaging|calendar|contacts|work\./i.test(id)) return "source";
  if (/screen|machine/i.test(id)) return "host";
  return /ui/i.test(id) || kind === "extension" ? "ui" : "developer";
}

function readImages(extensionId: string, value: unknown): ExtensionImage[] | undefined {
  const images = asArray(value).flatMap((image) => readImage(extensionId, asRecord(image)) ?? []);
  // An item without usable images gets undefined, never an empty list.
  return images.length > 0 ? images : undefined;
}

function readImage(extensionId: string, image: UnknownRecord): ExtensionImage | null {
  const path = nonBlank(image.url);
  if (!path) return null;
  try {
    return {
      url: resolveCatalogExtensionAssetUrl(extensionId, path),
      alt: nonBlank(image.alt),
      caption: nonBlank(image.caption),
      type: nonBlank(image.type),
    };
  } catch (error) {
    // One publisher's bad path must not keep the account's grants from loading.
    if (error instanceof InvalidAssetPathError) return null;
    // Only a bad path costs just its image. Any other failure, such as one in finding the server's
    // address, ends the mapping of the whole item.
    throw error;
  }
}

function readChangelog(changelog: UnknownRecord): ExtensionChangelog | undefined {
  const url = nonBlank(changelog.url);
  const entries = asArray(changelog.entries).flatMap((value) => {
    const entry = asRecord(value);
    const version = nonBlank(entry.version);
    // An entry without a version is dropped, whatever else it says.
    if (!version) return [];
    return {
      version,
      date: nonBlank(entry.date),
      title: nonBlank(entry.title),
      description: nonBlank(entry.description),
    };
  });
  // A link alone is enough to keep the changelog, so `entries` may be empty and readers must allow
  // for that. With neither a link nor an entry there is no changelog.
  return url || entries.length > 0 ? { url, entries } : undefined;
}

function readCatalogComponent(item: UnknownRecord): ExtensionComponent {
  const command = nonBlank(item.command);
  // A component without an `entry` starts through its `command`, so the one text may appear in
  // both places. `placement` is taken out here so that the unfiltered record does not reach the
  // manifest.
  const { placement, ...component } = readComponent(item, item.id, nonBlank(item.entry) ?? command);
  // `command` follows the spread and so replaces the value from `readComponent`, even with
  // undefined when it is blank. A missing placement stays undefined.
  return { ...component, command, placement: placement && readComponentPlacement(placement) };
}

function readComponentPlacement(placement: UnknownRecord): UnknownRecord {
  // Copies these six keys and no others, so a new placement key has to be added here before the
  // manifest can carry it. Only `kind` is checked and given a fallback; the other five pass
  // through as the publisher wrote them.
  const { kind, required, selector, prompt, minTargets, maxTargets } = placement;
  return { kind: firstString(kind) ?? "", required, selector, prompt, minTargets, maxTargets };
}
