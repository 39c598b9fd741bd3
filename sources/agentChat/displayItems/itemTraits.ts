/** The facts about a display item on which grouping and row state are decided. */
import { QUESTION_TOOL } from "@zanvo/zoda/projection/messages/sessionEnvelope";
import type { AgentChatMessage } from "../runtime/chatTypes";
import { type AgentDisplayItem, asAgentText, isDisplayGroup, isTurnWork } from "./displayItemTypes";

export function agentOf(item: AgentDisplayItem): string | null {
  return item.agent ?? null;
}

export function isToolItem({ kind }: AgentDisplayItem): boolean {
  return kind === "tool-call" || kind === "grouped-tools" || kind === "mixed-tools";
}

export function isThinkingText(item: AgentDisplayItem): boolean {
  return asAgentText(item)?.isThinking === true;
}

/** Text, tools or any group: what an agent says or does in its turn. */
export function isAgentOutput(item: AgentDisplayItem): boolean {
  return item.kind === "agent-text" || item.kind === "tool-call" || isDisplayGroup(item);
}

/** The message that stands for an item: its first one. Undefined only for an empty group. */
export function turnWorkLeadMessage(
  item: AgentDisplayItem | undefined,
): AgentChatMessage | undefined {
  if (!item || !isDisplayGroup(item)) return item;
  switch (item.kind) {
    case "grouped-tools":
      return item.tools[0];
    case "mixed-tools":
      return turnWorkLeadMessage(item.items[0]);
    case "reasoning-step":
      return item.thinking;
    case "tool-step":
      return item.message;
    case "turn-work":
      return item.lead;
  }
}

export function itemTurnId(item: AgentDisplayItem): string | null {
  const turn = turnWorkLeadMessage(item)?.turn;
  return (typeof turn === "string" && turn.trim()) || null;
}

/** The turn and workflow loop round of an item. Items are grouped only within one key. */
export function getDisplayItemPresentationGroup(item: AgentDisplayItem): string | null {
  const turn = itemTurnId(item);
  const round = turnWorkLeadMessage(item)?.workflowRound ?? 0;
  if (!Number.isInteger(round) || round < 1) return turn;
  return turn === null ? `loop-round:${round}` : `${turn}:loop-round:${round}`;
}

export function samePresentationGroup(a: AgentDisplayItem, b: AgentDisplayItem): boolean {
  return getDisplayItemPresentationGroup(a) === getDisplayItemPresentationGroup(b);
}

export function sameAgentAndGroup(a: AgentDisplayItem, b: AgentDisplayItem): boolean {
  return agentOf(a) === agentOf(b) && samePresentationGroup(a, b);
}

/** The tool entries of a run, a burst or a step; none for any other item. */
function toolEntries(item: AgentDisplayItem): readonly AgentDisplayItem[] {
  if (!isDisplayGroup(item) || isTurnWork(item)) return [];
  return item.kind === "mixed-tools" ? item.items : item.tools;
}

/**
 * A call with a permission, a question to the user, and a forked call without an outcome must never be
 * folded out of sight.
 */
export function hasBlockedTool(item: AgentDisplayItem): boolean {
  if (isDisplayGroup(item)) return isToolItem(item) && toolEntries(item).some(hasBlockedTool);
  if (item.kind !== "tool-call" || !item.tool) return false;
  const { name, permission, outcomeUnrecorded } = item.tool;
  return Boolean(
    permission || name === QUESTION_TOOL || (item.historicalFork && outcomeUnrecorded),
  );
}

export function hasRunningWork(item: AgentDisplayItem): boolean {
  if (isDisplayGroup(item)) return toolEntries(item).some(hasRunningWork);
  if (item.kind !== "tool-call") return item.isStreaming === true;
  return item.tool?.state === "running" || item.tool?.state === "pending";
}

export function isTurnWorkMember(item: AgentDisplayItem): boolean {
  if (item.kind === "reasoning-step" || item.kind === "tool-step") {
    return !toolEntries(item).some(hasBlockedTool);
  }
  return isToolItem(item) ? !hasBlockedTool(item) : isThinkingText(item);
}
