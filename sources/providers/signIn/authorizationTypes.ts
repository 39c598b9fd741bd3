/** The records that every provider sign-in shares. */
import type { ProviderAuthorizationContext } from "../catalog/catalogTypes";

export type { ProviderAuthorizationContext };

export const PROVIDER_AUTHORIZATION_PROTOCOLS = {
  oauth2AuthorizationZoda: "oauth2-authorization-code",
  openRouterPkceKeyExchange: "provider.openrouter-pkce-key-exchange",
  openAiCodexOAuth: "provider.openai-codex-oauth",
  geminiOAuth: "provider.gemini-oauth",
  managedCliProxyOAuth: "provider.managed-cliproxy-oauth",
} as const;

export const PROVIDER_AUTHORIZATION_CAPABILITIES = {
  credentialWrite: "provider.credentials.write",
  oauthPkce: "provider.oauth.pkce",
  browserPopup: "host.browser.popup",
  secureSecretStore: "host.secure-secret-store",
  browserRelay: "provider.oauth.browser-relay",
} as const;

export interface ProviderAuthorizationRequest {
  readonly providerId: string;
  readonly methodId: string;
  /** An existing provider account to connect again. */
  readonly targetIntegrationAccountId?: string;
  /** The id of a continuation returned earlier, and the user's choice in it. */
  readonly continuationId?: string;
  readonly choiceId?: string;
}

export interface ProviderAuthorizationAvailability {
  readonly available: boolean;
  readonly selectedTransport?: string;
  readonly reasonZoda?: string;
  /** A sentence for the user. */
  readonly reason?: string;
}

export type ProviderCredentialValue = string | number | boolean;

export interface ProviderAuthorizationContinuation {
  readonly id: string;
  readonly kind: string;
  readonly label: string;
  readonly choices: readonly {
    readonly id: string;
    readonly label: string;
    readonly description?: string;
  }[];
}

export type ProviderAuthorizationResult =
  /** The caller stores these values, keyed by credential binding, in an integration account. */
  | {
      readonly kind: "credentials";
      readonly values: Readonly<Record<string, ProviderCredentialValue>>;
    }
  /** The server has stored the connected account itself. */
  | {
      readonly kind: "server-stored";
      readonly account: {
        readonly id: string;
        readonly provider: string;
        readonly authMethodId?: string;
      };
    }
  /** The user must choose; the caller sends the choice through `complete`. */
  | { readonly kind: "continuation"; readonly continuation: ProviderAuthorizationContinuation };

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
  readonly protocol: string;
  readonly transport: string;
  /** Absent or empty means every environment. */
  readonly supportedEnvironments?: readonly string[];
  readonly requiredCapabilities?: readonly string[];
  readonly connect: AdapterOperation<unknown>;
  readonly complete?: AdapterOperation<unknown>;
  readonly cancel?: AdapterOperation<void>;
}

export interface ProviderAuthorizationOptions {
  readonly signal?: AbortSignal;
}

/** The sign-in service of one account runtime. */
export interface ProviderAuthorizationHost {
  getContext(): ProviderAuthorizationContext;
  availability(request: ProviderAuthorizationRequest): Promise<ProviderAuthorizationAvailability>;
  connect(
    request: ProviderAuthorizationRequest,
    options?: ProviderAuthorizationOptions,
  ): Promise<ProviderAuthorizationResult>;
  complete(
    request: ProviderAuthorizationRequest,
    options?: ProviderAuthorizationOptions,
  ): Promise<ProviderAuthorizationResult>;
  cancel(
    request: ProviderAuthorizationRequest,
    options?: ProviderAuthorizationOptions,
  ): Promise<void>;
}

/** Sends a request to the account's code server and returns the response whatever its status. */
export type CodeServerFetch = (path: string, init?: RequestInit) => Promise<Response>;
