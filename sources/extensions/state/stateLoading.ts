/** Builds the extension state from the catalog and the installed list. */
import { firstString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { jsonObject, requireValid } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import { fetchPlatformExtensionCatalog, fetchPlatformInstalledExtensions } from "../api/catalogApi";
import { readPlatformProvides } from "../contracts/providesEntries";
import { extractGrantedCapabilities } from "../grants/capabilities";
import { mapPlatformCatalogItemToManifest } from "../manifests/catalogManifest";
import { nonBlank, readComponent, textsOf } from "../manifests/manifestFields";
import type { ExtensionManifest } from "../manifests/manifestTypes";
import type {
  InstalledComponentRecord,
  InstalledExtensionRecord,
  PlatformExtensionState,
} from "./stateTypes";

/**
 * Loose objects keep the fields that are not named here, such as `installedAt` and
 * `runtimePolicy`, which the functions below read. A strict shape would have to list them all. One
 * item without these three fields makes the whole list invalid.
 */
const installedExtension = v.looseObject({
  id: v.string(),
  components: v.array(jsonObject),
  installPlan: v.looseObject({ components: v.array(jsonObject) }),
});

/**
 * Catalog items stay unchecked at this point, so that a single unusable one can be skipped later
 * instead of failing the load.
 */
const catalogResponse = v.object({ extensions: v.array(v.unknown()) });
const installedResponse = v.object({ extensions: v.array(installedExtension) });

export type PlatformInstalledExtension = v.InferOutput<typeof installedExtension>;

/**
 * One object is shared by all extensions that are offered but not installed, so a record must be
 * replaced, never changed in place.
 */
const NOT_INSTALLED: InstalledExtensionRecord = {
  installed: false,
  enabled: false,
  components: [],
  grantedCapabilities: [],
  sourceKind: "",
};

export async function loadPlatformExtensionState(): Promise<PlatformExtensionState> {
  // Both lists are needed: if either request fails, the whole load rejects and no half-filled
  // state is built.
  const [catalog, installed] = await Promise.all([
    fetchPlatformExtensionCatalog(),
    fetchPlatformInstalledExtensions(),
  ]);
  return buildExtensionState(
    requireValid(catalogResponse, catalog, "The extension catalog is invalid.").extensions,
    requireValid(installedResponse, installed, "The list of installed extensions is invalid.")
      .extensions,
  );
}

/**
 * Expects installed items that have already passed the schema, whereas catalog items may be
 * anything. Catalog entries come first in the result, followed by extensions that are installed
 * but not offered.
 */
export function buildExtensionState(
  catalogItems: readonly unknown[],
  installedItems: readonly PlatformInstalledExtension[],
): PlatformExtensionState {
  const manifests = new Map<string, ExtensionManifest>();
  const records = new Map<string, InstalledExtensionRecord>();
  for (const item of catalogItems) {
    const manifest = mapPlatformCatalogItemToManifest(item);
    if (!manifest) continue;
    // Setting an existing key keeps its position, so for a repeated id the later item wins in the
    // earlier one's place.
    manifests.set(manifest.id, manifest);
    records.set(manifest.id, NOT_INSTALLED);
  }
  // Must run after the catalog loop, which would otherwise reset installed extensions to
  // `NOT_INSTALLED`.
  for (const item of installedItems) {
    const installed = installedItemToManifest(item);
    const offered = manifests.get(item.id);
    // Only the installed version's contributions count, even if it has none.
    manifests.set(item.id, offered ? { ...offered, provides: installed.provides } : installed);
    records.set(item.id, installedItemToRecord(item));
  }
  // `Object.fromEntries` defines own properties, so an extension with the id `__proto__` gets a
  // normal entry. Plain assignment would change the object's prototype instead.
  return {
    version: 1,
    catalog: [...manifests.values()],
    extensions: Object.fromEntries(records),
    loaded: true,
  };
}

/**
 * Used whole for an extension that the catalog does not offer, such as a local one. For an offered
 * extension just its `provides` is taken, and the catalog's name and components stay.
 */
function installedItemToManifest(item: PlatformInstalledExtension): ExtensionManifest {
  return {
    id: item.id,
    name: firstString(item.name),
    description: firstString(item.description),
    version: firstString(item.version),
    publisher: firstString(item.sourceKind),
    kind: "extension",
    category: "developer",
    status: "available",
    installable: true,
    capabilities: textsOf(item.capabilities),
    requires: [],
    components: item.components.map((component) =>
      readComponent(component, component.componentId, nonBlank(component.command)),
    ),
    provides: readPlatformProvides(item.provides),
  };
}

/**
 * `enabled` must be exactly true, so the text `"false"` counts as disabled. The grants are read
 * from `runtimePolicy` and not from the item's `capabilities`, which merely states what the
 * extension declares.
 */
function installedItemToRecord(item: PlatformInstalledExtension): InstalledExtensionRecord {
  return {
    installed: true,
    enabled: item.installPlan.enabled === true,
    installedAt: item.installedAt,
    installedVersion: firstString(item.version),
    status: firstString(item.status),
    runtimeStatus: firstString(item.runtimeStatus),
    runtimeMessage: item.runtimeMessage,
    healthStatus: item.healthStatus,
    processId: item.processId,
    components: item.installPlan.components.map(readInstalledComponent),
    grantedCapabilities: extractGrantedCapabilities({ runtimePolicy: item.runtimePolicy }),
    publisherTrustStatus: item.publisherTrustStatus,
    sourceKind: firstString(item.sourceKind),
  };
}

/**
 * A missing `machineIds` becomes an empty list, so the component is active on no machine. The
 * queries call `includes` on this field and rely on it being a list.
 */
function readInstalledComponent(component: UnknownRecord): InstalledComponentRecord {
  return {
    componentId: firstString(component.componentId),
    cell: firstString(component.cell),
    scope: firstString(component.scope),
    enabled: component.enabled === true,
    machineIds: textsOf(component.machineIds) ?? [],
    installedAt: component.installedAt,
    version: component.version,
    placement: component.placement,
    targetMachines: component.targetMachines,
  };
}
