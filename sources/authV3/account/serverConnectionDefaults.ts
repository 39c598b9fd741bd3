import { buildSettings } from "@zanvo/zoda/platform/buildSettings";

/** The URL of the local Zoda server, on a desktop install or on the phone itself. */
export const DEFAULT_STANDALONE_SERVER_URL = "http://127.0.0.1:13040";

const FIRST_UNPRIVILEGED_PORT = 1024;

/**
 * Returns the standalone server URL from the page's override, the build settings or the default.
 */
export function readConfiguredStandaloneServerUrl(): string {
  const page = globalThis.location as Location | undefined;
  return (
    (page && (packagedUiServerUrl(page) ?? browserServerUrl(page))) ??
    buildSettings.zodaServerUrl ??
    buildSettings.serverUrl ??
    DEFAULT_STANDALONE_SERVER_URL
  );
}

/**
 * The desktop shell may point its packaged UI at another local server. Only an own data property of
 * the global object counts: an inherited property or a getter was not set by the shell.
 */
function packagedUiServerUrl(page: Location): string | null {
  const isPackagedUi =
    page.port === "" &&
    ((page.protocol === "https:" && page.hostname === "tauri.localhost") ||
      (page.protocol === "tauri:" && page.hostname === "localhost"));
  if (!isPackagedUi || !("__TAURI_INTERNALS__" in globalThis)) return null;

  const name = "__ZANVO_PACKAGED_UI_SERVER_URL";
  const override: unknown = Object.getOwnPropertyDescriptor(globalThis, name)?.value;
  const url = readLoopbackUrl(override);
  if (!url || url.origin !== override || url.origin === DEFAULT_STANDALONE_SERVER_URL) return null;
  return Number(url.port) >= FIRST_UNPRIVILEGED_PORT ? url.origin : null;
}

function browserServerUrl(page: Location): string | null {
  if (page.protocol !== "http:" && page.protocol !== "https:") return null;
  const isLoopbackPage = page.protocol === "http:" && page.hostname === "127.0.0.1";
  const override = isLoopbackPage && Reflect.get(globalThis, "__ZANVO_E2E_BROWSER_SERVER_URL");
  return readLoopbackUrl(override)?.origin ?? buildSettings.browserServerUrl;
}

/** Accepts only a plain HTTP URL on 127.0.0.1 without credentials, path, query or fragment. */
function readLoopbackUrl(value: unknown): URL | null {
  if (typeof value !== "string" || !URL.canParse(value)) return null;
  const url = new URL(value);
  const isBare = url.href === `${url.origin}/`;
  return isBare && url.protocol === "http:" && url.hostname === "127.0.0.1" ? url : null;
}
