import {
  DEFAULT_STANDALONE_SERVER_URL,
  readConfiguredStandaloneServerUrl,
} from "@zanvo/zoda/authV3/account/serverConnectionDefaults";
import { withoutTrailingSlashes } from "@zanvo/zoda/lib/urlPath";

export interface ServerUrlOptions {
  readonly zodaServerUrl?: string | null;
}

/** The given URL, else the configured one, else the loopback default. Never ends with a slash. */
export function resolveZodaServerUrl({ zodaServerUrl }: ServerUrlOptions = {}): string {
  const url = zodaServerUrl?.trim() || readConfiguredStandaloneServerUrl().trim();
  return url ? withoutTrailingSlashes(url) : DEFAULT_STANDALONE_SERVER_URL;
}

/** Every path is served by the one code server. */
export function resolveRequestBaseUrl(_path: string, options?: ServerUrlOptions): string {
  return resolveZodaServerUrl(options);
}

export function isAbsoluteHttpUrl(path: string): boolean {
  return /^https?:\/\//i.test(path);
}

export function isSameOrigin(url: string, serverUrl: string): boolean {
  return (
    URL.canParse(url) &&
    URL.canParse(serverUrl) &&
    new URL(url).origin === new URL(serverUrl).origin
  );
}
