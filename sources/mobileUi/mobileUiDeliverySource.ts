/*
 * Chooses where a mobile UI is loaded from, using the capabilities a server reports. Servers that
 * don't speak the expected API are rejected with an error telling the user what to update; for the
 * others, the choice may depend on whether their product version maps to a published release.
 */
import type { AuthV3Capabilities } from "@zanvo/zoda/authV3/account/capabilities";
import { isReleaseVersion } from "./valueForms";

/** Where a profile's mobile UI comes from. */
export type MobileUiDeliverySource = "paired-backend" | "published-feed" | "none";

const MOBILE_UI_API_VERSION = 1;

export function selectMobileUiDeliverySource({
  capabilities,
  runHere,
}: {
  readonly capabilities: Pick<
    AuthV3Capabilities,
    "mobileUiApiVersion" | "canServeMobileUi" | "productVersion"
  >;
  readonly runHere: boolean;
}): MobileUiDeliverySource {
  const { mobileUiApiVersion, canServeMobileUi, productVersion } = capabilities;
  // Strict equality, so a newer API version fails as well as a missing one.
  const speaksApi = mobileUiApiVersion === MOBILE_UI_API_VERSION;
  if (runHere) {
    // Only an explicit false passes; undefined means the server did not say, and ends in the
    // error.
    if (speaksApi && canServeMobileUi === false) return "published-feed";
    throw new Error(
      "Update Zanvo Android Service from Google Play before opening Run here with this Zanvo Zoda version.",
    );
  }
  if (!speaksApi || canServeMobileUi === undefined) {
    throw new Error("Update Zanvo on your computer, then open it here again.");
  }
  if (canServeMobileUi) return "paired-backend";
  return publishedMobileUiVersionFor(productVersion) ? "published-feed" : "none";
}

/**
 * The published release for the computer's version; null for a local build or an invalid version.
 */
export function publishedMobileUiVersionFor(productVersion: string | undefined): string | null {
  if (!productVersion || productVersion.endsWith("+local")) return null;
  const [version] = productVersion.split("+");
  return isReleaseVersion(version) ? version : null;
}
