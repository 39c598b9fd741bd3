/** Validates the sections of a snapshot that the server adds to the packages' declarations. */
import { isRecord } from "@zanvo/zoda/lib/records";
import { textList } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";
import type {
  ProviderAuthorizationConstraints,
  ProviderExecutionHost,
  ProviderIdentityDiagnostic,
} from "../catalogTypes";
import { isFamilyLocalId, isProviderId } from "../identifiers";
import { isEnvironmentId, isExecutionTarget } from "../registries";
import {
  checksAt,
  hasMembers,
  type ProviderCatalogIssue,
  shown,
  singleIssueError,
  throwIfAnyIssue,
} from "./issues";
import { validateCapabilityIds, validateEnvironmentIds } from "./listRules";

const CONSTRAINTS_PATH = "authorizationConstraints";

/**
 * A valibot object schema tolerates unknown keys, so a diagnostic with extra members still passes.
 */
const identityDiagnostic = v.object({
  zoda: v.string(),
  providerId: v.string(),
  packageIds: textList,
});

/**
 * Undefined is valid and means that no constraints were given. A value that is no record throws at
 * once, as it has no entries to walk; faults further down are collected and thrown together at the
 * end.
 */
export function validateAuthorizationConstraints(
  constraints?: unknown,
): asserts constraints is ProviderAuthorizationConstraints | undefined {
  if (constraints === undefined) return;
  if (!isRecord(constraints)) {
    const message = "must be a provider-to-method map";
    throw singleIssueError("invalid_authorization_constraints", CONSTRAINTS_PATH, message);
  }
  const issues: ProviderCatalogIssue[] = [];
  for (const [providerId, methods] of Object.entries(constraints)) {
    const path = `${CONSTRAINTS_PATH}.${providerId}`;
    const check = checksAt(path, issues);
    // A bad provider id does not end the walk: the methods below it are still checked, so that one
    // run reports both.
    check(isProviderId(providerId), "invalid_provider_id", "", "must be a provider id");
    check(isRecord(methods), "invalid_authorization_constraints", "", "must be a method map");
    // The check above records the issue without leaving the loop. This line does that, and narrows
    // the type for Object.entries.
    if (!isRecord(methods)) continue;
    for (const [methodId, constraint] of Object.entries(methods)) {
      validateConstraint(methodId, constraint, `${path}.${methodId}`, issues);
    }
  }
  throwIfAnyIssue(issues);
}

/**
 * Adds to the caller's issues and leaves the throwing to it. The path arrives complete, so for
 * provider acme and method key a bad state is reported at authorizationConstraints.acme.key.state.
 */
function validateConstraint(
  methodId: string,
  constraint: unknown,
  path: string,
  issues: ProviderCatalogIssue[],
): void {
  const check = checksAt(path, issues);
  check(
    isFamilyLocalId(methodId),
    "invalid_auth_method_id",
    "",
    "must be a local authorization method id",
  );
  check(
    isRecord(constraint),
    "invalid_authorization_constraint",
    "",
    "must be an availability restriction",
  );
  // Destructuring null would throw a TypeError and hide the issues collected so far.
  if (!isRecord(constraint)) return;
  const { state, missingCapabilities, allowedEnvironments } = constraint;
  check(
    state === "available" || state === "unavailable",
    "invalid_authorization_constraint_state",
    ".state",
    "must be available or unavailable",
  );
  check(
    v.is(textList, missingCapabilities),
    "invalid_authorization_constraint_capabilities",
    ".missingCapabilities",
    "must be a string array",
  );
  // Leaving the environments out is allowed, but an empty list is not, because
  // validateEnvironmentIds asks for at least one entry.
  if (allowedEnvironments !== undefined) {
    validateEnvironmentIds(allowedEnvironments, `${path}.allowedEnvironments`, issues);
  }
}

/**
 * Collects the faults of the whole array before throwing, with the host's index in each path, such
 * as executionHosts[1].target.
 */
export function validateExecutionHosts(
  hosts: readonly unknown[],
): asserts hosts is readonly ProviderExecutionHost[] {
  const issues: ProviderCatalogIssue[] = [];
  for (const [index, host] of hosts.entries()) {
    const path = `executionHosts[${index}]`;
    const check = checksAt(path, issues);
    check(
      hasMembers(host),
      "invalid_execution_host",
      "",
      "must be a registered execution-host snapshot",
    );
    // The members of such an entry cannot be read, so the loop moves on to the next host, whose
    // faults are still reported.
    if (!hasMembers(host)) continue;
    check(
      isEnvironmentId(host.environmentId),
      "unsupported_environment",
      ".environmentId",
      `environment ${shown(host.environmentId)} is not registered`,
    );
    check(
      isExecutionTarget(host.target),
      "unsupported_execution_target",
      ".target",
      `target ${shown(host.target)} is not registered`,
    );
    // Takes the full path, not a suffix, because the list rule builds its own check from it. A
    // host without capabilities is reported here, while an empty array is accepted as a list.
    validateCapabilityIds(host.capabilities, `${path}.capabilities`, issues);
  }
  throwIfAnyIssue(issues);
}

/**
 * Tests an entry as a whole: a bad one yields a single issue at its index, such as diagnostics[2],
 * without telling which member failed.
 */
export function validateServerDiagnostics(
  diagnostics: readonly unknown[],
): asserts diagnostics is readonly ProviderIdentityDiagnostic[] {
  const issues: ProviderCatalogIssue[] = [];
  const check = checksAt("diagnostics", issues);
  for (const [index, diagnostic] of diagnostics.entries()) {
    const message = "must name a code, a provider and its packages";
    check(
      v.is(identityDiagnostic, diagnostic),
      "invalid_catalog_diagnostic",
      `[${index}]`,
      message,
    );
  }
  throwIfAnyIssue(issues);
}
