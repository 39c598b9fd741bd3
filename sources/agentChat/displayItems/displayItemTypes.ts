/** A display item is a message or a group of messages. Groups hold the messages themselves, not copies. */
import type { StoreToolCall } from "@zanvo/zoda/records/storeMessage";
import type { AgentChatMessage } from "../runtime/chatTypes";

export interface AgentToolCallMessage extends AgentChatMessage {
  readonly kind: "tool-call";
  readonly tool: StoreToolCall;
}

interface GroupBase {
  readonly id: string;
  readonly createdAt: number;
  readonly agent: string | null;
}

/** Three or more finished calls of one tool. */
export interface AgentGroupedTools extends GroupBase {
  readonly kind: "grouped-tools";
  readonly toolName: string;
  readonly tools: readonly AgentToolCallMessage[];
}

export type AgentBurstEntry = AgentToolCallMessage | AgentGroupedTools;

/** A burst of two or more calls or runs of calls. */
export interface AgentMixedTools extends GroupBase {
  readonly kind: "mixed-tools";
  readonly items: readonly AgentBurstEntry[];
}

/** A thinking text, further thinking texts, and the tools they led to. */
export interface AgentReasoningStep extends GroupBase {
  readonly kind: "reasoning-step";
  readonly thinking: AgentChatMessage;
  readonly tools: readonly AgentDisplayItem[];
}

/** A commentary text and its tools. */
export interface AgentToolStep extends GroupBase {
  readonly kind: "tool-step";
  readonly message: AgentChatMessage;
  readonly tools: readonly AgentDisplayItem[];
}

/** The work of one turn. */
export interface AgentTurnWork extends GroupBase {
  readonly kind: "turn-work";
  readonly lead: AgentChatMessage;
  readonly items: readonly AgentDisplayItem[];
  /** Set once the finished work has been placed behind its answer. */
  readonly answer?: AgentChatMessage;
}

export type AgentDisplayGroup =
  AgentGroupedTools | AgentMixedTools | AgentReasoningStep | AgentToolStep | AgentTurnWork;

export type AgentDisplayItem = AgentChatMessage | AgentDisplayGroup;

const GROUP_KINDS: ReadonlySet<unknown> = new Set<AgentDisplayGroup["kind"]>([
  "grouped-tools",
  "mixed-tools",
  "reasoning-step",
  "tool-step",
  "turn-work",
]);

export function isGroupKind(kind: unknown): boolean {
  return GROUP_KINDS.has(kind);
}

// A message's kind is open text, so comparing kinds does not narrow the type: these guards do.
export function isDisplayGroup(item: AgentDisplayItem): item is AgentDisplayGroup {
  return isGroupKind(item.kind);
}

export function isTurnWork(item: AgentDisplayItem | undefined): item is AgentTurnWork {
  return item?.kind === "turn-work";
}

export function isGroupedTools(item: AgentDisplayItem): item is AgentGroupedTools {
  return item.kind === "grouped-tools";
}

export function isToolCallMessage(item: AgentDisplayItem): item is AgentToolCallMessage {
  return !isDisplayGroup(item) && item.kind === "tool-call" && Boolean(item.tool);
}

/** The item when it is a plain message; undefined for a group. */
export function asMessage(item: AgentDisplayItem | undefined): AgentChatMessage | undefined {
  return item && !isDisplayGroup(item) ? item : undefined;
}

export function asAgentText(item: AgentDisplayItem | undefined): AgentChatMessage | undefined {
  return item?.kind === "agent-text" ? asMessage(item) : undefined;
}
