/** How each category of agent event looks and sounds unless the event says otherwise. */
import type { NotificationChannel, NotificationKind } from "../notificationRequest";

/**
 * Approval, time sensitivity and the "warning" kind all draw on this list, so a category added
 * here changes each of them, and through asksForApproval also which events may become a session
 * alert.
 */
const BLOCKING_CATEGORIES = ["session.awaitingApproval", "workflow.gateWaiting"];

const TURN_ENDS = ["session.completed", "session.failed"];

/**
 * Contains the turn ends, so whatever satisfies endsTurn also satisfies endsSessionWork. The
 * reverse fails: "workflow.completed" ends work but no turn.
 */
const TERMINAL_CATEGORIES = new Set([
  ...TURN_ENDS,
  "goal.completed",
  "schedule.saved",
  "schedule.failed",
  "workflow.completed",
  "workflow.failed",
]);

/**
 * "plan.ready" is named here and not in the list because it asks for approval without being
 * time-sensitive, and its kind is "success".
 */
export function asksForApproval(category: string): boolean {
  return BLOCKING_CATEGORIES.includes(category) || category === "plan.ready";
}

/** In the background, such an event can take the form of the session's ongoing alert. */
export function mayBecomeSessionAlert(category: string): boolean {
  return category === "agent.contact" || asksForApproval(category);
}

/**
 * The ending covers any source of failure, so "schedule.failed" and "workflow.failed" need no
 * entry of their own.
 */
export function isTimeSensitive(category: string): boolean {
  return BLOCKING_CATEGORIES.includes(category) || category.endsWith(".failed");
}

export function endsTurn(category: string): boolean {
  return TURN_ENDS.includes(category);
}

export function endsSessionWork(category: string): boolean {
  return TERMINAL_CATEGORIES.has(category);
}

export function kindForCategory(category: string): NotificationKind {
  if (category.endsWith(".failed")) return "error";
  if (BLOCKING_CATEGORIES.includes(category)) return "warning";
  return /\.(?:completed|saved)$/.test(category) || category === "plan.ready" ? "success" : "info";
}

/**
 * The first match wins. "workflow.gateWaiting" blocks the user too, but it gets the workflow
 * channel, since only the two categories named first use the approval channel.
 */
export function channelForCategory(category: string): NotificationChannel {
  if (category === "session.awaitingApproval" || category === "plan.ready") {
    return {
      id: "zanvo-approval",
      name: "Zanvo approvals",
      description: "Approval and plan-review prompts from Zanvo Zoda.",
      importance: "high",
      sound: true,
      vibrationPattern: [0, 250, 120, 250],
    };
  }
  if (category.startsWith("workflow.")) {
    // "workflow.failed" and "workflow.gateWaiting" sound with high importance;
    // "workflow.completed" arrives silently under the same channel id.
    const loud = category.endsWith(".failed") || category.endsWith("gateWaiting");
    return {
      id: "zanvo-workflow",
      name: "Zanvo workflows",
      description: "Workflow gates and workflow-run status.",
      importance: loud ? "high" : "default",
      sound: loud,
    };
  }
  if (category === "session.failed" || category === "schedule.failed") {
    return {
      id: "zanvo-system",
      name: "Zanvo system",
      description: "System and failure notifications.",
      importance: "high",
      sound: true,
    };
  }
  // Takes everything left over, such as "session.completed", and sounds only for a contact by the
  // agent.
  return {
    id: "zanvo-agent",
    name: "Zanvo agents",
    description: "Agent contact and session status.",
    importance: "default",
    sound: category === "agent.contact",
  };
}
