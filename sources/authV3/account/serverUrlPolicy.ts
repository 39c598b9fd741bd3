import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

/** Local account servers listen on the loopback interface, where plain HTTP never leaves the device. */
const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "::1", "[::1]"];

export function isAccountServerTransportAllowed(url: URL): boolean {
  if (url.protocol === "https:") return true;
  return url.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname.toLowerCase());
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
