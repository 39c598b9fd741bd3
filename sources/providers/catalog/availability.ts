/** Decides whether a sign-in method, or a provider's inference, can be used from this host. */
import type { ProviderAuthorizationContext } from "@zanvo/zoda/host/providerAuthorization";
import { lookUp } from "@zanvo/zoda/lib/records";
import type {
  ProviderAuthMethod,
  ProviderAuthorizationConstraint,
  ProviderAvailabilityResult,
  ProviderExecutionDeclaration,
  ProviderExecutionHost,
} from "./catalogTypes";
import {
  isAuthTransport,
  isBuiltInCapability,
  isEnvironmentId,
  PROVIDER_ENVIRONMENT_NAMES,
  transportCapability,
} from "./registries";

/**
 * Builds the failure result that the resolvers share. It selects no transport or host; a caller
 * that has one to report adds it.
 */
export function unavailable(
  reasonZoda: string,
  userMessage: string,
  missingCapabilities: readonly string[] = [],
): ProviderAvailabilityResult {
  return { state: "unavailable", missingCapabilities, reasonZoda, userMessage };
}

/** The first usable transport wins. When none is usable, the first failure is reported. */
export function resolveAuthorizationAvailability(
  method: ProviderAuthMethod,
  context: ProviderAuthorizationContext & { readonly registeredCapabilities: readonly string[] },
): ProviderAvailabilityResult {
  // The environment is checked before any transport, so an unsupported one is reported even if
  // capabilities are missing too.
  if (!method.supportedEnvironments.some((id) => id === context.environmentId)) {
    return unavailable(
      "provider_auth_environment_unsupported",
      unavailableHereMessage(method.supportedEnvironments),
    );
  }
  // A protocol with no registered transports gives an empty list, so the loop skips every
  // transport and the pair is reported as unavailable.
  const usable = lookUp(context.registeredAuthorizationTransports, method.protocol) ?? [];
  let firstFailure: ProviderAvailabilityResult | undefined;
  for (const transport of method.transports) {
    if (!isAuthTransport(transport) || !usable.includes(transport)) continue;
    // A new set for each transport keeps one transport's extra capability from being demanded of
    // the next, and leaves the method's own list unchanged.
    const required = new Set(method.requiredCapabilities);
    const forTransport = transportCapability(transport);
    if (forTransport) required.add(forTransport);
    const failure = capabilityFailure(
      [...required],
      context.hostCapabilities,
      context.registeredCapabilities,
      "This host",
    );
    if (!failure)
      return { state: "available", missingCapabilities: [], selectedTransport: transport };
    // The failure keeps its transport, so the caller can tell which one it concerns. With two
    // failing transports the first one's reason stays, but a later usable transport still returns
    // above.
    firstFailure ??= { ...failure, selectedTransport: transport };
  }
  // No failure was recorded only if every declared transport was skipped as unknown or not
  // registered for the protocol.
  return (
    firstFailure ??
    unavailable(
      "provider_authorization_pair_unavailable",
      "This host does not support the declared authorization protocol and transport.",
    )
  );
}

/** A server constraint can only take a method away, never make one available. */
export function applyAuthorizationConstraint(
  result: ProviderAvailabilityResult,
  constraint: ProviderAuthorizationConstraint | undefined,
  environmentId: string,
): ProviderAvailabilityResult {
  if (!constraint) return result;
  // The server's own reason and message replace the defaults, each independently, but only when
  // they are strings.
  const restricted = (reasonZoda: string, userMessage: string, missing?: readonly string[]) =>
    unavailable(
      typeof constraint.reasonZoda === "string" ? constraint.reasonZoda : reasonZoda,
      typeof constraint.userMessage === "string" ? constraint.userMessage : userMessage,
      missing,
    );
  const { allowedEnvironments, missingCapabilities } = constraint;
  switch (constraint.state) {
    case "available":
      // Without a list of environments the constraint adds nothing. The result is handed back as
      // it came, so one that was already unavailable stays so.
      if (!allowedEnvironments || allowedEnvironments.some((id) => id === environmentId))
        return result;
      return restricted(
        "authorization_environment_restricted",
        unavailableHereMessage(allowedEnvironments),
      );
    case "unavailable":
      // The list is copied if it is an array; anything else counts as no missing capabilities.
      return restricted(
        "authorization_restricted_by_host",
        "This authorization method is unavailable on the provider host.",
        Array.isArray(missingCapabilities) ? [...missingCapabilities] : [],
      );
    // A state that this code does not know closes the method, and the constraint's own wording is
    // ignored.
    default:
      return unavailable(
        "invalid_authorization_constraint",
        "The provider authorization availability could not be verified.",
      );
  }
}

/**
 * Narrows the hosts by target, then by environment, then by capabilities, and takes the first that
 * passes. Each stage has its own reason code, so a failure shows how far the search got.
 */
export function resolveExecutionAvailability(
  execution: ProviderExecutionDeclaration,
  hosts: readonly ProviderExecutionHost[],
  registeredCapabilities: readonly string[],
): ProviderAvailabilityResult {
  const hostsOfTarget = hosts.filter(({ target }) => target === execution.target);
  if (hostsOfTarget.length === 0) {
    return unavailable(
      "provider_execution_target_unsupported",
      `No registered host can run inference for target ${execution.target}.`,
    );
  }
  let firstFailure: ProviderAvailabilityResult | undefined;
  for (const { environmentId, target, capabilities } of hostsOfTarget) {
    // A host in another environment is skipped without recording a failure, so a capability
    // failure always concerns a host that the declaration allows.
    if (!execution.supportedEnvironments.includes(environmentId)) continue;
    const failure = capabilityFailure(
      execution.requiredCapabilities,
      capabilities,
      registeredCapabilities,
      "The inference host",
    );
    if (!failure) {
      return {
        state: "available",
        missingCapabilities: [],
        selectedExecutionHost: { environmentId, target },
      };
    }
    firstFailure ??= failure;
  }
  return (
    firstFailure ??
    unavailable(
      "provider_execution_environment_unsupported",
      "No registered host supports the declared inference environment.",
    )
  );
}

/** A capability that nobody knows is reported before one that this holder merely lacks. */
function capabilityFailure(
  required: readonly string[],
  held: readonly string[],
  registered: readonly string[],
  holderName: string,
): ProviderAvailabilityResult | null {
  // Built-in names need no registration. If "a" is unregistered and "b" is registered but not
  // held, only "a" is reported, under the unregistered code.
  const unregistered = required.filter(
    (id) => !isBuiltInCapability(id) && !registered.includes(id),
  );
  if (unregistered.length > 0) {
    const message = `The required capability is not registered: ${unregistered.join(", ")}.`;
    return unavailable("provider_capability_unregistered", message, unregistered);
  }
  // By now every required name is known, so what remains is a lack in this holder alone.
  const absent = required.filter((id) => !held.includes(id));
  if (absent.length === 0) return null;
  const message = `${holderName} is missing required capabilities: ${absent.join(", ")}.`;
  return unavailable("provider_capability_missing", message, absent);
}

/**
 * Identifiers without a known display name are left out. Three names read "A, B or C", and one
 * reads just "A".
 */
function unavailableHereMessage(environmentIds: readonly string[]): string {
  const opening = "This sign-in method is not available here.";
  const names = environmentIds.filter(isEnvironmentId).map((id) => PROVIDER_ENVIRONMENT_NAMES[id]);
  // Taking the last name off leaves in the list those that are joined by commas; with no names at
  // all the opening stands alone.
  const last = names.pop();
  if (last === undefined) return opening;
  return `${opening} Use ${names.length > 0 ? `${names.join(", ")} or ` : ""}${last}.`;
}
