/** The contract of the provider sign-in service. */

/** What a sign-in host offers. */
export interface ProviderAuthorizationContext {
  readonly environmentId: string;
  readonly hostCapabilities: readonly string[];
  /** By protocol id: the transports for which the host has an adapter. */
  readonly registeredAuthorizationTransports: Readonly<Record<string, readonly string[]>>;
}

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
