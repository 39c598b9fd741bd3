/** How nodes and runs end, and how the engine retries and logs them. */
export const NODE_OUTCOMES = [
  "success",
  "failed",
  "cancelled",
  "skipped",
  "timed-out",
  "denied",
  "outcome-unknown",
  "suppressed",
] as const;
/**
 * Derived from the list, so a new outcome widens this type and with it whatever is typed by it.
 */
export type NodeOutcome = (typeof NODE_OUTCOMES)[number];
export const ERROR_BEARING_OUTCOMES = [
  "failed",
  "timed-out",
  "denied",
  "outcome-unknown",
  "suppressed",
] as const;

/**
 * Lacks "suppressed", which exists only as a node outcome, and says "succeeded" where the node
 * list says "success".
 */
export const TERMINAL_RUN_STATES = [
  "succeeded",
  "failed",
  "cancelled",
  "skipped",
  "timed-out",
  "denied",
  "outcome-unknown",
] as const;
/**
 * The Record type demands an entry for each terminal state, so adding a state fails to compile
 * until it is mapped here. All names carry over unchanged except "succeeded", which becomes
 * "success".
 */
export const OUTCOME_BY_TERMINAL_STATE: Readonly<
  Record<(typeof TERMINAL_RUN_STATES)[number], NodeOutcome>
> = {
  succeeded: "success",
  failed: "failed",
  cancelled: "cancelled",
  skipped: "skipped",
  "timed-out": "timed-out",
  denied: "denied",
  "outcome-unknown": "outcome-unknown",
};

export const UNHANDLED_FAILURE_POLICIES = ["abort", "continue"] as const;
export const DEFAULT_UNHANDLED_FAILURE_POLICY = "abort";

export const RETRY_DELAY_STRATEGIES = ["exponential", "fixed"] as const;
export const DEFAULT_RETRY_STRATEGY = "exponential";
export const RETRY_JITTER_MODES = ["none", "full", "equal"] as const;
export const DEFAULT_RETRY_JITTER = "full";
export const DEFAULT_RETRY_BASE_DELAY_MS = 1000;
export const DEFAULT_RETRY_MAX_DELAY_MS = 60_000;
export const MAX_RETRY_ATTEMPTS = 20;
export const DEFAULT_RETRY_HONOR_RETRY_AFTER = true;
export const DEFAULT_RETRYABLE_CATEGORIES = [
  "rate-limit",
  "network",
  "timeout",
  "unavailable",
] as const;
/**
 * Shares no entry with `DEFAULT_RETRYABLE_CATEGORIES`, and should stay that way. A category such
 * as "conflict" is in neither list.
 */
export const NEVER_RETRY_CATEGORIES = [
  "authentication",
  "authorization",
  "cancelled",
  "outcome-unknown",
] as const;
export const RETRY_SCHEDULE_STATUSES = [
  "scheduled",
  "claimed",
  "released",
  "completed",
  "cancelled",
  "exhausted",
] as const;

/**
 * Ordered from least to most severe; keep that order when adding a level.
 */
export const RUNNER_LOG_LEVELS = ["trace", "debug", "information", "warning", "error"] as const;
