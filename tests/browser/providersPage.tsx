/** A real code host with its sign-in service, and provider marks, for tests that drive the page. */
import { createStandaloneZanvoZodaHost } from "@zanvo/zoda/codeHost/standaloneHost";
import { setDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import {
  LlmProviderCutoutMark,
  LlmProviderMark,
} from "@zanvo/zoda/providers/catalog/branding/providerMarks";
import {
  completeBrowserOpenRouterOAuthCallback,
  connectBrowserOpenRouter,
  createCredentialAuthorizationAdapters,
  createCredentialFormAuthorizationAdapters,
  createProviderAuthorizationHost,
  createServerManagedAuthorizationAdapters,
  fetchProviderAuthorizationCatalog,
  OPENROUTER_CALLBACK_PATH_PREFIX,
  ProviderAuthorizationError,
  type ProviderAuthorizationHost,
  type ProviderAuthorizationResult,
} from "@zanvo/zoda/providers/signIn";
import { createRoot } from "react-dom/client";

export { listLlmProviders } from "@zanvo/zoda/providers/catalog/catalogStore";
export * from "@zanvo/zoda/providers/catalog/control/integrationAccounts";

// The popup sign-in comes back to a path under this prefix, so this module runs in the popup as
// well and finishes the sign-in as soon as it loads there.
if (location.pathname.startsWith(OPENROUTER_CALLBACK_PATH_PREFIX))
  completeBrowserOpenRouterOAuthCallback();

/**
 * openAccount registers the popup adapter under this pair and startPopupSignIn connects with it,
 * so both name the same method.
 */
const POPUP_METHOD = { providerId: "openrouter-api-key", methodId: "openrouter-account" };

/**
 * Unset until openAccount runs, and replaced by each further call, so startPopupSignIn needs an
 * opened account first.
 */
export let signIn: ProviderAuthorizationHost;
export const openedUrls: string[] = [];

export function openAccount(account: {
  serverUrl: string;
  accountId: string;
  accessToken: string;
}): void {
  const { serverUrl, accountId, accessToken } = account;
  const host = createStandaloneZanvoZodaHost({ serverUrl, accessToken, serverPersistence: true });
  // The catalogue and the server-managed sign-ins share this host's own fetch.
  const { fetch } = host.api;
  signIn = createProviderAuthorizationHost({
    environmentId: "zoda-web-server",
    capabilities: ["provider.credentials.write", "provider.oauth.pkce", "host.browser.popup"],
    loadProviderCatalogSnapshot: () => fetchProviderAuthorizationCatalog(fetch),
    adapters: [
      ...createCredentialFormAuthorizationAdapters(["api-key"]),
      ...createServerManagedAuthorizationAdapters({
        fetch,
        // Records the address instead of opening it, so a test can read where the sign-in would
        // have led. The list is not emptied between accounts.
        openExternalUrl: async (url) => openedUrls.push(url),
      }),
      ...createCredentialAuthorizationAdapters(
        "provider.openrouter-pkce-key-exchange",
        "browser-popup",
        [
          {
            ...POPUP_METHOD,
            credentialBinding: "apiKey",
            getValue: (signal) => connectBrowserOpenRouter("/", signal),
          },
        ],
      ),
    ],
  });
  // The sign-in host is attached before the code host becomes the default, so whoever reads the
  // default finds both together.
  host.ui = { accountSession: { accountId, serverUrl }, providerAuthorization: signIn };
  setDefaultZanvoZodaHost(host);
}

let popupSignIn = new AbortController();
export let popupOutcome: Promise<ProviderAuthorizationResult | { zoda?: string; message: string }>;

/**
 * Each attempt gets a fresh controller, because an aborted one stays aborted. A failure becomes a
 * plain object, so popupOutcome resolves either way and a cancelled sign-in leaves no unhandled
 * rejection. The zoda field is filled only for a ProviderAuthorizationError.
 */
export function startPopupSignIn(): void {
  popupSignIn = new AbortController();
  popupOutcome = signIn
    .connect(POPUP_METHOD, { signal: popupSignIn.signal })
    .catch((error: Error) => ({
      zoda: error instanceof ProviderAuthorizationError ? error.zoda : undefined,
      message: error.message,
    }));
}

/**
 * Reaches only the latest attempt, since startPopupSignIn replaces the controller.
 */
export function cancelPopupSignIn(): void {
  popupSignIn.abort();
}

/** Shows the three kinds of mark for each id, in an element that has that id. */
export function showMarks(providerIds: readonly string[]): void {
  // Each call adds another main element with its own root, and earlier marks stay on the page.
  createRoot(document.body.appendChild(document.createElement("main"))).render(
    providerIds.map((id) => (
      <section key={id} id={id}>
        <LlmProviderMark providerId={id} />
        <LlmProviderMark providerId={id} appearance="monochrome" color="#FF0000" />
        <LlmProviderCutoutMark providerId={id} />
      </section>
    )),
  );
}
