/** The rules for the three kinds of id list that occur throughout the catalog. */
import { isDistinct } from "@zanvo/zoda/lib/schemas";
import { isCapabilityId, isCredentialFieldName } from "../identifiers";
import { isEnvironmentId } from "../registries";
import { checksAt, isNonEmptyList, membersOf, type ProviderCatalogIssue, shown } from "./issues";

const MUST_BE_ARRAY = "must be an array, including when empty";

/**
 * Appends issues to the caller's list and does not throw, so one run can gather the faults of
 * several lists. An empty list is refused like a non-array, with a single issue at the list's own
 * path.
 */
export function validateEnvironmentIds(
  list: unknown,
  path: string,
  issues: ProviderCatalogIssue[],
): void {
  const check = checksAt(path, issues);
  if (!isNonEmptyList(list)) {
    const message = "must list at least one supported environment";
    issues.push({ zoda: "missing_supported_environments", path, message });
    return;
  }
  check(isDistinct(list), "duplicate_supported_environment", "", "must not repeat an environment");
  for (const [index, id] of list.entries()) {
    const message = `environment ${shown(id)} is not registered`;
    check(isEnvironmentId(id), "unsupported_environment", `[${index}]`, message);
  }
}

/**
 * Unlike the environment rule, an empty array gets past the guard; a missing list does not, so a
 * declaration has to say explicitly that it needs nothing.
 */
export function validateCapabilityIds(
  list: unknown,
  path: string,
  issues: ProviderCatalogIssue[],
): void {
  const check = checksAt(path, issues);
  if (!Array.isArray(list)) {
    issues.push({ zoda: "missing_required_capabilities", path, message: MUST_BE_ARRAY });
    return;
  }
  check(isDistinct(list), "duplicate_required_capability", "", "must not repeat a capability");
  for (const [index, id] of list.entries()) {
    const message = `capability ${shown(id)} is neither built-in nor package-qualified`;
    check(isCapabilityId(id), "unsupported_required_capability", `[${index}]`, message);
  }
}

/**
 * Works in two passes: the first checks the names by themselves, the second compares them with the
 * ids of the declared fields.
 */
export function validateCredentialBindings(
  list: unknown,
  path: string,
  credentialFields: unknown,
  issues: ProviderCatalogIssue[],
): void {
  const check = checksAt(path, issues);
  if (!Array.isArray(list)) {
    issues.push({ zoda: "missing_credential_bindings", path, message: MUST_BE_ARRAY });
    return;
  }
  check(isDistinct(list), "duplicate_credential_binding", "", "must not repeat a credential field");
  for (const [index, name] of list.entries()) {
    const message = "must name a credential field";
    check(isCredentialFieldName(name), "invalid_credential_binding", `[${index}]`, message);
  }
  // Without an array of fields there is nothing to compare with, so the second pass is skipped. An
  // empty array does not stop here: each binding is then reported as unbound.
  if (!Array.isArray(credentialFields)) return;
  // With declared ids apiKey and region, a binding called token at index 1 is reported at the
  // list's path followed by [1].
  const fieldIds = new Set(credentialFields.map((field) => membersOf(field).id));
  for (const [index, name] of list.entries()) {
    const message = `credential binding ${shown(name)} does not name a declared provider field`;
    check(fieldIds.has(name), "unbound_credential_reference", `[${index}]`, message);
  }
}
