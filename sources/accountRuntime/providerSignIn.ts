/** Registers the ways in which this environment can sign in to an LLM provider. */
import type { ZanvoNativePlatform } from "@zanvo/zoda/desktop/desktopShell";
import { linkAbort } from "@zanvo/zoda/lib/abort";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { openExternalLink } from "@zanvo/zoda/platform/links";
import type { ProviderEnvironmentId } from "@zanvo/zoda/providers/catalog/providerCatalog";
import {
  connectBrowserOpenRouter,
  createCredentialAuthorizationAdapters,
  createCredentialFormAuthorizationAdapters,
  createProviderAuthorizationHost,
  createServerManagedAuthorizationAdapters,
  fetchProviderAuthorizationCatalog,
  PROVIDER_AUTHORIZATION_PROTOCOLS,
  type ProviderAuthorizationAdapter,
  type ProviderAuthorizationHost,
  supportsBrowserOpenRouter,
} from "@zanvo/zoda/providers/signIn";

/** `lifetime` aborts when the account closes. */
export function createProviderSignIn(
  platform: ZanvoNativePlatform,
  fetch: FetchFunction,
  lifetime: AbortSignal,
): ProviderAuthorizationHost {
  // Needs the browser platform, support for this sign-in and a window that can open popups. The
  // one flag decides both the advertised capability and the adapters, so the host does not claim a
  // popup that no adapter uses.
  const hasPopup =
    platform === "browser" &&
    supportsBrowserOpenRouter() &&
    typeof pageWindow()?.open === "function";
  return createProviderAuthorizationHost({
    environmentId: environmentOf(platform),
    capabilities: [
      "provider.credentials.write",
      "host.secure-secret-store",
      "provider.oauth.pkce",
      "provider.cli-proxy",
      ...(hasPopup ? (["host.browser.popup"] as const) : []),
    ],
    adapters: [
      ...createCredentialFormAuthorizationAdapters(["none", "api-key", "cli-proxy"]),
      ...createServerManagedAuthorizationAdapters({ fetch, openExternalUrl: openExternalLink }),
      ...(hasPopup ? openRouterAdapters(lifetime) : []),
    ],
    // The catalog is fetched when the host asks for it, through the same authorized fetch, and not
    // while the host is being built.
    loadProviderCatalogSnapshot: () => fetchProviderAuthorizationCatalog(fetch),
  });
}

/**
 * Desktop platforms get a prefix, so "macos" becomes "tauri-macos". A platform outside the four
 * named cases falls to the last id.
 */
function environmentOf(platform: ZanvoNativePlatform): ProviderEnvironmentId {
  switch (platform) {
    case "windows":
    case "macos":
    case "linux":
      return `tauri-${platform}`;
    case "browser":
      return "zoda-web-server";
    default:
      return "zanvo-ai-browser";
  }
}

/**
 * Called only when `hasPopup` holds, since its single method signs in through a popup and yields
 * the key as the `apiKey` credential.
 */
function openRouterAdapters(lifetime: AbortSignal): ProviderAuthorizationAdapter[] {
  return createCredentialAuthorizationAdapters(
    PROVIDER_AUTHORIZATION_PROTOCOLS.openRouterPkceKeyExchange,
    "browser-popup",
    [
      {
        providerId: "openrouter-api-key",
        methodId: "openrouter-account",
        credentialBinding: "apiKey",
        // Either signal cancels the sign-in: the caller's, which may be absent, or the closing of
        // the account.
        getValue(callerSignal) {
          // A key that arrived after the account closed could be stored in the next account.
          const { signal, release } = linkAbort([callerSignal, lifetime]);
          // The link is released on success and on failure alike. `lifetime` outlasts a single
          // sign-in, so links left on it would pile up with each attempt.
          return connectBrowserOpenRouter("/settings/providers", signal).finally(release);
        },
      },
    ],
  );
}
