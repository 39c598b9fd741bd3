/** Resolves the server's catalog snapshot for this host, or rejects it whole. */
import type { ProviderAuthorizationContext } from "@zanvo/zoda/host/providerAuthorization";
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { resolveProviderCatalog } from "./catalogResolution";
import type {
  LlmProviderCatalog,
  ProviderCatalogSnapshot,
  ProviderExecutionHost,
} from "./catalogTypes";
import { isEnvironmentId, PROVIDER_CAPABILITY_IDS } from "./registries";
import {
  membersOf,
  type ProviderCatalogIssue,
  shown,
  singleIssueError,
  throwIfAnyIssue,
} from "./validation/issues";
import {
  validateAuthorizationConstraints,
  validateExecutionHosts,
  validateServerDiagnostics,
} from "./validation/serverSections";

export const PROVIDER_CATALOG_PATH = "/v1/llm/providers";

export interface SnapshotResolutionOptions {
  readonly authorizationHost: ProviderAuthorizationContext;
  /** Capabilities that are known beyond those of the snapshot and the host. */
  readonly registeredCapabilities?: readonly string[];
}

/** Tests only for the four lists, not their entries. */
export function isProviderCatalogSnapshot(value: unknown): value is ProviderCatalogSnapshot {
  // isRecord has to come first, because reading the members of null would throw. Empty lists pass,
  // a missing one does not. The authorization constraints are not part of this test; they go to
  // their own validator.
  return (
    isRecord(value) &&
    [value.providers, value.families, value.executionHosts, value.diagnostics].every(Array.isArray)
  );
}

/**
 * The steps run in order and the first one that throws ends the run, so an error reports the
 * issues of one step and not of the whole snapshot. Nothing is returned for a snapshot that is
 * only partly usable.
 */
export function resolveProviderCatalogSnapshot(
  snapshot: unknown,
  { authorizationHost, registeredCapabilities }: SnapshotResolutionOptions,
): LlmProviderCatalog {
  // Checked before the snapshot, so an unregistered environment is the error reported even when
  // the snapshot is malformed too.
  if (!isEnvironmentId(authorizationHost.environmentId)) {
    throw singleIssueError(
      "unsupported_authorization_environment",
      "authorizationHost.environmentId",
      `environment ${authorizationHost.environmentId} is not registered`,
    );
  }
  // The path is empty because the issue concerns the snapshot as a whole.
  if (!isProviderCatalogSnapshot(snapshot)) {
    const message = "snapshot must contain provider, family, execution-host, and diagnostic arrays";
    throw singleIssueError("invalid_catalog_snapshot", "", message);
  }
  const { providers, executionHosts, diagnostics, authorizationConstraints } = snapshot;
  validateAuthorizationConstraints(authorizationConstraints);
  const { families, assetUrls } = splitFamilies(snapshot.families);
  validateExecutionHosts(executionHosts);
  validateServerDiagnostics(diagnostics);

  // The host context is spread first, so the members named after it win over any of the same name
  // in the context.
  return resolveProviderCatalog(
    { families, providers },
    {
      ...authorizationHost,
      executionHosts,
      registeredCapabilities: collectRegisteredProviderCapabilities(
        { executionHosts },
        authorizationHost,
        registeredCapabilities,
      ),
      providerDiagnostics: diagnostics,
      authorizationConstraints,
      // Finds the URL that splitFamilies set aside for the same package, path, media type and
      // digest. An asset that came without a string URL has no entry, and asking for it throws
      // instead of giving undefined.
      resolveBrandingAssetUrl(packageId, asset) {
        const url = assetUrls.get(assetKey(packageId, asset));
        if (url !== undefined) return url;
        const message = `no resolved URL is available for ${asset.path}`;
        throw singleIssueError(
          "family_asset_unresolved",
          `families.${packageId}.branding`,
          message,
        );
      },
    },
  );
}

/**
 * Forms the union of all known ids. The set keeps first occurrences, so built-in ids lead and a
 * host that repeats "provider.oauth.pkce" adds nothing. The result says which ids are recognised,
 * not which ones this host can use.
 */
export function collectRegisteredProviderCapabilities(
  catalog: { readonly executionHosts: readonly ProviderExecutionHost[] },
  authorizationHost: ProviderAuthorizationContext,
  extra: readonly string[] = [],
): string[] {
  return [
    ...new Set([
      ...PROVIDER_CAPABILITY_IDS,
      ...authorizationHost.hostCapabilities,
      ...catalog.executionHosts.flatMap(({ capabilities }) => capabilities),
      ...extra,
    ]),
  ];
}

/** Takes the server's families apart into what their packages declared and the URLs it added. */
function splitFamilies(entries: readonly unknown[]) {
  const issues: ProviderCatalogIssue[] = [];
  const families: UnknownRecord[] = [];
  const assetUrls = new Map<string, string>();

  // Does two things: it records the URL in assetUrls and returns the asset without it. The URL has
  // to go because validateBrandAsset reports any asset that has a "url" member. A value that is no
  // object yields an asset whose three members are undefined.
  const declaredAsset = (packageId: unknown, value: unknown): UnknownRecord => {
    const { path, mediaType, digest, url } = membersOf(value);
    const asset = { path, mediaType, digest };
    if (typeof url === "string") assetUrls.set(assetKey(packageId, asset), url);
    return asset;
  };

  for (const [index, entry] of entries.entries()) {
    const { extensionId, id, label, description, branding } = membersOf(entry);
    // The slash is part of the prefix, so owner "pkg" matches "pkg/main" but not "pkg2/main". The
    // prefix is cut off again below, which turns "pkg/main" into the owner-local id "main".
    const namespace = `${shown(extensionId)}/`;
    if (typeof id !== "string" || !id.startsWith(namespace)) {
      const message = "must use the verified family owner as its namespace";
      issues.push({ zoda: "family_owner_mismatch", path: `families[${index}].id`, message });
      continue;
    }
    const { monochromeSvg, colorPng, accentColor } = membersOf(branding);
    // Only the members named here are carried over; others on the server's entry are dropped.
    families.push({
      extensionId,
      id: id.slice(namespace.length),
      label,
      description,
      branding: {
        monochromeSvg: declaredAsset(extensionId, monochromeSvg),
        colorPng: declaredAsset(extensionId, colorPng),
        accentColor,
      },
    });
  }
  // Thrown after the loop so that all mismatched owners are reported together. Entries skipped
  // above therefore never lead to a shortened family list.
  throwIfAnyIssue(issues);
  return { families, assetUrls };
}

function assetKey(
  packageId: unknown,
  asset: Record<"path" | "mediaType" | "digest", unknown>,
): string {
  // JSON keeps the four parts apart whatever characters they contain; joined with a slash, "a" and
  // "b/c" would equal "a/b" and "c". Storing and looking up both go through this function, so
  // their keys agree.
  return JSON.stringify([packageId, asset.path, asset.mediaType, asset.digest].map(shown));
}
