import { hasControlCharacters } from "./records";

/**
 * Ids and words from outside enter a request path only through these functions. URL parsing drops
 * the segments "." and "..", also when their dots are escaped, so such an id would reach another
 * endpoint than the one it was meant for.
 */
const DOT_SEGMENT = /^(?:\.|%2e){1,2}$/i;

/** One path segment, URI-encoded. */
export function pathSegment(value: string): string {
  const encoded = encodeURIComponent(value);
  refuseDotSegment(encoded);
  return encoded;
}

/**
 * One path segment that the server wants as it is, such as an id that keeps its ":". URL parsing also
 * drops control characters, and a space at the end, so either could hide a dot segment.
 */
export function verbatimPathSegment(value: string): string {
  if (/[/\\?#]/.test(value) || hasControlCharacters(value)) {
    throw new Error("The request path is invalid.");
  }
  refuseDotSegment(value.trim());
  return value;
}

/** The address or path in the form that another path can be put behind. */
export function withoutTrailingSlashes(address: string): string {
  // The regular expression for this takes quadratic time on a long run of inner slashes.
  let end = address.length;
  while (address[end - 1] === "/") end -= 1;
  return address.slice(0, end);
}

function refuseDotSegment(segment: string): void {
  if (DOT_SEGMENT.test(segment)) throw new Error("The request path is invalid.");
}
