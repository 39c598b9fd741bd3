/** Pairs the start and end messages of each tool call, and finds the turns that ended on open calls. */
import { isRecord } from "@zanvo/zoda/lib/records";
import type { StoreMessage, StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import { nonEmptyString } from "../messages/fieldReaders";
import { isGateTool, TERMINAL_TURN_SERVICE_CODES } from "../messages/sessionEnvelope";
import { recordOf } from "../messages/toolValues";

export const TOOL_STOPPED_RESULT = "Tool stopped before finishing.";

const TURN_FAILED_RESULT = "Tool stopped because the turn failed.";
const STOP_NOTICE = "Turn stopped before finishing.";

export type ToolMessage = StoreMessage & { readonly tool: StoreToolCall };

export interface ToolCallGroup {
  /** The latest start. */
  start?: ToolMessage;
  /** The start's position in the message list; -1 without a start. */
  startOrder: number;
  end?: ToolMessage;
  /** The start, else the end. */
  base: ToolMessage;
}

/** What closes a call that has no end of its own. */
export interface CallClosing {
  readonly createdAt: number;
  readonly result: string;
  /** The user stopped the turn. */
  readonly stopped: boolean;
}

export interface TerminalTurn extends CallClosing {
  /** The closing message's position in the message list. */
  readonly order: number;
}

export type TerminalTurns = ReadonlyMap<string | null | undefined, TerminalTurn>;

export function isToolMessage(message: StoreMessage): message is ToolMessage {
  return message.kind === "tool-call" && Boolean(message.tool?.id);
}

export function eventKindOf({ content }: StoreMessage): unknown {
  return isRecord(content) ? content.t : undefined;
}

export function hasFinishedState({ tool }: ToolMessage): boolean {
  return tool.state === "completed" || tool.state === "error";
}

export function findTerminalTurns(messages: readonly StoreMessage[]): TerminalTurns {
  const turns = new Map<string, TerminalTurn>();
  messages.forEach((message, order) => {
    const { kind, content, createdAt, serviceZoda } = message;
    const turn = nonEmptyString(message.turn);
    if (turn === null) return;
    const isStopNotice = kind === "agent-event" && message.text === STOP_NOTICE;
    const closes =
      kind === "agent-error"
        ? !serviceZoda || TERMINAL_TURN_SERVICE_CODES.has(serviceZoda)
        : isStopNotice || eventKindOf(message) === "turn-end";
    if (!closes) return;
    const stopped = isStopNotice || (isRecord(content) && content.status === "cancelled");
    const result = stopped ? TOOL_STOPPED_RESULT : TURN_FAILED_RESULT;
    turns.set(turn, { createdAt, order, result, stopped });
  });
  return turns;
}

export function turnEndedAfter(
  terminalTurns: TerminalTurns,
  turn: string | null | undefined,
  order: number,
): boolean {
  return (terminalTurns.get(turn)?.order ?? -1) > order;
}

export type GroupedEntry = { readonly message: StoreMessage } | { readonly group: ToolCallGroup };

/** The messages in order, with each call's group in the place of the call's first message. */
export function groupToolCalls(messages: readonly StoreMessage[]): GroupedEntry[] {
  const entries: GroupedEntry[] = [];
  const groups = new Map<string, ToolCallGroup>();
  messages.forEach((message, order) => {
    if (!isToolMessage(message)) {
      entries.push({ message });
      return;
    }
    let group = groups.get(message.tool.id);
    if (!group || (group.end && asksAnew(message, group.base))) {
      group = { startOrder: -1, base: message };
      groups.set(message.tool.id, group);
      entries.push({ group });
    }
    if (!isEnd(message)) {
      group.start = message;
      group.startOrder = order;
    } else if (!group.end || !isRecoveredEnd(message)) {
      group.end = message;
    }
    group.base = group.start ?? group.end ?? message;
  });
  return entries;
}

export function groupToolName({ start, end }: ToolCallGroup): string {
  const startName = start?.tool.name;
  return startName && startName !== "tool" ? startName : end?.tool.name || "tool";
}

/** A restarted agent may number its requests from the start again, and so give an earlier one's id. */
export function asksAnew(message: ToolMessage, earlier: ToolMessage): boolean {
  return (
    isGateTool(message.tool.name) &&
    eventKindOf(message) === "tool-call-start" &&
    message.turn !== earlier.turn
  );
}

function isEnd(message: ToolMessage): boolean {
  const kind = eventKindOf(message);
  return kind === "tool-call-end" || (kind !== "tool-call-start" && hasFinishedState(message));
}

/** An end that a restarted daemon wrote again. */
function isRecoveredEnd({ tool: { result } }: ToolMessage): boolean {
  if (typeof result === "string" && !result.includes("resumedAfterRestart")) return false;
  return recordOf(result).resumedAfterRestart === true;
}
