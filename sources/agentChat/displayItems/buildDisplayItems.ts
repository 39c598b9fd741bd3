/** Builds the display items of a session and keeps the objects of those that did not change. */
import { continueList, sharedLength } from "@zanvo/zoda/lib/continuedLists";
import { isFilledText, isRecord } from "@zanvo/zoda/lib/records";
import { MESSAGE_TURNS } from "@zanvo/zoda/projection/messages/messageTurns";
import { keepSettledTurns } from "@zanvo/zoda/projection/settledTurns";
import type { AgentChatMessage, AgentChatSettings } from "../runtime/chatTypes";
import { type AgentDisplayItem, asAgentText, isGroupKind } from "./displayItemTypes";
import type { Items } from "./foldItems";
import {
  groupAllToolBursts,
  groupConsecutiveTools,
  groupReasoningSteps,
  groupToolSteps,
} from "./grouping";
import { groupTurnWork, placeFinishedWorkAfterAnswer } from "./turnWork";

export type AgentMessageOrder = "oldest-first" | "newest-first";

export function shouldShowAgentThinking({ zodaThinkingDisplay }: AgentChatSettings): boolean {
  return zodaThinkingDisplay === "titles" || zodaThinkingDisplay === "full";
}

/** Only agent texts can be hidden. */
export function isVisibleAgentDisplayItem(item: AgentDisplayItem, showThinking: boolean): boolean {
  const message = asAgentText(item);
  if (!message || message.isActivityPlaceholder === true) return true;
  const isThinking = message.isThinking ?? false;
  // Records of an unknown form reach the transcript with their fields unchecked.
  if (typeof isThinking !== "boolean") return false;
  if (isThinking) return showThinking && isFilledText(message.text);
  return message.isStreaming === true || isFilledText(message.text);
}

export interface BuildAgentDisplayItemsInput {
  readonly messages: readonly AgentChatMessage[];
  readonly order?: AgentMessageOrder;
  readonly showThinking: boolean;
  readonly turnInFlight?: boolean;
}

interface DisplayItems {
  readonly finished: Items;
  /** The items of the latest turns, whose finished work is not yet placed behind its answer. */
  readonly latest: Items;
}

const groupMessages = keepSettledTurns<AgentChatMessage, DisplayItems, boolean>({
  rules: MESSAGE_TURNS,
  nothing: { finished: [], latest: [] },
  extend({ finished }, messages, showThinking, isSettled) {
    const isVisible = (item: AgentDisplayItem) => isVisibleAgentDisplayItem(item, showThinking);
    const runs = groupConsecutiveTools(messages);
    const bursts = groupAllToolBursts(runs, (item) => !isVisible(item));
    const steps = groupToolSteps(groupReasoningSteps(bursts, isVisible), isVisible);
    const latest = groupTurnWork(steps, isVisible);
    if (!isSettled) return { finished, latest };
    return { finished: continueList(finished, placeFinishedWorkAfterAnswer(latest)), latest: [] };
  },
});

/** The result is oldest first, whatever the order of the messages. */
export function buildAgentDisplayItems({
  messages,
  order = "oldest-first",
  showThinking,
  turnInFlight = false,
}: BuildAgentDisplayItemsInput): readonly AgentDisplayItem[] {
  const oldestFirst = order === "newest-first" ? [...messages].reverse() : messages;
  const { finished, latest } = groupMessages(oldestFirst, showThinking);
  return continueList(finished, placeFinishedWorkAfterAnswer(latest, turnInFlight));
}

/** Reuses each unchanged item, and returns the previous list itself when nothing changed. */
export function shareUnchangedDisplayItems(previous: Items | null | undefined, next: Items): Items {
  if (!previous?.length) return next;
  const same = sharedLength(previous, next);
  const previousById = new Map(previous.slice(same).map((item) => [item.id, item]));
  const shared = next.slice(same).map((item) => {
    const known = previousById.get(item.id);
    return known && sameDisplayValue(known, item) ? known : item;
  });
  const isUnchanged =
    next.length === previous.length &&
    shared.every((item, index) => item === previous[same + index]);
  return isUnchanged ? previous : next.slice(0, same).concat(shared);
}

/** Groups and lists are compared by content, messages by identity. */
function sameDisplayValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((value, index) => sameDisplayValue(value, b[index]));
  }
  if (!isRecord(a) || !isRecord(b) || !isGroupKind(a.kind)) return false;
  const fields = Object.keys(a);
  return (
    fields.length === Object.keys(b).length &&
    fields.every((field) => sameDisplayValue(a[field], b[field]))
  );
}
