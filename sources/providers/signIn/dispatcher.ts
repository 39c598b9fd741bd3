/*
 * Chooses an adapter for a sign-in request and runs one step of the sign-in through it. A request
 * is first resolved to its catalog method, then an optional catalog verdict can refuse it, and
 * only then are the environment, the capabilities and the method's transports matched against the
 * registered adapters. Asking for availability and running a step share this path, but the first
 * returns a refusal as data while the second throws it. Adapters are registered during
 * construction, and later calls only read that table.
 */
import type {
  ProviderAuthorizationAvailability,
  ProviderAuthorizationContext,
  ProviderAuthorizationRequest,
  ProviderAuthorizationResult,
} from "@zanvo/zoda/host/providerAuthorization";
import type { ProviderAuthMethod } from "../catalog/catalogTypes";
import { ProviderAuthorizationError, throwIfCancelled } from "./authorizationError";
import type { ProviderAuthorizationAdapter } from "./authorizationTypes";
import { validateAuthorizationResult } from "./resultValidation";

const METHOD_UNAVAILABLE = "This sign-in method is unavailable.";

/** Looks requests up in a trusted catalog; a caller never supplies the method itself. */
export interface ProviderAuthorizationResolvers {
  resolveMethod(request: ProviderAuthorizationRequest): Promise<ProviderAuthMethod | undefined>;
  /**
   * Optional: without it, or when it resolves to undefined, the catalog raises no objection and
   * the adapter selection alone decides.
   */
  resolveAvailability?(
    request: ProviderAuthorizationRequest,
  ): Promise<ProviderAuthorizationAvailability | undefined>;
}

export interface ProviderAuthorizationDispatcherOptions extends ProviderAuthorizationResolvers {
  readonly environmentId: string;
  readonly capabilities: readonly string[];
  readonly adapters: readonly ProviderAuthorizationAdapter[];
}

/**
 * The adapter and transport are set only when the availability is positive; a refusal carries
 * nothing but its reason.
 */
export interface AdapterSelection {
  readonly adapter?: ProviderAuthorizationAdapter;
  readonly transport?: string;
  readonly availability: ProviderAuthorizationAvailability;
}

/** Runs a provider's sign-in method through the one adapter that can carry it on this host. */
export class ProviderAuthorizationDispatcher {
  /**
   * Keyed by protocol, then by transport, so one protocol can have several adapters as long as
   * their transports differ.
   */
  private readonly adaptersByProtocol = new Map<
    string,
    Map<string, ProviderAuthorizationAdapter>
  >();

  constructor(private readonly options: ProviderAuthorizationDispatcherOptions) {
    for (const adapter of options.adapters) this.register(adapter);
  }

  /**
   * The lists are copied, so a caller that changes the returned context does not alter what the
   * dispatcher checks against.
   */
  getContext(): ProviderAuthorizationContext {
    return {
      environmentId: this.options.environmentId,
      hostCapabilities: [...this.options.capabilities],
      registeredAuthorizationTransports: Object.fromEntries(
        [...this.adaptersByProtocol].map(([protocol, adapters]) => [
          protocol,
          [...adapters.keys()],
        ]),
      ),
    };
  }

  async availability(
    request: ProviderAuthorizationRequest,
  ): Promise<ProviderAuthorizationAvailability> {
    const method = await this.options.resolveMethod(request);
    if (!method) return refusal("method-not-found", METHOD_UNAVAILABLE).availability;
    // The catalog's refusal takes precedence over a local one; adapters are considered only when
    // it has none.
    return (await this.catalogRefusal(request)) ?? this.selectAdapter(method).availability;
  }

  connect(
    request: ProviderAuthorizationRequest,
    signal?: AbortSignal,
  ): Promise<ProviderAuthorizationResult> {
    return this.run("connect", request, signal);
  }

  complete(
    request: ProviderAuthorizationRequest,
    signal?: AbortSignal,
  ): Promise<ProviderAuthorizationResult> {
    return this.run("complete", request, signal);
  }

  /** Ignores the catalog's verdict: a sign-in that has begun can always be abandoned. */
  async cancel(request: ProviderAuthorizationRequest, signal?: AbortSignal): Promise<void> {
    const method = await this.options.resolveMethod(request);
    // An unknown method, a method with no usable adapter and an adapter without a cancel step all
    // end quietly, with nothing called.
    const adapter = method && this.selectAdapter(method).adapter;
    await adapter?.cancel?.(request, { signal, selectedTransport: adapter.transport });
  }

  selectAdapter(method: ProviderAuthMethod): AdapterSelection {
    if (!this.runsIn(method.supportedEnvironments)) {
      return refusal(
        "environment-unsupported",
        "This sign-in method is not available in this environment.",
      );
    }
    // After this guard the variable is undefined again, and the loop reuses it for what the
    // adapters lack.
    let missing = this.firstMissing(method.requiredCapabilities);
    if (missing !== undefined) return capabilityRefusal(missing);

    // The method's own order of transports is the preference: the first one with an adapter that
    // fits this host wins, whatever the order of registration.
    for (const transport of method.transports ?? []) {
      const adapter = this.adaptersByProtocol.get(method.protocol)?.get(transport);
      if (!adapter || !this.runsIn(adapter.supportedEnvironments)) continue;
      const lacking = this.firstMissing(adapter.requiredCapabilities);
      if (lacking === undefined) {
        return {
          adapter,
          transport,
          availability: { available: true, selectedTransport: transport },
        };
      }
      // Keeps the first shortfall for the final message. If the first transport has no adapter,
      // the second lacks "x" and the third lacks "y", the refusal names "x".
      missing ??= lacking;
    }
    // Nothing missing means that no adapter matched at all, or that none of those that matched
    // runs in this environment.
    return missing === undefined
      ? refusal("adapter-unsupported", "This host does not support the declared sign-in protocol.")
      : capabilityRefusal(missing);
  }

  private async run(
    step: "connect" | "complete",
    request: ProviderAuthorizationRequest,
    signal: AbortSignal | undefined,
  ): Promise<ProviderAuthorizationResult> {
    const method = await this.options.resolveMethod(request);
    if (!method) throw new ProviderAuthorizationError("unsupported", METHOD_UNAVAILABLE);
    // Asked again for each step, so a sign-in that was available when it was offered can still be
    // refused when it starts or completes.
    const refused = await this.catalogRefusal(request);
    if (refused)
      throw new ProviderAuthorizationError("unavailable", refused.reason ?? METHOD_UNAVAILABLE);

    const { adapter, availability } = this.selectAdapter(method);
    const operation = adapter?.[step];
    if (!adapter || !operation) {
      // A missing connect step counts as the method being unavailable, while a missing complete
      // step means that the chosen adapter does not support that operation.
      const zoda = step === "connect" ? "unavailable" : "unsupported";
      throw new ProviderAuthorizationError(zoda, availability.reason ?? METHOD_UNAVAILABLE);
    }
    throwIfCancelled(signal);
    // The step was read off the adapter as a plain function, so it is called with the adapter as
    // its receiver; otherwise an adapter that uses "this" would break.
    const result = await operation.call(adapter, request, {
      signal,
      selectedTransport: adapter.transport,
    });
    // An adapter may finish despite an abort; its result is then discarded before validation.
    throwIfCancelled(signal);
    return validateAuthorizationResult(result, method, request);
  }

  private async catalogRefusal(
    request: ProviderAuthorizationRequest,
  ): Promise<ProviderAuthorizationAvailability | undefined> {
    const verdict = await this.options.resolveAvailability?.(request);
    // Yields only a negative verdict. Both a positive one and a missing one become undefined,
    // which callers read as no objection.
    return verdict?.available ? undefined : verdict;
  }

  private register(adapter: ProviderAuthorizationAdapter): void {
    const { protocol, transport } = adapter;
    const adapters =
      this.adaptersByProtocol.get(protocol) ?? new Map<string, ProviderAuthorizationAdapter>();
    if (adapters.has(transport)) {
      throw new Error(
        `Duplicate provider authorization adapter registration for ${protocol}/${transport}.`,
      );
    }
    // Setting an entry returns the inner map itself, so a new protocol and an existing one are
    // stored by the same statement.
    this.adaptersByProtocol.set(protocol, adapters.set(transport, adapter));
  }

  /**
   * An absent or empty list means no restriction, not that nothing is supported.
   */
  private runsIn(environments: readonly string[] = []): boolean {
    return environments.length === 0 || environments.includes(this.options.environmentId);
  }

  /**
   * Returns the first unmet capability in declared order, or undefined when all are met or none
   * are required. Callers compare with undefined rather than test for truth, so an empty name
   * would still count as missing.
   */
  private firstMissing(required: readonly string[] = []): string | undefined {
    return required.find((capability) => !this.options.capabilities.includes(capability));
  }
}

function refusal(reasonZoda: string, reason: string): AdapterSelection {
  return { availability: { available: false, reasonZoda, reason } };
}

function capabilityRefusal(capability: string): AdapterSelection {
  return refusal("capability-missing", `This host does not provide ${capability}.`);
}
