/** The list walks that all grouping passes share. */
import type { AgentDisplayItem } from "./displayItemTypes";
import { agentOf, sameAgentAndGroup } from "./itemTraits";

export type Items = readonly AgentDisplayItem[];
export type ItemPredicate = (item: AgentDisplayItem) => boolean;

/** An item that replaces the items from the current position up to, but not including, `end`. */
interface Folded {
  readonly item: AgentDisplayItem;
  readonly end: number;
}

/** Walks the list; where `foldAt` returns null, the item is copied and the walk moves on by one. */
export function foldItems(
  items: Items,
  foldAt: (first: AgentDisplayItem, start: number) => Folded | null,
): AgentDisplayItem[] {
  const result: AgentDisplayItem[] = [];
  let index = 0;
  for (let first = items[0]; first; first = items[index]) {
    const folded = foldAt(first, index);
    result.push(folded?.item ?? first);
    index = folded?.end ?? index + 1;
  }
  return result;
}

interface Run {
  /** The items that joined, without the first. */
  readonly members: AgentDisplayItem[];
  readonly afterLastMember: number;
  /** The position of the item that ended the run, past any skipped items. */
  readonly stoppedAt: number;
}

/** Collects the items after `start` that share its agent and presentation group and pass `joins`. */
export function collectRun(
  items: Items,
  start: number,
  skips: ItemPredicate,
  joins: ItemPredicate,
): Run {
  const first = items[start];
  const members: AgentDisplayItem[] = [];
  let afterLastMember = start + 1;
  let index = start + 1;
  for (let next = items[index]; first && next; next = items[++index]) {
    if (skips(next)) continue;
    if (!sameAgentAndGroup(first, next) || !joins(next)) break;
    members.push(next);
    afterLastMember = index + 1;
  }
  return { members, afterLastMember, stoppedAt: index };
}

export function groupBase(prefix: string, first: AgentDisplayItem) {
  return { id: `${prefix}:${first.id}`, createdAt: first.createdAt, agent: agentOf(first) };
}
