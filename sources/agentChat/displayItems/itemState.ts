/** What a row needs to know about its neighbours: whether it continues a run, ends a turn, is last. */
import { asRecord, isFilledText } from "@zanvo/zoda/lib/records";
import { isVisibleAgentDisplayItem } from "./buildDisplayItems";
import { type AgentDisplayItem, asMessage, isTurnWork } from "./displayItemTypes";
import type { Items } from "./foldItems";
import {
  agentOf,
  getDisplayItemPresentationGroup,
  isAgentOutput,
  isToolItem,
  samePresentationGroup,
} from "./itemTraits";

export interface AgentDisplayItemState {
  readonly isVisible: boolean;
  /** Continues the same speaker's run above it, so the row needs no header. */
  readonly isContinuation: boolean;
  /** Nothing of the same speaker and presentation group follows. */
  readonly isTurnEnd: boolean;
  /**
   * True for at most one item of a list, and it depends on `showThinking`.
   */
  readonly isLastVisible: boolean;
  /**
   * True for single calls, runs and bursts, but not for steps or "turn-work" items.
   */
  readonly isToolish: boolean;
  /**
   * Set on an item that continues a run directly below a "turn-work" item and isn't one itself.
   */
  readonly followsTurnWork: boolean;
  /** An answer whose footer belongs to the work item below it. */
  readonly workOwnsFooter: boolean;
}

export interface AgentDisplayItemRenderState extends AgentDisplayItemState {
  readonly isLastInList: boolean;
  readonly messageIsContinuation: boolean;
  readonly messageShowFooter: boolean;
  readonly messageIsThinking: boolean;
  /** A "turn-work" item whose turn is still being worked on. */
  readonly workIsLive: boolean;
}

/**
 * Stands in for a position outside the list. `isTurnEnd` is true because nothing follows, as for
 * the last item of a real list.
 */
const NO_ITEM_STATE: AgentDisplayItemState = {
  isVisible: false,
  isContinuation: false,
  isTurnEnd: true,
  isLastVisible: false,
  isToolish: false,
  followsTurnWork: false,
  workOwnsFooter: false,
};

/** Lists never change, so an entry never goes stale. */
const lastVisibleIndexes = new WeakMap<Items, Map<boolean, number>>();

/** -1 when no item is visible. */
export function getLastVisibleAgentDisplayItemIndex(items: Items, showThinking: boolean): number {
  // The visible items differ with `showThinking`, so each list holds one index per flag. The weak
  // keys let a list and its entry be collected together. `??` is needed below because a cached 0
  // is a valid hit.
  const byFlag = lastVisibleIndexes.get(items) ?? new Map<boolean, number>();
  const index =
    byFlag.get(showThinking) ??
    items.findLastIndex((item) => isVisibleAgentDisplayItem(item, showThinking));
  lastVisibleIndexes.set(items, byFlag.set(showThinking, index));
  return index;
}

export function getAgentDisplayItemState(
  items: Items,
  index: number,
  showThinking: boolean,
): AgentDisplayItemState {
  const item = items[index];
  if (!item) return NO_ITEM_STATE;
  // An item outside any turn, such as a user text, gets no neighbours and therefore neither
  // continues a run nor has one continued below it.
  const neighbour = (step: 1 | -1) =>
    isTurnItem(item) ? countedNeighbour(items, item, index, step, showThinking) : undefined;
  const above = neighbour(-1);
  const below = neighbour(1);
  const isContinuation = isSameRun(item, above);
  // `workOwnsFooter` relies on the order that placeFinishedWorkAfterAnswer makes: the answer
  // stands above its work, which refers back to it through `answer`. The ids are compared, so
  // another text above the same work doesn't match.
  return {
    isVisible: isVisibleAgentDisplayItem(item, showThinking),
    isContinuation,
    isTurnEnd: !isSameRun(item, below),
    isLastVisible: index === getLastVisibleAgentDisplayItemIndex(items, showThinking),
    isToolish: isToolItem(item),
    followsTurnWork: isContinuation && isTurnWork(above) && !isTurnWork(item),
    workOwnsFooter: item.kind === "agent-text" && isTurnWork(below) && below.answer?.id === item.id,
  };
}

function isTurnItem(item: AgentDisplayItem): boolean {
  return isAgentOutput(item) || asMessage(item)?.closesTurn === true;
}

/** The nearest item in one direction, passing over hidden items and notices of the item's own turn. */
function countedNeighbour(
  items: Items,
  item: AgentDisplayItem,
  index: number,
  step: 1 | -1,
  showThinking: boolean,
): AgentDisplayItem | undefined {
  const key = getDisplayItemPresentationGroup(item);
  for (let position = index + step; ; position += step) {
    const other = items[position];
    if (!other) return undefined;
    const isNotice = other.kind === "system" || other.kind === "agent-event";
    // Such a notice is passed over even when it is visible, so it doesn't split its turn into two
    // runs. The null check matters: without it, a notice without a key would count as part of any
    // item without one.
    if (isNotice && key !== null && getDisplayItemPresentationGroup(other) === key) continue;
    if (isVisibleAgentDisplayItem(other, showThinking)) return other;
  }
}

function isSameRun(item: AgentDisplayItem, other: AgentDisplayItem | undefined): boolean {
  if (!other || !isTurnItem(other)) return false;
  return sameTurnSpeaker(item, other) && samePresentationGroup(item, other);
}

function sameTurnSpeaker(a: AgentDisplayItem, b: AgentDisplayItem): boolean {
  // One known agent is enough to decide: an item with an agent never matches one without.
  if (agentOf(a) !== null || agentOf(b) !== null) return agentOf(a) === agentOf(b);
  // Two settled items without agents count as one speaker. If either is streaming, they must share
  // an identity, and the identities may come from different fields: the `provider` of one can
  // match the `providerFamilyId` of the other. An item without any identity then matches nothing.
  if (!isStreaming(a) && !isStreaming(b)) return true;
  const identities = displayProviderIdentities(a);
  return displayProviderIdentities(b).some((identity) => identities.includes(identity));
}

function isStreaming(item: AgentDisplayItem | undefined): boolean {
  return asMessage(item)?.isStreaming === true;
}

function displayProviderIdentities(item: AgentDisplayItem): string[] {
  const { providerId, providerFamilyId, provider } = asRecord(item);
  return [providerId, providerFamilyId, provider]
    .filter(isFilledText)
    .map((identity) => identity.trim().toLowerCase());
}

export interface AgentDisplayItemRenderStateInput {
  readonly items: Items;
  readonly index: number;
  readonly showThinking: boolean;
  readonly sessionIsThinking?: boolean;
  readonly sessionTurnInFlight?: boolean;
}

export function getAgentDisplayItemRenderState({
  items,
  index,
  showThinking,
  sessionIsThinking = false,
  sessionTurnInFlight = false,
}: AgentDisplayItemRenderStateInput): AgentDisplayItemRenderState {
  const state = getAgentDisplayItemState(items, index, showThinking);
  const item = items[index];
  const isLive = sessionIsThinking || sessionTurnInFlight;
  // The tail counts as live through the session or through its own streaming, and its footer is
  // held back until both are over.
  const isLiveTail = state.isLastVisible && (isLive || isStreaming(item));
  return {
    ...state,
    isLastInList: state.isLastVisible,
    messageIsContinuation: state.isContinuation,
    messageShowFooter: mayCarryFooter(item) && state.isTurnEnd && !isLiveTail,
    messageIsThinking: sessionIsThinking && state.isLastVisible,
    workIsLive:
      isLive && isTurnWork(item) && !item.answer && !hasLaterOutput(items, index, showThinking),
  };
}

/**
 * Work takes a footer when it holds the answer or was led by a tool call. Work led by a thought
 * and still without an answer has none.
 */
function mayCarryFooter(item: AgentDisplayItem | undefined): boolean {
  if (isTurnWork(item)) return item.answer !== undefined || item.lead.kind === "tool-call";
  return item?.kind !== "tool-call" && item?.kind !== "reasoning-step";
}

/**
 * Any visible later item counts, a user text included. Placeholders are passed over, so work stays
 * live while only a placeholder stands below it.
 */
function hasLaterOutput(items: Items, index: number, showThinking: boolean): boolean {
  for (let position = index + 1; ; position += 1) {
    const later = items[position];
    if (!later) return false;
    const isPlaceholder = asMessage(later)?.isActivityPlaceholder === true;
    if (!isPlaceholder && isVisibleAgentDisplayItem(later, showThinking)) return true;
  }
}
