/** Capability ids, and reading the ones that an account has granted to an extension. */
import { asArray, asRecord, trimmedOrNull } from "@zanvo/zoda/lib/records";

/** The capabilities that the client itself enforces. */
export const EXTENSION_RUNTIME_CAPABILITIES = {
  notificationsCreate: "notifications.create",
} as const;

/** Trimmed and lower-cased. Texts beginning with "capability." are not capability ids. */
export function normalizeCapabilityId(value: unknown): string | null {
  const id = trimmedOrNull(value)?.toLowerCase();
  return id && !id.startsWith("capability.") ? id : null;
}

export const normalizeDeclaredCapability = normalizeCapabilityId;

export function extractGrantedCapabilities(item: { readonly runtimePolicy?: unknown }): string[] {
  const grants = asArray(asRecord(item.runtimePolicy).capabilityGrants);
  const ids = grants.flatMap((grant) => normalizeCapabilityId(asRecord(grant).capability) ?? []);
  return [...new Set(ids)];
}

/** Whether a grant is listed at all. It ignores `enabled`, so it must not authorize anything. */
export function grantListHoldsCapability(
  grants: readonly { readonly capability: string }[],
  capability: string,
): boolean {
  const id = normalizeCapabilityId(capability);
  return id !== null && grants.some((grant) => normalizeCapabilityId(grant.capability) === id);
}
