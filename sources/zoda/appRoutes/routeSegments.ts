/** How ids become path segments and back, and the rules that ids in routes must meet. */

import { hasControlCharacters, isBoundedText, isFilledText } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";

export const isExactIdentity = (value: unknown): value is string =>
  isBoundedText(value, 200) && value === value.trim();
export const isOpaqueWorkspaceId = (value: unknown): value is string =>
  isBoundedText(value, 512) && isFilledText(value);
export const isJourneyIdentifier = matching(/^[\w.:-]{1,160}$/);
export const isQaIdentifier = matching(/^[\w.-]{1,160}$/);
export const isStudioItemIdentifier = matching(/^[A-Za-z0-9][\w.-]{0,159}$/);
export const isMappedScreenIdentifier = matching(/^mapped-[0-9a-f]{24}$/);
export const isSourceMapGenerationId = matching(/^[0-9a-f]{64}$/);
export const isMapNodeId = (value: unknown): value is string =>
  isBoundedText(value, 512) && value.startsWith("screen:");

function matching(pattern: RegExp): (value: unknown) => value is string {
  return (value): value is string => typeof value === "string" && pattern.test(value);
}

/** Encodes an id unchanged, surrounding spaces included. Throws for a blank id, "." and "..". */
export function identitySegment(value: string, field: string): string {
  if (!isFilledText(value)) throw new Error(`${field} is required`);
  return pathSegment(value);
}

export function trimmedSegment(value: string, field: string): string {
  return identitySegment(value.trim(), field);
}

/** "/" and the trimmed id, after `prefix`; nothing for a missing or blank id. */
export function optionalSegment(value: string | null | undefined, prefix = ""): string {
  return isFilledText(value) ? `${prefix}/${pathSegment(value.trim())}` : "";
}

export function decodeUriComponentOrNull(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

/** False for a text with an unpaired surrogate. */
export function isUriEncodable(text: string): boolean {
  try {
    encodeURIComponent(text);
    return true;
  } catch {
    return false;
  }
}

/** Null when the segment does not decode, is blank, or `next` throws. */
export function decodeRouteSegments<Result>(
  segment: string,
  next: (decoded: string) => Result,
): Result | null {
  try {
    const decoded = decodeURIComponent(segment);
    return isFilledText(decoded) ? next(decoded) : null;
  } catch {
    return null;
  }
}

/** A route of the given fields and decoded id segments, without the undefined ones. Null when an id is invalid. */
export function withDecodedIds<
  const Fields extends object,
  Ids extends Record<string, string | undefined>,
>(fields: Fields, segments: Ids): (Fields & Ids) | null {
  const route = { ...fields, ...segments };
  for (const [name, value] of Object.entries(route)) {
    if (value === undefined) Reflect.deleteProperty(route, name);
  }
  for (const [name, segment] of Object.entries(segments)) {
    if (segment === undefined) continue;
    const decoded = decodeRouteSegments(segment, (id) => id);
    if (decoded === null) return null;
    Reflect.set(route, name, decoded);
  }
  return route;
}

/**
 * Whether a URL parser would read the path differently than we do. It resolves "." and "..", also when
 * they are escaped, turns "\" into "/" and drops tabs and line breaks, so "/lines/../manager" would pass
 * as a Lines route and open another page.
 */
export function isAmbiguousPath(path: string): boolean {
  return hasControlCharacters(path) || /\\|\/(?:\.|%2e){1,2}(?:\/|$)/i.test(path);
}

/** A file or directory path as one segment that contains neither "%" nor "/". */
export function encodeRoutePathValue(path: string): string {
  const encoded =
    path === "." || path === ".." ? "%2E".repeat(path.length) : encodeURIComponent(path);
  return encoded.replaceAll("~", "%7E").replaceAll("%", "~");
}

export function decodeRoutePathValue(text: string): string | null {
  return decodeRouteSegments(text.replaceAll("~", "%"), (path) => path);
}

/** The text before the first separator and the text after it, which is undefined without a separator. */
export function splitAtFirst(text: string, separator: string): [string, string | undefined] {
  const index = text.indexOf(separator);
  return index < 0 ? [text, undefined] : [text.slice(0, index), text.slice(index + 1)];
}
