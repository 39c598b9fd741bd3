/** Adapters for credentials that are obtained on this host rather than by the code server. */
import type { ProviderCredentialValue } from "@zanvo/zoda/host/providerAuthorization";
import { ProviderAuthorizationError, throwIfCancelled } from "./authorizationError";
import type { ProviderAuthorizationAdapter } from "./authorizationTypes";

export interface CredentialRegistration {
  readonly providerId: string;
  readonly methodId: string;
  /** The name under which the value is returned. */
  readonly credentialBinding: string;
  /**
   * The signal is passed on so that the work can stop early. The adapter checks it again once the
   * value arrives, so a value that comes after a cancellation is dropped.
   */
  getValue(signal?: AbortSignal): Promise<ProviderCredentialValue>;
}

export function createCredentialAuthorizationAdapters(
  protocol: string,
  transport: string,
  registrations: readonly CredentialRegistration[],
): ProviderAuthorizationAdapter[] {
  // A map keeps one entry per key, so two registrations for the same provider and method leave
  // size 1 against length 2 and are refused below.
  const byMethod = new Map(registrations.map((entry) => [methodKey(entry), entry]));
  if (byMethod.size < registrations.length) {
    throw new Error(
      `Duplicate provider authorization method registration for ${protocol}/${transport}.`,
    );
  }
  const connect: ProviderAuthorizationAdapter["connect"] = async (request, { signal }) => {
    const registration = byMethod.get(methodKey(request));
    // The dispatcher picks an adapter by protocol and transport alone, so a catalog method can
    // arrive here without a registration.
    if (!registration) {
      throw new ProviderAuthorizationError(
        "unsupported",
        "This sign-in method is not registered on this host.",
      );
    }
    const value = await registration.getValue(signal);
    throwIfCancelled(signal);
    return { kind: "credentials", values: { [registration.credentialBinding]: value } };
  };
  return [{ protocol, transport, connect }];
}

/** These never start a flow. Registering them makes form-based methods count as available. */
export function createCredentialFormAuthorizationAdapters(
  protocols: readonly string[],
): ProviderAuthorizationAdapter[] {
  // Repeated protocols are collapsed because the dispatcher throws when the same protocol and
  // transport are registered twice.
  return [...new Set(protocols)].map((protocol) => ({
    protocol,
    transport: "credential-form",
    async connect() {
      throw new ProviderAuthorizationError(
        "unsupported",
        "This method uses the credential form and cannot start an authorization flow.",
      );
    },
  }));
}

/**
 * Encoding the pair as an array keeps the boundary between the ids: "a" with "b/c" and "a/b" with
 * "c" stay different, which joining them with a slash would not ensure.
 */
function methodKey({ providerId, methodId }: { providerId: string; methodId: string }): string {
  return JSON.stringify([providerId, methodId]);
}
