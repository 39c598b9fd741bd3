/** Accepts or rejects a whole set of family and provider declarations. */

import { isFilledText, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { isDistinct } from "@zanvo/zoda/lib/schemas";
import type { ProviderCatalogDeclarations, UncheckedDeclarations } from "../catalogTypes";
import { isPackageId, isProviderId, isQualifiedId } from "../identifiers";
import { isExecutionTarget } from "../registries";
import { validateAuthMethods } from "./authMethods";
import { validateFamilies } from "./families";
import {
  checksAt,
  hasMembers,
  membersOf,
  type ProviderCatalogIssue,
  throwIfAnyIssue,
} from "./issues";
import {
  validateCapabilityIds,
  validateCredentialBindings,
  validateEnvironmentIds,
} from "./listRules";

/**
 * Inclusive: a scope of 128 UTF-16 units passes and one of 129 does not. The message in
 * validateScopes spells the number out, so both must change together.
 */
const MAXIMUM_SCOPE_LENGTH = 128;

/** Throws one `ProviderCatalogValidationError` that lists every issue. Nothing is repaired. */
export function validateProviderCatalogDeclarations(
  declarations: UncheckedDeclarations,
): asserts declarations is ProviderCatalogDeclarations {
  // One list is passed through all validators, which append to it. This is how a single error can
  // cover families and providers alike, with the family issues first.
  const issues: ProviderCatalogIssue[] = [];
  validateFamilies(declarations.families, issues);
  for (const [index, provider] of declarations.providers.entries()) {
    // An entry such as null becomes an empty record, so it is reported once for each required
    // member and does not throw here.
    validateProvider(membersOf(provider), `providers[${index}]`, issues);
  }
  throwIfAnyIssue(issues);
}

/**
 * No check stops the later ones, so a provider with a bad id still has its sign-in methods and
 * execution examined.
 */
function validateProvider(
  provider: UnknownRecord,
  path: string,
  issues: ProviderCatalogIssue[],
): void {
  const check = checksAt(path, issues);
  const { credentialFields } = provider;
  check(
    isPackageId(provider.extensionId),
    "invalid_package_id",
    ".extensionId",
    "must be a verified package id",
  );
  // Looks at the form of the id only; two providers with the same id give no issue here.
  check(
    isProviderId(provider.id),
    "invalid_provider_id",
    ".id",
    "must be a stable provider/account id",
  );
  check(
    isQualifiedId(provider.familyId),
    "missing_or_invalid_family_id",
    ".familyId",
    "must be a fully-qualified provider family id",
  );
  check(
    isFilledText(provider.label),
    "missing_provider_label",
    ".label",
    "must be a non-empty provider label",
  );
  check(
    isFilledText(provider.contractId),
    "missing_provider_contract",
    ".contractId",
    "must name the existing versioned provider contract",
  );
  check(
    isFilledText(provider.implementationId),
    "missing_provider_implementation",
    ".implementationId",
    "must name the provider adapter implementation",
  );
  // An empty list passes, because "every" holds for no entries; a provider without credentials can
  // declare []. Each entry only has to be an object, and its members are not examined at this
  // point.
  check(
    Array.isArray(credentialFields) && credentialFields.every(hasMembers),
    "missing_credential_fields",
    ".credentialFields",
    "must preserve the provider account credential fields",
  );
  // Receives the raw credential fields even if the check above failed, so the validators it calls
  // must cope with any value.
  validateAuthMethods(provider.authMethods, `${path}.authMethods`, credentialFields, issues);
  validateExecution(provider.execution, `${path}.execution`, issues);
  // Account status is optional, and any falsy value, null included, counts as absent. A truthy
  // value that is no object, such as true, becomes an empty record and is reported for its missing
  // interface version.
  if (provider.accountStatus) {
    validateAccountStatus(
      membersOf(provider.accountStatus),
      `${path}.accountStatus`,
      credentialFields,
      issues,
    );
  }
}

function validateExecution(execution: unknown, path: string, issues: ProviderCatalogIssue[]): void {
  // Returns after a single issue, because an absent declaration would otherwise add one for the
  // target and go on to the list checks.
  if (!hasMembers(execution)) {
    const message = "must declare an inference target and support requirements";
    issues.push({ zoda: "missing_execution_declaration", path, message });
    return;
  }
  const check = checksAt(path, issues);
  check(
    isExecutionTarget(execution.target),
    "unsupported_execution_target",
    ".target",
    "is not a registered inference target",
  );
  validateEnvironmentIds(execution.supportedEnvironments, `${path}.supportedEnvironments`, issues);
  validateCapabilityIds(execution.requiredCapabilities, `${path}.requiredCapabilities`, issues);
}

function validateAccountStatus(
  status: UnknownRecord,
  path: string,
  credentialFields: unknown,
  issues: ProviderCatalogIssue[],
): void {
  const { interfaceVersion, requiredScopes, requiredCapabilities, credentialBindings } = status;
  const check = checksAt(path, issues);
  check(
    isFilledText(interfaceVersion),
    "missing_account_status_interface",
    ".interfaceVersion",
    "must identify the account-status interface",
  );
  // The three optional members are skipped only when undefined. Unlike a null account status, null
  // scopes reach validateScopes and are reported as invalid_required_scopes.
  if (requiredScopes !== undefined)
    validateScopes(requiredScopes, `${path}.requiredScopes`, issues);
  if (requiredCapabilities !== undefined) {
    validateCapabilityIds(requiredCapabilities, `${path}.requiredCapabilities`, issues);
  }
  if (credentialBindings !== undefined) {
    validateCredentialBindings(
      credentialBindings,
      `${path}.credentialBindings`,
      credentialFields,
      issues,
    );
  }
}

/**
 * An empty list is accepted here, unlike for sign-in methods and transports, which need at least
 * one entry.
 */
function validateScopes(scopes: unknown, path: string, issues: ProviderCatalogIssue[]): void {
  if (!Array.isArray(scopes)) {
    issues.push({
      zoda: "invalid_required_scopes",
      path,
      message: "must be an array when provided",
    });
    return;
  }
  const check = checksAt(path, issues);
  check(isDistinct(scopes), "duplicate_required_scope", "", "must not repeat a scope");
  for (const [index, scope] of scopes.entries()) {
    // The text test comes first because the length is read only once the scope is known to be a
    // string.
    const valid = isFilledText(scope) && scope.length <= MAXIMUM_SCOPE_LENGTH;
    const message = "must be a non-empty scope of at most 128 characters";
    check(valid, "invalid_required_scope", `[${index}]`, message);
  }
}
