/** Folds a turn's work into one item and, once the turn is finished, places it behind the answer. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import type { AgentChatMessage } from "../runtime/chatTypes";
import {
  type AgentDisplayItem,
  type AgentTurnWork,
  asAgentText,
  asMessage,
  isTurnWork,
} from "./displayItemTypes";
import { collectRun, foldItems, groupBase, type ItemPredicate, type Items } from "./foldItems";
import {
  agentOf,
  hasRunningWork,
  isAgentOutput,
  isTurnWorkMember,
  itemTurnId,
  sameAgentAndGroup,
  turnWorkLeadMessage,
} from "./itemTraits";

export function groupTurnWork(
  items: Items,
  isVisible: ItemPredicate = () => true,
): AgentDisplayItem[] {
  const folded = foldItems(items, (first, start) => {
    const lead = isTurnWorkMember(first) ? turnWorkLeadMessage(first) : undefined;
    // An empty group has no lead message and is copied as it is.
    if (!lead) return null;
    const run = collectRun(items, start, (next) => !isVisible(next), isTurnWorkMember);
    const work = [first, ...run.members];
    // Even a single member becomes a "turn-work" item. Hidden items between members are dropped,
    // those behind the last one stay: with work at 2 and 4 and hidden items at 3 and 5, `end` is
    // 5, so only 3 is lost.
    return {
      item: { kind: "turn-work", ...groupBase("turn-work", first), lead, items: work },
      end: run.afterLastMember,
    };
  });
  return placeServiceEvents(folded);
}

/** Moves each event with service details directly behind the last agent text of its turn. */
function placeServiceEvents(items: Items): AgentDisplayItem[] {
  const lastTextOfTurn = new Map<string | null, number>();
  items.forEach((item, index) => {
    if (item.kind === "agent-text") lastTextOfTurn.set(itemTurnId(item), index);
  });

  const movedBehind = new Map<number, Items>();
  const result: AgentDisplayItem[] = [];
  items.forEach((item, index) => {
    const turn = hasServiceDetails(item) ? itemTurnId(item) : null;
    const target = turn === null ? -1 : (lastTextOfTurn.get(turn) ?? -1);
    // Events move only towards the end, so the target is still to be visited and will release
    // them. The target is an agent text and never moves itself. With an event at 1 and the last
    // text of its turn at 3, the order becomes 0, 2, 3, 1.
    if (target > index) movedBehind.set(target, [item, ...(movedBehind.get(target) ?? [])]);
    else result.push(item, ...(movedBehind.get(index) ?? []));
  });
  return result;
}

function hasServiceDetails(item: AgentDisplayItem): boolean {
  const details = item.kind === "agent-event" ? asMessage(item)?.serviceDetails : undefined;
  return Array.isArray(details) && details.length > 0;
}

/** While a turn is in flight, nothing after the last user text is reordered. */
export function placeFinishedWorkAfterAnswer(
  items: Items,
  turnInFlight = false,
): AgentDisplayItem[] {
  const result = [...items];
  // Without a user text the index is -1 and the limit 0, so nothing is reordered during the turn.
  const limit = turnInFlight
    ? items.findLastIndex((item) => item.kind === "user-text") + 1
    : items.length;
  const lastOutputOfTurn = new Map<string, number>();
  items.forEach((item, index) => {
    if (isAgentOutput(item)) lastOutputOfTurn.set(speakerTurnKey(item), index);
  });

  // Pairs are read from `items` and written to `result`, so a swap can't influence later checks.
  // Work at 4 and its answer at 5 trade places, and the work keeps a reference to the answer.
  for (let index = 0; index < limit; index += 1) {
    const work = items[index];
    const answer = asAgentText(items[index + 1]);
    if (!isTurnWork(work) || !answer || !concludes(answer, work)) continue;
    // A text followed by more output of the same agent and turn is an interim remark, not the
    // answer.
    if (lastOutputOfTurn.get(speakerTurnKey(answer)) !== index + 1) continue;
    result[index] = answer;
    result[index + 1] = { ...work, answer };
  }
  return result;
}

/**
 * JSON keeps a missing agent or turn apart from the text "null" and leaves no doubt where one part
 * ends.
 */
function speakerTurnKey(item: AgentDisplayItem): string {
  return JSON.stringify([agentOf(item), itemTurnId(item)]);
}

function concludes(text: AgentChatMessage, work: AgentTurnWork): boolean {
  return (
    text.isThinking !== true &&
    text.isStreaming !== true &&
    text.isActivityPlaceholder !== true &&
    isFilledText(text.text) &&
    work.lead.workflowRail !== true &&
    sameAgentAndGroup(work, text) &&
    itemTurnId(work) === itemTurnId(text) &&
    !work.items.some(hasRunningWork)
  );
}
