/** The notices that the permission footer shows after a failed answer or a status check. */
import { asRecord } from "@zanvo/zoda/lib/records";

/**
 * Notices whose wording needs neither a status code nor a hint. The keys also feed the outcome
 * type, so a new entry becomes a valid kind and, by default, one that blocks answers.
 */
const FIXED_TEXTS = {
  "permission-mode":
    "Approval confirmed. The session permission mode update was not confirmed; review the permission mode before continuing.",
  pending: "The request is still pending. No response was resent; choose a response.",
  "not-pending":
    "This request is no longer pending. Its outcome is not confirmed; refresh the session to check.",
  unknown:
    "The request outcome is not confirmed. Refresh the session to check; no response was resent.",
  "read-failed":
    "Status check failed. Check the connection and try Check status again; no response was resent.",
} as const;

/** With any other failure the answer may still have arrived. */
const REJECTING_STATUSES = new Set([400, 401, 403, 404, 409]);

export type AgentPermissionOutcome =
  | { readonly kind: "rejected"; readonly status: number }
  | { readonly kind: "unconfirmed" | keyof typeof FIXED_TEXTS };

/**
 * Status 409 gives "rejected"; 500, a missing status or the string "409" gives "unconfirmed".
 */
export function outcomeOfFailedAnswer(error: unknown): AgentPermissionOutcome {
  const { status } = asRecord(error);
  const isRejected = typeof status === "number" && REJECTING_STATUSES.has(status);
  return isRejected ? { kind: "rejected", status } : { kind: "unconfirmed" };
}

/**
 * A rejected answer blocks too. Only a check that finds the request pending lifts the block, while
 * "permission-mode" concerns an approval that already went through.
 */
export function blocksAnswers(notice: AgentPermissionOutcome | null): boolean {
  return notice !== null && notice.kind !== "pending" && notice.kind !== "permission-mode";
}

/**
 * The hint may mention the status check only if the footer offers that button, so both must use
 * the same `canCheckStatus`.
 */
export function noticeText(notice: AgentPermissionOutcome, canCheckStatus: boolean): string {
  const hint = canCheckStatus
    ? "Check status before responding again."
    : "Refresh the session to check before responding again.";
  if (notice.kind === "rejected")
    return `Response rejected by the server (HTTP ${notice.status}). ${hint}`;
  if (notice.kind === "unconfirmed")
    return `Response not confirmed. It may have been received. ${hint}`;
  // The two returns above leave just the kinds that have a fixed text, so this lookup always finds
  // one.
  return FIXED_TEXTS[notice.kind];
}
