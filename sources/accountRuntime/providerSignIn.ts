/** Registers the ways in which this environment can sign in to an LLM provider. */
import type { ZanvoNativePlatform } from "@zanvo/zoda/desktop/desktopShell";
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
import type { AuthorizedFetch } from "./runtimeTypes";

export function createProviderSignIn(
  platform: ZanvoNativePlatform,
  fetch: AuthorizedFetch,
): ProviderAuthorizationHost {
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
      ...(hasPopup ? openRouterAdapters() : []),
    ],
    loadProviderCatalogSnapshot: () => fetchProviderAuthorizationCatalog(fetch),
  });
}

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

function openRouterAdapters(): ProviderAuthorizationAdapter[] {
  return createCredentialAuthorizationAdapters(
    PROVIDER_AUTHORIZATION_PROTOCOLS.openRouterPkceKeyExchange,
    "browser-popup",
    [
      {
        providerId: "openrouter-api-key",
        methodId: "openrouter-account",
        credentialBinding: "apiKey",
        getValue: (signal) => connectBrowserOpenRouter("/settings/providers", signal),
      },
    ],
  );
}
