/** What a transcript records about the turn of one accepted message. */

export const TURN_EXECUTION_OUTCOMES = [
  "completed",
  "failed",
  "cancelled",
  "exhausted",
  "blocked",
  "outcome-unknown",
] as const;

/**
 * Derived from the array, so an outcome added there widens this type and the runtime list
 * together.
 */
export type ZodaTurnExecutionOutcome = (typeof TURN_EXECUTION_OUTCOMES)[number];

/** "conflict" is a well-formed row that is bound to another turn or contradicts itself. */
export type ZodaTurnMarkerState =
  "not-read" | "absent" | "malformed" | "conflict" | "unavailable" | "verified";

export type ZodaTurnMetadataUnavailableReason =
  | "invalid-identifiers"
  | "no-cached-session-context"
  | "aborted"
  | "identity-changed"
  | "timed-out"
  | "request-failed";

export interface ZodaTurnMetadata {
  readonly schema: "zanvo.zoda.turn-metadata.v1";
  readonly status: "read" | "unavailable" | "unsupported";
  /**
   * Adds "unsupported-host", which the exported reason type leaves out, so code that handles only
   * that type does not cover this field.
   */
  readonly unavailableReason: ZodaTurnMetadataUnavailableReason | "unsupported-host" | null;
  readonly start: {
    readonly state: ZodaTurnMarkerState;
    readonly turnId: string | null;
    readonly seq: number | null;
  };
  readonly terminal: {
    readonly state: ZodaTurnMarkerState;
    readonly seq: number | null;
    readonly storedOutcome: ZodaTurnExecutionOutcome | null;
  };
  /**
   * Has "unknown" where `terminal.storedOutcome` has null. It differs from "outcome-unknown",
   * which is itself an outcome that can be stored.
   */
  readonly storedOutcome: ZodaTurnExecutionOutcome | "unknown";
  /**
   * From here on the literal types admit one value each: code that tries to set one of the flags
   * to true does not compile.
   */
  readonly acceptedRowIndependentlyRead: false;
  readonly physicalCoverage: "unknown";
  readonly sideEffectsVerified: false;
  readonly providerExecutionVerified: false;
  readonly billingVerified: false;
  readonly resendAuthorized: false;
  readonly recoveryAuthorized: false;
}
