/** The start, round and completion of a workflow that spans a turn ("/loop", "/goal" …), and their texts. */
import { asRecord, isRecord, textOf, type UnknownRecord } from "@zanvo/zoda/lib/records";
import type {
  WorkflowCommand,
  WorkflowRailCompletion,
  WorkflowRailStart,
} from "@zanvo/zoda/records/storeMessage";

export interface WorkflowLoopRound {
  readonly round: number;
  readonly count: number;
}

/**
 * This table is also the list of accepted commands, since `isWorkflowCommand` looks commands up in
 * its keys.
 */
const LABELS: Readonly<Record<WorkflowCommand, string>> = {
  "/loop": "Loop",
  "/goal": "Goal",
  "/schedule": "Schedule",
  "/subagent": "Subagent",
  "/handoff": "Handoff",
};

export function commandRuntimeHasWorkflowRail(runtime: unknown): boolean {
  return workflowStartFromCommandRuntime(runtime) !== null;
}

/**
 * The first match wins, so a running goal hides an active loop. A goal that is active but not
 * "running" falls through to the checks after it.
 */
export function workflowStartFromCommandRuntime(runtime: unknown): WorkflowRailStart | null {
  const state = asRecord(runtime);
  if (state.goalActive === true && state.goalStatus === "running") {
    return workflow("/goal", countDetail("budget ×", state.loopCount));
  }
  if (state.loopActive === true) return workflow("/loop", countDetail("×", state.loopCount));
  if (state.scheduleActive === true) return workflow("/schedule");
  if (state.subagentActive === true) return workflow("/subagent");
  return state.handoffActive === true ? workflow("/handoff") : null;
}

export function workflowStartFromUserMessage(meta: unknown): WorkflowRailStart | null {
  const flags = asRecord(meta).agentFlags;
  if (!Array.isArray(flags)) return null;
  for (const flag of flags.filter(isRecord)) {
    const command = lowerCaseField(flag, "command");
    // Either the owner or the id prefix is enough, in any letter case. Flags of other owners and
    // unknown commands are skipped, and the first match ends the search.
    const owned =
      lowerCaseField(flag, "owner") === "zanvo" || lowerCaseField(flag, "id").startsWith("zanvo:");
    if (owned && isWorkflowCommand(command)) {
      return workflow(command, command === "/loop" ? countDetail("×", flag.count) : null);
    }
  }
  return null;
}

export function workflowRoundFromCommandRuntime(runtime: unknown): WorkflowLoopRound | null {
  const { loopActive, loopRound, loopCount } = asRecord(runtime);
  if (loopActive !== true) return null;
  // A missing or invalid round counts as the first, so a count of 3 alone gives 1/3. The count has
  // no such default: without a valid one, or with round 4 of 3, the result is null.
  return readRound(isWholeNumber(loopRound) ? loopRound : 1, loopCount);
}

export function workflowCompletionFromCommandRuntime(
  runtime: unknown,
): WorkflowRailCompletion | null {
  // Goal and loop complete only once their active flag is off, but a schedule does so while
  // active, because its completion means "saved" and not "finished".
  const state = asRecord(runtime);
  if (state.goalActive !== true && state.goalStatus === "complete") {
    return { ...workflow("/goal"), status: "completed" };
  }
  if (state.loopActive !== true && state.loopStatus === "done") {
    const last = readRound(state.loopRound, state.loopCount);
    // If the last round is invalid, `last` is null and the loop still completes, just without a
    // detail such as "3/3".
    return { ...workflow("/loop", last && `${last.round}/${last.count}`), status: "completed" };
  }
  if (state.scheduleActive === true && state.scheduleStatus === "scheduled") {
    return { ...workflow("/schedule"), status: "saved" };
  }
  return null;
}

/**
 * A loop with the detail "×3" reads "Loop started · ×3".
 */
export function workflowStartText({ label, detail }: WorkflowRailStart): string {
  return withDetail(`${label} started`, detail);
}

export function workflowRoundText(round: unknown, count: unknown): string | null {
  const valid = readRound(round, count);
  return valid && `Round ${valid.round}/${valid.count}`;
}

export function workflowCompletionText({ label, status, detail }: WorkflowRailCompletion): string {
  return withDetail(`${label} ${status}`, detail);
}

function workflow(command: WorkflowCommand, detail: string | null = null): WorkflowRailStart {
  return { command, label: LABELS[command], detail };
}

function isWorkflowCommand(command: string): command is WorkflowCommand {
  // Checks own keys only, so a command like "toString" is not accepted through the prototype.
  return Object.hasOwn(LABELS, command);
}

function isWholeNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 1;
}

function readRound(round: unknown, count: unknown): WorkflowLoopRound | null {
  // Keeps the rule that 1 <= round <= count for each round returned, which is why callers can
  // print it without further checks.
  return isWholeNumber(round) && isWholeNumber(count) && round <= count ? { round, count } : null;
}

function countDetail(prefix: string, count: unknown): string | null {
  return isWholeNumber(count) ? `${prefix}${count}` : null;
}

function withDetail(text: string, detail: string | null): string {
  return detail ? `${text} · ${detail}` : text;
}

function lowerCaseField(record: UnknownRecord, name: string): string {
  // An absent field becomes an empty string, so callers can compare it or call `startsWith`
  // without a null check.
  return textOf(record, name)?.toLowerCase() ?? "";
}
