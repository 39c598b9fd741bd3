/** Decides whether a notification alerts on its own or may be folded into the live summary. */
import type { ZanvoLiveActivityKind } from "./liveTypes";

/**
 * Matching is exact and case-sensitive. Being listed here has two effects: the toast stays until
 * dealt with, and the event is not demoted into the live summary.
 */
const HEADS_UP_CATEGORIES = new Set([
  "agent.contact",
  "session.awaitingApproval",
  "plan.ready",
  "workflow.gateWaiting",
  "execution.blocked",
  "execution.needs-input",
]);

const FINISHED_CATEGORIES = new Set([
  "session.completed",
  "goal.completed",
  "workflow.completed",
  "execution.completed",
]);

export function isNeedsYouHeadsUpCategory(category: string | null | undefined): boolean {
  return HEADS_UP_CATEGORIES.has(category?.trim() ?? "");
}

export function zanvoLiveActivityKindForCategory(
  category: string | null | undefined,
): ZanvoLiveActivityKind | null {
  const name = category?.trim() ?? "";
  // This test must precede the suffix test, which would match too and turn "workflow.failed" into
  // "taskFailed"; "goal.failed", for example, takes that second path.
  if (name === "workflow.failed") return "workflowFailed";
  if (name.endsWith(".failed")) return "taskFailed";
  return FINISHED_CATEGORIES.has(name) ? "taskFinished" : null;
}
