/** The status kind of tool calls, and the colours that go with it. */
import type { StoreToolCall, ToolPermission } from "@zanvo/zoda/records/storeMessage";

/**
 * "neutral" doubles as the fallback: states and agents that have no colour of their own end up
 * with it.
 */
export type AgentToolStatusKind = "running" | "completed" | "error" | "neutral";

export const AGENT_TOOL_STATUS_COLORS: Readonly<Record<AgentToolStatusKind, string>> = {
  completed: "#34D399",
  error: "#F87171",
  running: "#F59E0B",
  neutral: "#A1A1AA",
};

const EDIT_ACCENT = "#D4D4D8";
const COMPLETED_COMMAND_ACCENT = "#34C759";
const TOOLS_WITH_EDIT_ACCENT = new Set(["Write", "Edit", "MultiEdit", "zoda_permission"]);

type PermissionStatus = Pick<ToolPermission, "status"> | null | undefined;

/**
 * Only the three exact strings pass through. A pending call, a missing state or a value of another
 * type gives "neutral".
 */
export function getAgentToolStatusKind(state: unknown): AgentToolStatusKind {
  return state === "running" || state === "completed" || state === "error" ? state : "neutral";
}

/** Calls that are only pending or stopped aggregate to "completed"; no calls at all to "neutral". */
export function aggregateAgentToolStatus(states: Iterable<unknown>): AgentToolStatusKind {
  // The set drops duplicates and order, so "running", "error", "running" gives "error" wherever
  // the error stands. Errors are tested before running calls, so one failure shows while others
  // still work.
  const all = new Set(states);
  if (all.has("error")) return "error";
  if (all.has("running")) return "running";
  // The size also counts unknown states: a single undefined gives "completed", and only an empty
  // input gives "neutral".
  return all.size > 0 ? "completed" : "neutral";
}

export function aggregateAgentToolCallStatus(
  calls: Iterable<Pick<StoreToolCall, "state">>,
): AgentToolStatusKind {
  return aggregateAgentToolStatus(Array.from(calls, (call) => call.state));
}

export function isAgentPermissionMuted(permission: PermissionStatus): boolean {
  return permission?.status === "denied" || permission?.status === "canceled";
}

export function shouldShowAgentToolRailStatus({
  isContinuation,
  permission,
}: {
  readonly isContinuation?: boolean;
  readonly permission?: PermissionStatus;
}): boolean {
  return isContinuation === true && !isAgentPermissionMuted(permission);
}

/** Only finished calls of the built-in agent get a dot. */
export function getAgentToolLeadingStatusDotColor({
  isZanvoZoda,
  showRailStatus,
  state,
}: {
  readonly isZanvoZoda: boolean;
  readonly showRailStatus: boolean;
  readonly state: unknown;
}): string | null {
  if (!isZanvoZoda || !showRailStatus) return null;
  return state === "completed" || state === "error" ? AGENT_TOOL_STATUS_COLORS[state] : null;
}

/**
 * The error check comes first, so a failed "Write" gets the error colour instead of the edit
 * accent. Other statuses change nothing.
 */
export function getAgentToolAccent(toolName: string, status?: string): string {
  if (status === "error") return AGENT_TOOL_STATUS_COLORS.error;
  return TOOLS_WITH_EDIT_ACCENT.has(toolName) ? EDIT_ACCENT : AGENT_TOOL_STATUS_COLORS.neutral;
}

export function getAgentZodaCommandAccent(state: unknown): string {
  if (state === "completed") return COMPLETED_COMMAND_ACCENT;
  return AGENT_TOOL_STATUS_COLORS[state === "error" ? "error" : "neutral"];
}

export function getAgentZodaCommandIconIntent(command: unknown): "search" | "terminal" {
  const text = typeof command === "string" ? command.trim().toLowerCase() : "";
  // The space after "rg" matters: "cargo build" contains "rg" and would otherwise count as a
  // search. The text is lowercased beforehand, so "Select-String" matches too.
  return /git grep|select-string|rg /.test(text) ? "search" : "terminal";
}
