/** Keeps what an agent explained in front of its answer, behind which the rest of its work folds. */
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
  itemTurnId,
  turnWorkLeadMessage,
} from "../displayItems/itemTraits";
import type { AgentChatMessage } from "../runtime/chatTypes";

/** A shorter line is a remark on the calls that follow it. */
const MAX_REMARK_LENGTH = 200;

interface SeparatedWork {
  readonly explanations: readonly AgentChatMessage[];
  readonly rest: AgentTurnWork;
}

/** Unchanged work must stay the same object, or its row would be rendered anew with each message. */
const separatedWork = new WeakMap<AgentTurnWork, SeparatedWork>();

export function keepExplanations(items: Items): Items {
  const result: AgentDisplayItem[] = [];
  for (const [index, item] of items.entries()) {
    const work = items[index + 1];
    if (isTurnWork(work) && work.answer === item) {
      const { explanations, rest } = separate(work, items, index);
      result.push(...explanations, item, rest);
    } else if (!isTurnWork(item) || !item.answer) result.push(item);
  }
  return result;
}

function separate(work: AgentTurnWork, items: Items, answerAt: number): SeparatedWork {
  const known = separatedWork.get(work);
  if (known) return known;
  const explanations: AgentChatMessage[] = [];
  let isReply = startsWithReply(work, items, answerAt);
  const rest = work.items.flatMap((item) => {
    if (!isDisplayGroup(item) || item.kind !== "tool-step") return item;
    const isKept = isReply || explains(item.message);
    isReply = false;
    if (!isKept) return item;
    explanations.push(item.message);
    return item.tools;
  });
  const lead = turnWorkLeadMessage(rest[0]) ?? work.lead;
  const separated = {
    explanations,
    rest: explanations.length > 0 ? { ...work, lead, items: rest } : work,
  };
  separatedWork.set(work, separated);
  return separated;
}

function explains({ text }: AgentChatMessage): boolean {
  if (!isFilledText(text)) return false;
  const content = text.trim();
  return content.length > MAX_REMARK_LENGTH || content.includes("\n");
}

/** Whether the agent's first text in this work is its first one since a message sent during the turn. */
function startsWithReply(work: AgentTurnWork, items: Items, answerAt: number): boolean {
  const turn = itemTurnId(work);
  let followsMessage = false;
  for (let index = answerAt - 1; index >= 0; index -= 1) {
    const item = items[index];
    if (item?.kind === "user-text") {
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
