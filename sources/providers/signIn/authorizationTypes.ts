/** What the adapters of provider sign-in share. */
import type { ProviderAuthorizationRequest } from "@zanvo/zoda/host/providerAuthorization";

export const PROVIDER_AUTHORIZATION_PROTOCOLS = {
  oauth2AuthorizationZoda: "oauth2-authorization-code",
  openRouterPkceKeyExchange: "provider.openrouter-pkce-key-exchange",
  openAiCodexOAuth: "provider.openai-codex-oauth",
  geminiOAuth: "provider.gemini-oauth",
  managedCliProxyOAuth: "provider.managed-cliproxy-oauth",
} as const;

/**
 * These strings are compared with what a host lists: a method that requires
 * provider.credentials.write is unavailable on a host with an empty list.
 */
export const PROVIDER_AUTHORIZATION_CAPABILITIES = {
  credentialWrite: "provider.credentials.write",
  oauthPkce: "provider.oauth.pkce",
  browserPopup: "host.browser.popup",
  secureSecretStore: "host.secure-secret-store",
  browserRelay: "provider.oauth.browser-relay",
} as const;

export interface ProviderAuthorizationCall {
  readonly signal?: AbortSignal;
  readonly selectedTransport: string;
}

type AdapterOperation<Result> = (
  request: ProviderAuthorizationRequest,
  call: ProviderAuthorizationCall,
) => Promise<Result>;

/** Carries one protocol over one transport. The dispatcher validates what it returns. */
export interface ProviderAuthorizationAdapter {
  /**
   * Together with the transport this identifies an adapter within a host, which refuses a second
   * one for the same pair.
   */
  readonly protocol: string;
  readonly transport: string;
  /** Absent or empty means every environment. */
  readonly supportedEnvironments?: readonly string[];
  /**
   * If the host lacks one of these, another adapter can still be chosen for a different transport
   * of the method.
   */
  readonly requiredCapabilities?: readonly string[];
  /**
   * Typed as unknown because the result may come straight from a server; an adapter need not check
   * it in full.
   */
  readonly connect: AdapterOperation<unknown>;
  readonly complete?: AdapterOperation<unknown>;
  readonly cancel?: AdapterOperation<void>;
}
