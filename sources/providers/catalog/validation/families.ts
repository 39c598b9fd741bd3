/** Validates family declarations and their branding. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import {
  isAccentColor,
  isAssetDigest,
  isFamilyLocalId,
  isPackageId,
  isPackageRelativePath,
} from "../identifiers";
import {
  checksAt,
  hasMembers,
  isOptionalString,
  membersOf,
  type ProviderCatalogIssue,
  shown,
} from "./issues";

/**
 * Family ids are local to their package, so uniqueness is tested on the pair of package and id:
 * "main" may occur in two packages but not twice in one.
 */
export function validateFamilies(
  families: readonly unknown[],
  issues: ProviderCatalogIssue[],
): void {
  const seen = new Set<string>();
  for (const [index, entry] of families.entries()) {
    const path = `families[${index}]`;
    const check = checksAt(path, issues);
    const family = membersOf(entry);
    // Built before either part has been checked, hence the use of shown, which copes with any
    // parsed value. Two entries lacking both ids become "undefined/undefined", so the second is
    // also reported as a duplicate.
    const fullId = `${shown(family.extensionId)}/${shown(family.id)}`;
    check(
      isPackageId(family.extensionId),
      "invalid_package_id",
      ".extensionId",
      "must be a verified package id",
    );
    check(
      isFamilyLocalId(family.id),
      "invalid_family_id",
      ".id",
      "must be a lower-case owner-local family id",
    );
    check(
      !seen.has(fullId),
      "duplicate_family_id",
      ".id",
      `family ${fullId} is declared more than once`,
    );
    seen.add(fullId);
    // Tests for the member's presence, not its value, so an owner of null is reported as well.
    // Accepting one would give ownership a second source beside extensionId.
    check(
      !Object.hasOwn(family, "owner"),
      "explicit_family_owner",
      ".owner",
      "family ownership is derived from the verified package id",
    );
    check(
      isFilledText(family.label),
      "missing_family_label",
      ".label",
      "must be a non-empty string",
    );
    check(
      isOptionalString(family.description),
      "invalid_family_description",
      ".description",
      "must be a string",
    );
    validateBranding(family.branding, `${path}.branding`, issues);
  }
}

export function validateBranding(
  branding: unknown,
  path: string,
  issues: ProviderCatalogIssue[],
): void {
  // Missing branding gives this one issue instead of separate ones for both assets and the accent
  // color.
  if (!hasMembers(branding)) {
    const message = "must declare monochrome SVG, color PNG, and accent color";
    issues.push({ zoda: "missing_family_branding", path, message });
    return;
  }
  validateBrandAsset(branding.monochromeSvg, "image/svg+xml", `${path}.monochromeSvg`, issues);
  validateBrandAsset(branding.colorPng, "image/png", `${path}.colorPng`, issues);
  const check = checksAt(path, issues);
  check(
    isAccentColor(branding.accentColor),
    "invalid_family_accent",
    ".accentColor",
    "must be an opaque six-digit sRGB hex color",
  );
}

/**
 * The caller supplies the media type that the slot requires, so a PNG declared under monochromeSvg
 * fails even though its type is valid for colorPng.
 */
export function validateBrandAsset(
  asset: unknown,
  mediaType: string,
  path: string,
  issues: ProviderCatalogIssue[],
): void {
  if (!hasMembers(asset)) {
    const message = "must reference a packaged brand resource";
    issues.push({ zoda: "missing_family_brand_asset", path, message });
    return;
  }
  const check = checksAt(path, issues);
  // Any "url" member is reported, even one that is null. Families from a server snapshot do carry
  // URLs, and splitFamilies takes them out beforehand.
  check(
    !Object.hasOwn(asset, "url"),
    "declared_brand_url",
    ".url",
    "resource URLs are derived by the host",
  );
  check(
    isPackageRelativePath(asset.path),
    "invalid_brand_asset_path",
    ".path",
    "must be a package-relative path without traversal",
  );
  // An exact comparison: "image/PNG" or a type with parameters is rejected.
  check(
    asset.mediaType === mediaType,
    "invalid_brand_asset_type",
    ".mediaType",
    `must be ${mediaType}`,
  );
  check(
    isAssetDigest(asset.digest),
    "invalid_brand_asset_digest",
    ".digest",
    "must be a lowercase SHA-256 digest",
  );
}
