/** Turns the asset paths in a manifest into URLs on the code server. */
import { getZanvoZodaServerUrlSync } from "@zanvo/zoda/host/http";
import { pathSegment, withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";
import { catalogExtensionAssetPrefix, extensionAssetPrefix } from "@zanvo/zoda/server/apiPaths";

/**
 * Addresses with these schemes are used as they are; anything else is taken as a path in the
 * extension's folder.
 */
const COMPLETE_URL = /^(?:https?|data|blob):/i;

/** The id or path would leave the extension's asset folder, or cannot be encoded. */
export class InvalidAssetPathError extends Error {
  override readonly name = "InvalidAssetPathError";
}

export function resolveExtensionAssetUrl(extensionId: string, path: string): string {
  return resolveAssetUrl(extensionAssetPrefix, extensionId, path);
}

export function resolveCatalogExtensionAssetUrl(extensionId: string, path: string): string {
  return resolveAssetUrl(catalogExtensionAssetPrefix, extensionId, path);
}

function resolveAssetUrl(
  prefixOf: (id: string) => string,
  extensionId: string,
  path: string,
): string {
  const trimmed = path.trim();
  // An empty path stays empty instead of becoming the URL of the folder itself.
  if (trimmed === "" || COMPLETE_URL.test(trimmed)) return trimmed;
  // Read outside the `try`, so a failure here is not reported as a bad asset path.
  const serverUrl = withoutTrailingSlashes(getZanvoZodaServerUrlSync());
  try {
    // Empty segments are dropped: "/img//a.png" becomes "img/a.png".
    const segments = trimmed
      .split("/")
      .filter(Boolean)
      .map((segment) => (segment === "." ? segment : pathSegment(segment)));
    // No slash is added after the prefix, so the prefix must end with its own. A bad id that makes
    // `prefixOf` throw gives the same error as a bad path.
    return `${serverUrl}${prefixOf(extensionId)}${segments.join("/")}`;
  } catch (cause) {
    throw new InvalidAssetPathError("The extension asset path is invalid.", { cause });
  }
}
