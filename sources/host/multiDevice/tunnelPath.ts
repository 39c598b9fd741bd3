/** Only used to parse a bare path; any origin would do. */
const PLACEHOLDER_ORIGIN = "http://machine.invalid";

export function asRequest(input: RequestInfo | URL): Request | undefined {
  return typeof input === "object" && "url" in input ? input : undefined;
}

/** Strips the scheme and host from a URL, since a tunnel leads to exactly one machine. */
export function toTunnelPath(input: RequestInfo | URL): string {
  const address = asRequest(input)?.url ?? String(input);
  if (!/^[a-z][a-z\d+.-]*:\/\//i.test(address)) {
    return address.startsWith("/") ? address : `/${address}`;
  }
  const url = parseUrl(address);
  return url ? `${url.pathname || "/"}${url.search}${url.hash}` : address;
}

/**
 * Checks a control-hub path against the allow list. Returns the parsed form, so that the machine
 * cannot interpret it as a different endpoint from the one that was checked.
 */
export function toControlHubPath(
  input: RequestInfo | URL,
  allowedPaths: readonly string[],
): string {
  const url = parseUrl(toTunnelPath(input), PLACEHOLDER_ORIGIN);
  if (!url) throw new Error("Invalid control-hub tunnel path.");
  if (url.origin !== PLACEHOLDER_ORIGIN || !allowedPaths.includes(url.pathname)) {
    throw new Error("The control-hub tunnel only accepts its configured hub endpoint.");
  }
  return `${url.pathname}${url.search}${url.hash}`;
}

function parseUrl(address: string, base?: string): URL | null {
  try {
    return new URL(address, base);
  } catch {
    return null;
  }
}
