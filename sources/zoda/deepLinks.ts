/** Links from notifications and server records are untrusted. They are followed only through this allowlist. */

import { parseAppLink, ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { openExternalLink } from "@zanvo/zoda/platform/links";
import { isSafeStandaloneLaunchPath } from "./appRoutes/parser/parseRoute";
import { isUriEncodable, splitAtFirst } from "./appRoutes/routeSegments";
import { isManagerPath } from "./managerRoutes";

const ALLOWED_MANAGER_LINKS = [
  /^\/manager\/diagnostics$/,
  /^\/manager\/services$/,
  /^\/manager\/services\?service=external(?::|%3[Aa])[a-z0-9-]{1,48}$/,
  /^\/manager\/services\?service=package(?::|%3[Aa])[a-f0-9]{32}$/,
  /^\/manager\/machine-setup(?:\?machine=[\w-]{1,200})?$/,
  /^\/manager\/connected-services(?:\?connection=[\w-]{1,200})?$/,
];

/** Receives an accepted manager path, query included. */
export type AppDeepLinkNavigator = (path: string) => void;

let managerNavigator: AppDeepLinkNavigator | null = null;

/** The app path of an allowed path or scheme link; null for anything else. */
export function canonicalAppPathFromDeepLink(link: unknown): string | null {
  if (!isFilledText(link) || !isUriEncodable(link)) return null;
  const text = link.trim();
  const path = text.startsWith("/") ? text : pathOfSchemeLink(text);
  if (!path?.startsWith("/")) return null;
  return ALLOWED_MANAGER_LINKS.some((pattern) => pattern.test(path)) ||
    isSafeStandaloneLaunchPath(path)
    ? path
    : null;
}

function pathOfSchemeLink(text: string): string | null {
  const url = parseAppLink(text);
  if (!url || url.username || url.password || url.port) return null;
  // In "zanvocode://sessions/s1" the first path segment parses as the host.
  const path = url.hostname ? `/${url.hostname}${url.pathname}` : url.pathname || "/";
  return `${path}${url.search}${url.hash}`;
}

export function nativeAppDeepLinkFromPath(link: unknown): string | null {
  const path = canonicalAppPathFromDeepLink(link);
  return path && schemeLinkOf(path);
}

function schemeLinkOf(path: string): string {
  return `${ZANVO_ZODA_SCHEME}://${path}`;
}

/** Resolves to whether the link was handed to a navigator or to the system. Never rejects. */
export async function openCanonicalAppDeepLink(
  link: unknown,
  navigate?: (path: string) => unknown,
): Promise<boolean> {
  const path = canonicalAppPathFromDeepLink(link);
  if (!path) return false;
  const open = (isManagerPath(splitAtFirst(path, "?")[0]) && managerNavigator) || navigate;
  try {
    await (open ? open(path) : openExternalLink(schemeLinkOf(path)));
    return true;
  } catch {
    return false;
  }
}

/** The latest registration wins. The returned function never removes a newer one. */
export function registerAppDeepLinkNavigator(navigator: AppDeepLinkNavigator): () => void {
  managerNavigator = navigator;
  return () => {
    if (managerNavigator === navigator) managerNavigator = null;
  };
}
