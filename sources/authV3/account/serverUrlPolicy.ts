import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

/** Local account servers listen on the loopback interface, where plain HTTP never leaves the device. */
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "::1", "[::1]"];

export function isAccountServerTransportAllowed(url: URL): boolean {
  if (url.protocol === "https:") return true;
  return url.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname.toLowerCase());
}

/**
 * Every form in which people type an address calls this first, because they leave out "https://". A
 * server on this device has no certificate.
 */
export function completeServerUrl(address: string): string {
  const typed = address.trim();
  // The account client says that an address is required.
  if (!typed) return typed;
  const hasScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(typed);
  const url = hasScheme ? typed : `https://${typed}`;
  if (!URL.canParse(url)) {
    throw new Error(`“${typed}” is not a server address. Enter one like https://your-server.`);
  }
  const isLocal = LOOPBACK_HOSTS.includes(new URL(url).hostname);
  return !hasScheme && isLocal ? `http://${typed}` : url;
}

/**
 * Validates the URL and strips surrounding whitespace and trailing slashes. `name` labels it in the
 * error message.
 */
export function normalizeServerUrl(
  serverUrl: string | null | undefined,
  name = "Server URL",
): string {
  const typed = serverUrl?.trim();
  if (!typed) throw new Error(`${name} is required.`);
  const normalized = withoutTrailingSlashes(typed);
  if (!isAccountServerTransportAllowed(new URL(normalized))) {
    throw new Error("Remote account servers must use HTTPS.");
  }
  return normalized;
}
