/** Tells themes from other extensions. */
import { CONTRACT_IDS, contractCount } from "./providesEntries";

interface ThemeCandidate {
  readonly kind?: unknown;
  readonly category?: unknown;
  readonly provides?: unknown;
}

/**
 * Either sign is enough. `category` is deliberately not part of the test, since
 * `catalogManifest.ts` derives a catalog item's category from this very result.
 */
export function catalogItemHasThemeProvidesEntries({ kind, provides }: ThemeCandidate): boolean {
  return kind === "theme" || contractCount(provides, CONTRACT_IDS.theme) > 0;
}

export function manifestHasThemeProvidesEntries(manifest: ThemeCandidate): boolean {
  return manifest.category === "theme" || catalogItemHasThemeProvidesEntries(manifest);
}

/**
 * Every category other than "theme" ends up under "extensions", "ui" included.
 */
export function inferMarketplaceCategory(manifest: ThemeCandidate): "themes" | "extensions" {
  return manifestHasThemeProvidesEntries(manifest) ? "themes" : "extensions";
}
