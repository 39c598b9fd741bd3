/** The words in which a workflow graph is written: nodes, triggers, ports, branches, conditions. */
export const WORKFLOW_KINDS = [
  "automation",
  "extension-authoring",
  "shift-automation",
  "tool",
] as const;

/**
 * Spread into `NODE_KINDS` below, so a kind added here becomes a valid node kind without a second
 * edit.
 */
export const REQUIRED_NODE_KINDS = [
  "custom-code",
  "mcp-tool",
  "filesystem",
  "target-command",
] as const;
export const NODE_KINDS = [
  ...REQUIRED_NODE_KINDS,
  "agent",
  "sub-workflow",
  "runnable",
  "filter",
  "map",
  "variable",
  "initialize",
  "emit-event",
  "notify",
  "http-request",
  "condition",
  "switch",
  "sdk-action",
  "parallel",
  "foreach",
  "retry",
  "wait",
  "state",
  "human-approval",
  "human-choice",
  "log",
  "business-validation",
  "piece-action",
] as const;
/**
 * None of these occurs in `NODE_KINDS`. Keep the two lists disjoint, or a kind would be both valid
 * and rejected.
 */
export const REJECTED_NODE_KINDS = ["gate", "mcp-action", "zanvo-action"] as const;

/** How a workflow may be triggered. */
export const TRIGGER_KINDS = [
  "manual",
  "schedule",
  "event",
  "webhook",
  "piece-polling",
  "piece-webhook",
] as const;
/** What started a run. */
export const RUN_TRIGGER_KINDS = [
  "manual",
  "schedule",
  "event",
  "sub-workflow",
  "service-event",
  "draft-debug",
  "webhook",
  "piece-polling",
  "piece-webhook",
] as const;
export const EXECUTION_PROFILES = ["job", "service"] as const;
/**
 * A job may use all the trigger kinds, a service only two of them. The keys repeat
 * `EXECUTION_PROFILES`, but no type ties them together, so a new profile has to be added in both
 * places.
 */
export const PROFILE_TRIGGERS = { job: TRIGGER_KINDS, service: ["event", "schedule"] } as const;

export const NODE_PORT_KINDS = ["success", "failure", "cancel", "timeout"] as const;
export const CONDITION_PORT_KINDS = ["true", "false"] as const;
/**
 * Flattens both port groups into one list of six names. The list no longer shows which group a
 * port came from; use the two source lists where that matters.
 */
export const NODE_PORTS = [...NODE_PORT_KINDS, ...CONDITION_PORT_KINDS] as const;
export const CONDITION_PORT_CARDINALITY = 1;

export const JOIN_POLICIES = ["all", "all-settled", "first-success"] as const;
/**
 * A plain literal that the compiler does not check against `JOIN_POLICIES`. Renaming a policy
 * means changing both, and the same holds for the other defaults in this module.
 */
export const DEFAULT_JOIN_POLICY = "all";
export const PARALLEL_ROLES = ["fork", "join", "fork-join"] as const;
export const FAILURE_AGGREGATIONS = ["first", "all"] as const;
export const DEFAULT_FAILURE_AGGREGATION = "first";
export const RESULT_ORDERINGS = ["declaration", "stable-id"] as const;
export const DEFAULT_RESULT_ORDERING = "declaration";
export const SIDE_EFFECT_STATUSES = ["none", "claimed", "completed", "skipped"] as const;
export const MAX_PARALLEL_CONCURRENCY = 64;
export const MAX_FAN_OUT_LIMIT = 1000;

export const CONDITION_OPERATORS = [
  "eq",
  "neq",
  "contains",
  "not_contains",
  "starts_with",
  "ends_with",
  "lt",
  "lte",
  "gt",
  "gte",
  "in",
  "not_in",
  "exists",
  "not_exists",
  "custom",
] as const;
/**
 * `as const` keeps the entries as literal types, so unions can be derived from such a list instead
 * of being written out again.
 */
export const CONDITION_OPERAND_KINDS = [
  "literal",
  "reference",
  "property",
  "typed-error",
  "outcome",
] as const;
export const CONDITION_NULL_POLICIES = ["reject", "match"] as const;
export const DEFAULT_CONDITION_NULLS = "reject";
export const CONDITION_COERCION_POLICIES = ["none", "auto", "number", "string"] as const;
export const DEFAULT_CONDITION_COERCION = "none";

export const HTTP_METHODS = ["GET", "POST", "PUT", "PATCH", "DELETE", "HEAD"] as const;
export const HTTP_RESPONSE_MODES = ["json", "text", "status", "none"] as const;
export const HTTP_AUTH_SCHEMES = ["bearer", "header", "basic"] as const;
export const HTTP_IDEMPOTENCY_POLICIES = ["none", "optional", "required", "forbidden"] as const;
