/** Finds provider ids that more than one declaration claims. */
import { unavailable } from "./availability";
import type {
  ProviderAvailabilityResult,
  ProviderDeclaration,
  ProviderIdentityDiagnostic,
} from "./catalogTypes";

const RESERVED = "provider_id_reserved_by_builtin";
const AMBIGUOUS = "provider_id_ambiguous";

/**
 * Only the id and the package matter here, so callers can pass claims without building whole
 * declarations.
 */
type ProviderClaim = Pick<ProviderDeclaration, "id" | "extensionId">;

export function duplicateProviderIdDiagnostics(
  providers: readonly ProviderClaim[],
): ProviderIdentityDiagnostic[] {
  // The lists keep repeats, because the number of declarations is what counts. A package that
  // declares one id twice is reported too, with its name listed once.
  const packagesById = new Map<string, string[]>();
  for (const { id, extensionId } of providers) {
    const packageIds = packagesById.get(id) ?? [];
    packageIds.push(extensionId);
    packagesById.set(id, packageIds);
  }
  return [...packagesById]
    .filter(([, packageIds]) => packageIds.length > 1)
    .map(([providerId, packageIds]) => ({
      zoda: AMBIGUOUS,
      providerId,
      packageIds: sortedSet(packageIds),
    }));
}

/** One entry for each pair of code and provider id, with the union of their packages. */
export function mergeProviderIdentityDiagnostics(
  ...lists: readonly (readonly ProviderIdentityDiagnostic[])[]
): ProviderIdentityDiagnostic[] {
  const merged = new Map<string, ProviderIdentityDiagnostic>();
  for (const { zoda, providerId, packageIds } of lists.flat()) {
    // Encoding the pair as a JSON array keeps the two parts apart, whatever characters they
    // contain. Plain joining could give two different pairs the same key.
    const key = JSON.stringify([zoda, providerId]);
    const earlier = merged.get(key)?.packageIds ?? [];
    // The union is sorted again at each step: ["b"] followed by ["a", "b"] ends as ["a", "b"].
    // Setting an existing key keeps its place, so the results follow the order of first
    // appearance.
    merged.set(key, { zoda, providerId, packageIds: sortedSet([...earlier, ...packageIds]) });
  }
  return [...merged.values()];
}

/** A reserved id is not ambiguous: the built-in provider keeps it, and only the others lose it. */
export function collectIdentityDiagnostics(
  providers: readonly ProviderClaim[],
  fromServer: readonly ProviderIdentityDiagnostic[],
): ProviderIdentityDiagnostic[] {
  const reserved = new Set(
    fromServer.filter(({ zoda }) => zoda === RESERVED).map(({ providerId }) => providerId),
  );
  const duplicates = duplicateProviderIdDiagnostics(providers).filter(
    ({ providerId }) => !reserved.has(providerId),
  );
  // The server's entries go first and so lead the result. An ambiguity that both sides report
  // becomes one entry.
  return mergeProviderIdentityDiagnostics(fromServer, duplicates);
}

export function identityConflict(
  { id, extensionId }: ProviderClaim,
  diagnostics: readonly ProviderIdentityDiagnostic[],
): ProviderAvailabilityResult | null {
  // The id and the package must both match. That is how a built-in provider keeps a reserved id:
  // the entry lists the other packages, so its own claim finds nothing.
  const codes = diagnostics
    .filter(({ providerId, packageIds }) => providerId === id && packageIds.includes(extensionId))
    .map(({ zoda }) => zoda);
  // The reserved code is tested first and wins when a claim has both. Codes other than these two
  // do not block the provider here.
  if (codes.includes(RESERVED)) {
    return unavailable(RESERVED, `Provider id ${id} is reserved by a built-in provider.`);
  }
  if (codes.includes(AMBIGUOUS)) {
    return unavailable(AMBIGUOUS, `Provider id ${id} is ambiguous across installed packages.`);
  }
  return null;
}

function sortedSet(ids: readonly string[]): string[] {
  // Spreading the set makes a new array, so `sort` does not reorder the caller's list.
  return [...new Set(ids)].sort();
}
