/** Links that open the drawer, such as "zanvocode://drawer?tab=pins&ask=1". */
import { MAX_LINK_LENGTH, ZANVO_ZODA_SCHEME } from "@zanvo/zoda/lib/appLinks";
import {
  isMobileDrawerTab,
  type MobileDrawerOpenOptions,
  type MobileDrawerTab,
} from "./drawerState";

const PROTOCOLS = ["zanvo:", `${ZANVO_ZODA_SCHEME}:`];

export interface MobileDrawerLinkOptions {
  readonly tab: MobileDrawerTab | null;
  readonly ask: boolean;
}

/**
 * The link is trimmed before its length is checked, and input that is not a string ends as null. A
 * drawer link with unusable parameters still parses: "?tab=settings&ask=yes" gives a null tab and
 * a false ask, so the drawer opens without them.
 */
export function parseMobileDrawerLink(link: unknown): MobileDrawerLinkOptions | null {
  const url = typeof link === "string" ? parseUrl(link.trim()) : null;
  if (!url || !isDrawerUrl(url)) return null;
  const parameter = (name: string) => url.searchParams.get(name)?.trim().toLowerCase();
  const tab = parameter("tab");
  const ask = parameter("ask");
  return { tab: isMobileDrawerTab(tab) ? tab : null, ask: ask === "1" || ask === "true" };
}

/** Test this before the app's deep link allowlist, which knows no drawer route. */
export function isMobileDrawerLink(link: unknown): boolean {
  return parseMobileDrawerLink(link) !== null;
}

export function mobileDrawerOpenOptions({
  tab,
  ask,
}: MobileDrawerLinkOptions): MobileDrawerOpenOptions {
  // Spreading null or false adds no key, so the result holds just the options that the link really
  // set.
  return { ...(tab && { tab }), ...(ask && { ask }) };
}

function isDrawerUrl(url: URL): boolean {
  if (!PROTOCOLS.includes(url.protocol) || url.username || url.password || url.port) return false;
  // The URL parser lowercases the host only for web schemes.
  const segments = [url.hostname, ...url.pathname.split("/")].filter(Boolean);
  return segments.join("/").toLowerCase() === "drawer";
}

function parseUrl(text: string): URL | null {
  return text.length <= MAX_LINK_LENGTH && URL.canParse(text) ? new URL(text) : null;
}
