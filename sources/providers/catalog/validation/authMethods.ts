/** Validates the sign-in methods of one provider. */

import { isFilledText, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { isDistinct } from "@zanvo/zoda/lib/schemas";
import { isFamilyLocalId, isProtocolId } from "../identifiers";
import { isAuthFlow, isAuthTransport } from "../registries";
import {
  type Check,
  checksAt,
  isNonEmptyList,
  isOptionalString,
  membersOf,
  type ProviderCatalogIssue,
  shown,
} from "./issues";
import {
  validateCapabilityIds,
  validateCredentialBindings,
  validateEnvironmentIds,
} from "./listRules";

/**
 * A Map accepts an unvalidated kind as its key and, unlike a plain object, finds nothing for
 * inherited names such as "constructor".
 */
const FLOWS_BY_KIND = new Map<unknown, readonly unknown[]>([
  ["credential", ["manual-entry", "connect-existing-service"]],
  [
    "oauth",
    [
      "browser-authorization",
      "system-browser-authorization",
      "device-authorization",
      "connect-existing-service",
    ],
  ],
]);

/**
 * Appends to the caller's issues and does not throw. A missing, empty or non-list value gives one
 * issue and ends the check, while a faulty method does not stop the checks of those after it.
 */
export function validateAuthMethods(
  methods: unknown,
  listPath: string,
  credentialFields: unknown,
  issues: ProviderCatalogIssue[],
): void {
  if (!isNonEmptyList(methods)) {
    const message = "must contain at least one declared authorization method";
    issues.push({ zoda: "missing_auth_methods", path: listPath, message });
    return;
  }
  // Created per call, so ids must be unique within one provider; two providers may use the same
  // method id.
  const seen = new Set<unknown>();
  for (const [index, entry] of methods.entries()) {
    const path = `${listPath}[${index}]`;
    const check = checksAt(path, issues);
    const method = membersOf(entry);
    check(
      isFamilyLocalId(method.id),
      "invalid_auth_method_id",
      ".id",
      "must be a stable owner-local method id",
    );
    // Must run before the id is added below, or each method would count as its own duplicate. Two
    // methods without an id are both undefined, so the second gets this issue as well as the one
    // for an invalid id.
    check(
      !seen.has(method.id),
      "duplicate_auth_method_id",
      ".id",
      `method id ${shown(method.id)} occurs more than once`,
    );
    seen.add(method.id);
    check(
      isFilledText(method.label),
      "missing_auth_method_label",
      ".label",
      "must be a non-empty string",
    );
    check(
      isOptionalString(method.description),
      "invalid_auth_method_description",
      ".description",
      "must be a string",
    );
    checkKindAndFlow(method, check);
    check(
      isProtocolId(method.protocol),
      "unsupported_auth_protocol",
      ".protocol",
      "must be a built-in or package-qualified registered protocol id",
    );
    validateEnvironmentIds(method.supportedEnvironments, `${path}.supportedEnvironments`, issues);
    validateCapabilityIds(method.requiredCapabilities, `${path}.requiredCapabilities`, issues);
    validateTransports(method.transports, `${path}.transports`, issues);
    // The credential fields are handed on as declared, since validateProvider continues even after
    // reporting them.
    validateCredentialBindings(
      method.credentialBindings,
      `${path}.credentialBindings`,
      credentialFields,
      issues,
    );
  }
}

/**
 * Tests kind and flow separately, then as a pair. Kind "credential" with flow
 * "browser-authorization" passes the first two checks and gives only the mismatch. A known kind
 * with an unregistered flow gives two issues, both at ".flow".
 */
function checkKindAndFlow({ kind, flow }: UnknownRecord, check: Check): void {
  const allowedFlows = FLOWS_BY_KIND.get(kind);
  check(
    allowedFlows !== undefined,
    "unsupported_auth_method_kind",
    ".kind",
    "must be oauth or credential",
  );
  check(
    isAuthFlow(flow),
    "unsupported_auth_flow",
    ".flow",
    "is not a registered authorization flow",
  );
  // With an unknown kind there is no list to compare with, so the kind issue stands alone.
  if (!allowedFlows) return;
  check(
    allowedFlows.includes(flow),
    "auth_kind_flow_mismatch",
    ".flow",
    "does not describe a flow supported by this authorization method kind",
  );
}

function validateTransports(list: unknown, path: string, issues: ProviderCatalogIssue[]): void {
  if (!isNonEmptyList(list)) {
    const message = "must declare at least one ordered host transport";
    issues.push({ zoda: "missing_auth_transports", path, message });
    return;
  }
  const check = checksAt(path, issues);
  // The empty member puts the issue on the list itself, whereas an unregistered transport is
  // reported at its own index, such as "transports[1]".
  check(isDistinct(list), "duplicate_auth_transport", "", "must not repeat a transport");
  for (const [index, transport] of list.entries()) {
    const message = "is not a registered host transport";
    check(isAuthTransport(transport), "unsupported_auth_transport", `[${index}]`, message);
  }
}
