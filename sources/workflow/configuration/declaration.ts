/** A configuration's declaration, its scope, and its binding to the contribution that uses it. */
import { asRecord, isOneOf } from "@zanvo/zoda/lib/records";
import { isContainer, isIntegerBetween, isNonEmptyText, isPresent } from "../jsonValues";
import { BOUNDED_SCHEMA_SUBSET, type ConfigurationCheckResult, refusal } from "./subset";

/**
 * The type and the set of scopes both derive from this list, so a scope added here reaches both.
 */
const SCOPES = ["installation", "account", "user", "workspace", "project", "session"] as const;
export type ConfigurationScope = (typeof SCOPES)[number];

/**
 * Typed as a set of unknown so that `has` can be asked about unchecked input.
 */
export const CONFIGURATION_SCOPES: ReadonlySet<unknown> = new Set(SCOPES);
/** Contributions of these kinds are always configured per account. */
export const PROVIDER_PROVIDES_KINDS: ReadonlySet<unknown> = new Set([
  "llm-provider",
  "storage-provider",
]);

export interface ConfigurationDeclaration {
  readonly id: string;
  readonly scope: ConfigurationScope;
  /** A reference to the schema, not the schema itself. */
  readonly schema: string;
  readonly schemaSubset?: typeof BOUNDED_SCHEMA_SUBSET | null;
  readonly version?: number;
}

export interface ConfigurationContribution {
  /** The id of the declaration. */
  readonly configuration: string;
  readonly kind?: string;
  readonly scope?: string;
  readonly context?: string;
}

export interface ConfigurationBinding {
  readonly declaration: ConfigurationDeclaration;
  readonly contribution: ConfigurationContribution;
}

/**
 * The first match wins: a provider kind, then a known `scope`, then a known `context`, then the
 * fallback. A contribution of kind "llm-provider" with scope "project" therefore yields "account".
 * An unrecognised scope is not refused here; it is passed over as if absent.
 */
export function expectedProvidesScope<Fallback>(
  contribution: unknown,
  fallback: Fallback,
): ConfigurationScope | Fallback {
  const { kind, scope, context } = asRecord(contribution);
  if (PROVIDER_PROVIDES_KINDS.has(kind)) return "account";
  if (isOneOf(SCOPES, scope)) return scope;
  return isOneOf(SCOPES, context) ? context : fallback;
}

/**
 * Stops at the first failure, so the order of the checks decides which refusal a declaration with
 * several mistakes gets. Fields not read here are ignored.
 */
export function validateConfigurationDeclaration(declaration: unknown): ConfigurationCheckResult {
  if (!isContainer(declaration))
    return refusal("not_object", "/", "configuration declaration must be an object");
  const { id, scope, schema, schemaSubset, version } = asRecord(declaration);
  if (!isNonEmptyText(id)) return refusal("invalid_id", "/id", "configuration id is required");
  if (!CONFIGURATION_SCOPES.has(scope)) {
    return refusal("invalid_scope", "/scope", "scope must be a named configuration scope");
  }
  if (!isNonEmptyText(schema)) {
    return refusal("missing_schema", "/schema", "schema reference is required");
  }
  if (isPresent(schemaSubset) && schemaSubset !== BOUNDED_SCHEMA_SUBSET) {
    return refusal(
      "unsupported_schema_subset",
      "/schemaSubset",
      "schemaSubset must be the bounded JSON Schema subset",
    );
  }
  // Only an undefined version skips this check; null still has to pass as an integer and does not.
  if (version !== undefined && !isIntegerBetween(version, 1)) {
    return refusal(
      "invalid_schema_version",
      "/version",
      "declaration version must be an integer >= 1",
    );
  }
  return { ok: true };
}

/** Checks that the value is a consistent `ConfigurationBinding`. */
export function evaluateConfigurationBinding(binding: unknown): ConfigurationCheckResult {
  const { declaration, contribution } = asRecord(binding);
  const declared = validateConfigurationDeclaration(declaration);
  // Returned as it is, so its pointer is relative to the declaration, as in "/id", while the
  // refusals below start at "/contribution".
  if (!declared.ok) return declared;
  if (!isContainer(contribution)) {
    return refusal("missing_contribution", "/contribution", "contribution binding is required");
  }

  const pointer = "/contribution/configuration";
  const { id, scope } = asRecord(declaration);
  const { configuration } = asRecord(contribution);
  if (!isNonEmptyText(configuration)) {
    return refusal(
      "dangling_configuration",
      pointer,
      "contribution must reference a configuration id",
    );
  }
  // The declaration has passed its check, so `id` is non-empty text here and the match is exact,
  // including case.
  if (configuration !== id) {
    return refusal(
      "dangling_configuration",
      pointer,
      `contribution references missing configuration ${configuration}`,
    );
  }
  // The declaration's own scope is the fallback, so a contribution that names no known scope is
  // compatible with it. A "storage-provider" contribution expects "account", so it is refused with
  // a declaration of scope "workspace".
  const expected = expectedProvidesScope(contribution, scope);
  if (expected !== scope) {
    return refusal(
      "incompatible_scope",
      pointer,
      `configuration scope ${scope} is incompatible with contribution scope ${expected}`,
    );
  }
  return { ok: true };
}
