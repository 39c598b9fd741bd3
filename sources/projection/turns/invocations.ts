/** Turns a message list, in which a tool call is a start and an end, into one with a message per call. */
import type { StoreMessage, StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { benignExitNote } from "../messages/commandOutcome";
import { type Draft, setIfPresent } from "../messages/fieldReaders";
import {
  isGateTool,
  isUserMessage,
  PERMISSION_GATE_TOOL,
  QUESTION_TOOL,
} from "../messages/sessionEnvelope";
import { commandOf } from "../messages/toolValues";
import { trimmedTurn } from "../messages/turnRoutes";
import { mergeGate } from "./gateOutcomes";
import { latestTurn, turnOfOwnMessage } from "./latestTurn";
import { saysUnanswered } from "./structuredQuestion";
import {
  attachToolApprovals,
  pendingToolApproval,
  resolvedToolApproval,
  type ToolApproval,
} from "./toolApprovals";
import {
  type CallClosing,
  findTerminalTurns,
  groupToolCalls,
  groupToolName,
  TOOL_STOPPED_RESULT,
  type ToolCallGroup,
} from "./toolCallGroups";

export { TOOL_STOPPED_RESULT };

/**
 * Works in two passes: the loop merges the rows of each call and sets approvals aside, then
 * attachToolApprovals puts them on the calls in the finished output. With runnerGone, a call
 * without an end is closed even if nothing newer came, unless its turn has a recorded end, which
 * then decides alone.
 */
export function buildInvocations(
  messages: readonly StoreMessage[],
  { runnerGone = false }: { readonly runnerGone?: boolean } = {},
): StoreMessage[] {
  const terminalTurns = findTerminalTurns(messages);
  const latest = latestTurn(messages, turnOfOwnMessage);
  // The -1 for "no turn yet" is below each position, so no call counts as left behind by a later
  // turn.
  const latestBegan =
    latest === null ? -1 : messages.findIndex((message) => trimmedTurn(message) === latest);
  const answeredInputOrder = lastAnsweredInputOrder(messages);

  const closingOf = ({ start, end, startOrder }: ToolCallGroup): CallClosing | null => {
    if (!start) return null;
    const terminal = terminalTurns.get(start.turn);
    // An end stamped before the call cannot have closed it: a failure at 1000 leaves a call from
    // 2000 open, whatever runnerGone says.
    if (terminal) return terminal.createdAt >= start.createdAt ? terminal : null;
    // A user can steer a running turn, so an answer to newer input closes only calls without a turn.
    const movedOn = (trimmedTurn(start) ? latestBegan : answeredInputOrder) > startOrder;
    const leftBehind = !end && (runnerGone || movedOn);
    if (!leftBehind) return null;
    return { createdAt: start.createdAt, result: TOOL_STOPPED_RESULT, stopped: false };
  };

  const output: StoreMessage[] = [];
  const approvals: ToolApproval[] = [];
  for (const entry of groupToolCalls(messages)) {
    if ("message" in entry) {
      output.push(entry.message);
      continue;
    }
    const { group } = entry;
    const approval =
      groupToolName(group) === PERMISSION_GATE_TOOL &&
      (pendingToolApproval(group, terminalTurns) ?? resolvedToolApproval(group));
    if (approval) {
      approvals.push(approval);
      // A denial also has a line of its own, with its reason.
      if (approval.permission.status !== "denied") continue;
    }
    const merged = mergeGroup(group, closingOf(group));
    // Denied requests and gates that gave no approval come through here as well. A null, which can
    // come from mergeGate, leaves the group without a row.
    if (merged) output.push(merged);
  }
  attachToolApprovals(output, approvals);
  return output;
}

/** The position of the last user message that something other than a user message follows. */
function lastAnsweredInputOrder(messages: readonly StoreMessage[]): number {
  // Without any output this is -1, so the search below finds nothing and returns -1 too.
  const lastOutput = messages.findLastIndex((message) => !isUserMessage(message));
  return messages.findLastIndex((message, order) => order < lastOutput && isUserMessage(message));
}

function mergeGroup(group: ToolCallGroup, closing: CallClosing | null): StoreMessage | null {
  const { start, end, base } = group;
  const name = groupToolName(group);
  const input = start?.tool.input ?? end?.tool.input ?? start?.tool.arguments ?? {};
  // The end's fields overwrite those of the start, so its state wins; createdAt and the
  // description are taken from the start again below.
  const tool: Draft<StoreToolCall> = { ...base.tool, ...end?.tool, name, input, arguments: input };

  // Returns before the other steps, so neither a closing nor a gate's outcome replaces the
  // unrecorded state.
  if (base.historicalFork && (start?.tool.outcomeUnrecorded || end?.tool.outcomeUnrecorded)) {
    return { ...base, tool: { ...tool, state: "outcome-unrecorded", outcomeUnrecorded: true } };
  }
  if (isGateTool(name)) return mergeGate(group, name);

  // With an end, the closing leaves the state alone, but it still fills in a result or a
  // completion time that the rows lack.
  if (!end && closing) tool.state = closing.stopped ? "stopped" : "error";
  tool.result = end?.tool.result ?? start?.tool.result ?? closing?.result ?? null;
  tool.createdAt = start?.tool.createdAt ?? base.createdAt;
  tool.completedAt = end?.tool.completedAt ?? closing?.createdAt ?? null;
  setIfPresent(tool, "description", start?.tool.description);
  if (name === QUESTION_TOOL && tool.state === "completed" && saysUnanswered(tool.result)) {
    tool.state = "stopped";
  }
  // Asks for an end, since an error that comes from a closing has no exit code to explain. For
  // "grep x" with exit code 1, the call becomes completed with the note "no match".
  const exitNote = end && tool.state === "error" && benignExitNote(commandOf(input), tool.result);
  if (exitNote) {
    tool.state = "completed";
    tool.exitNote = exitNote;
  }
  return { ...base, tool };
}
