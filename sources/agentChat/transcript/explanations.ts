/** Keeps what an agent explained in front of its answer, behind which the rest of its work folds. */
import { continueList, sharedLength } from "@zanvo/zoda/lib/continuedLists";
import { isFilledText } from "@zanvo/zoda/lib/records";
import {
  type AgentDisplayItem,
  type AgentTurnWork,
  isDisplayGroup,
  isTurnWork,
} from "../displayItems/displayItemTypes";
import type { Items } from "../displayItems/foldItems";
import {
  agentOf,
  isAgentOutput,
  isToolItem,
  itemTurnId,
  turnWorkLeadMessage,
} from "../displayItems/itemTraits";
import type { AgentChatMessage } from "../runtime/chatTypes";

/** A shorter line is a remark on the calls that follow it. */
const MAX_REMARK_LENGTH = 200;

/**
 * The returned function arranges the items of one transcript. It reuses what it made of the turns that have
 * not changed, so that a new row costs only the others.
 */
export function createExplanationKeeper(): (items: Items) => Items {
  let source: Items = [];
  /** The result for the first `count` items of `source`. */
  let settled: Items = [];
  let count = 0;
  return (items) => {
    const same = sharedLength(source, items);
    if (same <= count) [settled, count] = [[], 0];
    const end = items.findLastIndex((item, index) => index < same && isUserText(item));
    if (end > count) {
      settled = continueList(settled, arrange(items, count, end));
      count = end;
    }
    source = items;
    return continueList(settled, arrange(items, count, items.length));
  };
}

function arrange(items: Items, start: number, end: number): Items {
  return items.slice(start, end).flatMap((item, offset) => {
    const index = start + offset;
    const work = items[index + 1];
    if (isTurnWork(work) && work.answer === item)
      return separate(work, item, countReplies(work, items, index));
    return isTurnWork(item) && item.answer ? [] : item;
  });
}

/** The explanations, the answer, and the rest of its work. */
function separate(work: AgentTurnWork, answer: AgentDisplayItem, replies: number): Items {
  const explanations: AgentChatMessage[] = [];
  let textsSoFar = 0;
  const rest = work.items.flatMap((item) => {
    if (!isDisplayGroup(item) || item.kind !== "tool-step") return item;
    textsSoFar += 1;
    if (textsSoFar > replies && !explains(item.message)) return item;
    explanations.push(item.message);
    return item.tools;
  });
  if (explanations.length === 0) return [answer, work];
  const lead = turnWorkLeadMessage(rest[0]) ?? work.lead;
  return [...explanations, answer, { ...work, lead, items: rest }];
}

function isUserText({ kind }: AgentDisplayItem): boolean {
  return kind === "user-text";
}

function explains({ text }: AgentChatMessage): boolean {
  if (!isFilledText(text)) return false;
  const content = text.trim();
  return content.length > MAX_REMARK_LENGTH || content.includes("\n");
}

/**
 * How many of the work's first texts can reply to a message sent during the turn. If the agent was writing
 * when the message came, its first text does not know of it yet.
 */
function countReplies(work: AgentTurnWork, items: Items, answerAt: number): number {
  if (!startsWithReply(work, items, answerAt)) return 0;
  const firstText = work.items.findIndex(({ kind }) => kind === "tool-step");
  return work.items.slice(0, firstText).some(holdsCall) ? 1 : 2;
}

function holdsCall(item: AgentDisplayItem): boolean {
  const step = isDisplayGroup(item) && item.kind === "reasoning-step" ? item.tools : [item];
  return step.some(isToolItem);
}

/** Whether the agent's first text in this work is its first one since a message sent during the turn. */
function startsWithReply(work: AgentTurnWork, items: Items, answerAt: number): boolean {
  const turn = itemTurnId(work);
  let followsMessage = false;
  for (let index = answerAt - 1; index >= 0; index -= 1) {
    const item = items[index];
    if (item && isUserText(item)) {
      // Of two messages in a row, the second one came before the agent had begun.
      if (followsMessage) return true;
      followsMessage = true;
    } else if (item && isAgentOutput(item)) {
      if (followsMessage) return turn !== null && itemTurnId(item) === turn;
      if (agentOf(item) === agentOf(work) && holdsText(item)) return false;
    }
  }
  return false;
}

function holdsText(item: AgentDisplayItem): boolean {
  return isTurnWork(item)
    ? item.items.some(({ kind }) => kind === "tool-step")
    : item.kind === "agent-text";
}
