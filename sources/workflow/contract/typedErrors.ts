/** The typed error of a failed node, and how legacy codes and HTTP statuses map onto it. */
import type { NodeOutcome } from "./outcomes";

export const ERROR_CATEGORIES = [
  "authentication",
  "authorization",
  "validation",
  "not-found",
  "conflict",
  "rate-limit",
  "budget",
  "timeout",
  "network",
  "cancelled",
  "denied",
  "provider",
  "execution",
  "configuration",
  "unavailable",
  "outcome-unknown",
  "internal",
] as const;
export const ERROR_SOURCES = ["node", "runtime", "api", "provider", "policy", "migration"] as const;
export const REDACTION_STATUSES = ["redacted", "none-required", "withheld"] as const;

/** Field names that a typed error must not carry. */
export const FORBIDDEN_ERROR_FIELDS = [
  "secret",
  "rawResponse",
  "rawBody",
  "authorization",
  "cookie",
  "setCookie",
  "password",
  "token",
  "accessToken",
  "refreshToken",
  "apiKey",
  "privateKey",
  "clientSecret",
  "bearer",
  "pat",
  "credential",
] as const;

type ErrorCategory = (typeof ERROR_CATEGORIES)[number];
type ErrorSource = (typeof ERROR_SOURCES)[number];

/**
 * Only the category, the `zoda` and the retry flag are guaranteed. A reader must expect the
 * remaining fields to be undefined, for example `httpStatus` on an error that involved no HTTP
 * call.
 */
export interface WorkflowTypedError {
  readonly category: ErrorCategory;
  readonly zoda: string;
  readonly retryable: boolean;
  readonly httpStatus?: number;
  readonly providerStatus?: string;
  /**
   * The type does not fix a unit, so producers and consumers have to agree on one.
   */
  readonly retryAfter?: number;
  readonly source?: ErrorSource;
  readonly attempt?: number;
}

/** The fields of a typed error that a condition may compare. */
export const TYPED_ERROR_COMPARABLE_FIELDS = [
  "category",
  "zoda",
  "retryable",
  "httpStatus",
  "providerStatus",
  "retryAfter",
  "source",
  "attempt",
] as const;
/**
 * Gives the primitive type of each comparable field. `satisfies` over the keys of
 * `WorkflowTypedError` forces an entry for a newly added field; the list above has no such check
 * and must be extended by hand.
 */
export const TYPED_ERROR_COMPARABLE_FIELD_VALUE_KINDS = {
  category: "string",
  zoda: "string",
  retryable: "boolean",
  httpStatus: "number",
  providerStatus: "string",
  retryAfter: "number",
  source: "string",
  attempt: "number",
} as const satisfies Record<keyof WorkflowTypedError, string>;

/**
 * Adds what the engine needs to know beyond the error itself: how the node ended and how the
 * details were redacted. Neither field is part of the comparable ones. `redaction` is optional
 * because the entries of `HTTP_STATUS_MAP` leave it out.
 */
export interface MappedError extends WorkflowTypedError {
  readonly outcome: NodeOutcome;
  readonly redaction?: (typeof REDACTION_STATUSES)[number];
}

/**
 * The first four columns are mandatory. The fifth overrides single defaults of `legacyError`, so a
 * row states only where it departs from the ordinary case.
 */
type LegacyRow = readonly [
  zoda: string,
  category: ErrorCategory,
  source: ErrorSource,
  httpStatus: number,
  exceptions?: Partial<MappedError>,
];

/**
 * Expands a row into a full error. Without exceptions it is a failed, non-retryable error that
 * needs no redaction.
 */
function legacyError([zoda, category, source, httpStatus, exceptions]: LegacyRow): MappedError {
  // The exceptions are spread last so that they win. For "mcp_offline", `retryable` starts as
  // false and ends as true, while `outcome` stays "failed" and `redaction` stays "none-required".
  return {
    category,
    zoda,
    retryable: false,
    source,
    redaction: "none-required",
    outcome: "failed",
    httpStatus,
    ...exceptions,
  };
}

/**
 * Each code may appear once, since a repeated one would silently replace the earlier row in the
 * map below. The rows keep some patterns that a new one should follow: authentication and
 * authorization errors end as "denied", "unavailable" and "rate-limit" errors are retryable, and a
 * secret found in the data sets `redaction` to "withheld".
 */
const LEGACY_ROWS: readonly LegacyRow[] = [
  ["invalid_json", "validation", "api", 400],
  ["workflow_invalid", "validation", "api", 400],
  ["revision_conflict", "conflict", "api", 409],
  ["workflow_not_found", "not-found", "api", 404],
  ["missing_authorization", "authentication", "api", 401, { outcome: "denied" }],
  ["authoring_forbidden", "authorization", "api", 403, { outcome: "denied" }],
  ["cancelled", "cancelled", "runtime", 409, { outcome: "cancelled" }],
  ["missing_execution_auth", "authentication", "runtime", 401, { outcome: "denied" }],
  ["account_mismatch", "authorization", "runtime", 403, { outcome: "denied" }],
  ["tampered_execution_auth", "authentication", "runtime", 401, { outcome: "denied" }],
  ["client_impersonation", "authorization", "runtime", 403, { outcome: "denied" }],
  ["unknown_application", "authorization", "runtime", 403, { outcome: "denied" }],
  ["expanded_authority", "authorization", "runtime", 403, { outcome: "denied" }],
  ["execution_failed", "execution", "runtime", 500],
  ["claim_lease_exhausted", "unavailable", "runtime", 503, { retryable: true }],
  ["node_not_executable", "configuration", "node", 400],
  ["filter_rejected", "validation", "node", 400],
  ["sandbox_failed", "execution", "node", 500],
  ["unknown_zanvo_action", "configuration", "node", 400],
  ["secret_in_notification", "validation", "node", 400, { redaction: "withheld" }],
  ["secret_in_state", "validation", "runtime", 400, { redaction: "withheld" }],
  ["missing_enumerated_resource", "authorization", "node", 403, { outcome: "denied" }],
  ["path_forbidden", "authorization", "node", 403, { outcome: "denied" }],
  ["files_gateway_missing", "unavailable", "provider", 503, { retryable: true }],
  ["command_outcome_unknown", "outcome-unknown", "node", 500, { outcome: "outcome-unknown" }],
  ["reserved_event_type", "validation", "node", 400],
  ["unregistered_event_type", "validation", "node", 400],
  ["event_schema_version", "validation", "node", 400],
  ["event_schema_conflict", "conflict", "node", 409],
  ["event_payload_invalid", "validation", "node", 400],
  ["mcp_offline", "unavailable", "provider", 503, { retryable: true }],
  ["target_offline", "unavailable", "runtime", 503, { retryable: true }],
  ["session_spawn_failed", "execution", "runtime", 500, { retryable: true }],
  ["manual_payload_required", "validation", "api", 400],
  ["state_value_too_large", "validation", "runtime", 413],
  ["state_quota_exceeded", "rate-limit", "runtime", 429, { retryable: true }],
  ["state_not_initialized", "configuration", "runtime", 400],
];

/**
 * Keyed by the same string that the error carries as its `zoda`. The lookup is exact, so
 * "missing_input:name" is not found here and has to be matched against `LEGACY_ERROR_PREFIXES`
 * instead.
 */
export const LEGACY_ERROR_MAP: ReadonlyMap<string, MappedError> = new Map(
  LEGACY_ROWS.map((row) => [row[0], legacyError(row)]),
);

/** Legacy codes that carry a suffix. */
export const LEGACY_ERROR_PREFIXES: readonly (MappedError & { readonly prefix: string })[] = [
  { prefix: "missing_input:", ...legacyError(["missing_input", "validation", "api", 400]) },
];

/**
 * Covers only the listed statuses; looking up another one, such as 418, gives undefined, which the
 * caller has to handle. The entries carry no `httpStatus` or `source`, so the status is known only
 * from the key. Retryable are 408, 429 and the four 5xx entries. This differs from the legacy
 * table, where "execution_failed" also has status 500 but is not retryable, so which map is
 * consulted changes whether a node is retried.
 */
export const HTTP_STATUS_MAP: ReadonlyMap<number, MappedError> = new Map([
  [400, { category: "validation", zoda: "http_400", retryable: false, outcome: "failed" }],
  [401, { category: "authentication", zoda: "http_401", retryable: false, outcome: "denied" }],
  [403, { category: "authorization", zoda: "http_403", retryable: false, outcome: "denied" }],
  [404, { category: "not-found", zoda: "http_404", retryable: false, outcome: "failed" }],
  [408, { category: "timeout", zoda: "http_408", retryable: true, outcome: "timed-out" }],
  [409, { category: "conflict", zoda: "http_409", retryable: false, outcome: "failed" }],
  [422, { category: "validation", zoda: "http_422", retryable: false, outcome: "failed" }],
  [429, { category: "rate-limit", zoda: "http_429", retryable: true, outcome: "failed" }],
  [500, { category: "provider", zoda: "http_500", retryable: true, outcome: "failed" }],
  [502, { category: "unavailable", zoda: "http_502", retryable: true, outcome: "failed" }],
  [503, { category: "unavailable", zoda: "http_503", retryable: true, outcome: "failed" }],
  [504, { category: "timeout", zoda: "http_504", retryable: true, outcome: "timed-out" }],
]);
