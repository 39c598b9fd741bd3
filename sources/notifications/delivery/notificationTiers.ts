/** Sorts notification categories into the tiers that the user can switch on and off. */
import { lookUp } from "@zanvo/zoda/lib/records";

export const CONFIGURABLE_TIERS = ["needsYou", "finished", "failed", "updates"] as const;
export type ConfigurableTier = (typeof CONFIGURABLE_TIERS)[number];
/** "ambient" cannot be configured and never leaves the app. */
export type NotificationTier = ConfigurableTier | "ambient";

export const TIER_LABELS: Readonly<
  Record<ConfigurableTier, { readonly label: string; readonly description: string }>
> = {
  updates: {
    label: "Updates",
    description:
      "Confirmed checkpoints, decisions, blockers, quiet updates, and task estimate warnings.",
  },
  needsYou: {
    label: "Needs you",
    description: "Agent is blocked on you — approvals, workflow gates, and “contact me”.",
  },
  finished: {
    label: "Finished",
    description: "Task/plan/goal or workflow completed. Quiet for the session you are viewing.",
  },
  failed: { label: "Failed", description: "A session, workflow, or scheduled run failed." },
};

/**
 * isExecutionCommunicationCategory treats the keys of this table as its list of members, so an
 * entry added here changes that answer as well as the tier.
 */
const EXECUTION_TIERS: Readonly<Record<string, NotificationTier>> = {
  "execution.blocked": "needsYou",
  "execution.needs-input": "needsYou",
  "execution.completed": "finished",
  "execution.checkpoint": "updates",
  "execution.decision": "updates",
  "execution.quiet": "updates",
  "execution.eta": "updates",
};

/**
 * Holds the names whose tier their ending would not give: without its entry, "session.thinking"
 * would fall through to "finished".
 */
const NAMED_TIERS: Readonly<Record<string, NotificationTier>> = {
  ...EXECUTION_TIERS,
  "health.alarm": "needsYou",
  "session.awaitingApproval": "needsYou",
  "workflow.gateWaiting": "needsYou",
  "agent.contact": "needsYou",
  "session.thinking": "ambient",
  "session.usage": "ambient",
};

/**
 * An exact name wins over an ending, and whatever matches neither is "finished", including a
 * missing or blank category. So "session.failed", which has no entry, becomes "failed" by its
 * ending, and "workflow.completed" becomes "finished" by default.
 */
export function notificationTierForCategory(category?: string | null): NotificationTier {
  const name = category?.trim() ?? "";
  const tier = lookUp(NAMED_TIERS, name);
  if (tier) return tier;
  if (name.endsWith(".failed")) return "failed";
  return name.endsWith(".progress") ? "ambient" : "finished";
}

export function isExecutionCommunicationCategory(category?: string | null): boolean {
  // Looks at own keys only, so an inherited name such as "toString" does not match, and null
  // becomes "", which is no key.
  return Object.hasOwn(EXECUTION_TIERS, category ?? "");
}
