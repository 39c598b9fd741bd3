import { hasControlCharacters } from "./records";

/**
 * Untrusted values must enter a request path only through these functions. URL parsing resolves the
 * segments "." and "..", even with escaped dots, so such an id would redirect the request to a
 * different endpoint.
 */
const DOT_SEGMENT = /^(?:\.|%2e){1,2}$/i;

/** One path segment, URI-encoded. */
export function pathSegment(value: string): string {
  const encoded = encodeURIComponent(value);
  refuseDotSegment(encoded);
  return encoded;
}

/**
 * One path segment that the server needs unencoded, such as an id containing ":". URL parsing drops
 * control characters and trailing spaces, so either could hide a dot segment.
 */
export function verbatimPathSegment(value: string): string {
  if (/[/\\?#]/.test(value) || hasControlCharacters(value)) {
    throw new Error("The request path is invalid.");
  }
  refuseDotSegment(value.trim());
  return value;
}

/** An action that the server needs unencoded: words with "/" between them. */
export function actionPath(action: string): string {
  if (!/^[\w-]+(?:\/[\w-]+)*$/.test(action)) throw new Error("The request path is invalid.");
  return action;
}

/** Strips trailing slashes, so that a path can be appended. */
export function withoutTrailingSlashes(address: string): string {
  // A regular expression would take quadratic time on a long run of inner slashes.
  let end = address.length;
  while (address[end - 1] === "/") end -= 1;
  return address.slice(0, end);
}

function refuseDotSegment(segment: string): void {
  if (DOT_SEGMENT.test(segment)) throw new Error("The request path is invalid.");
}
