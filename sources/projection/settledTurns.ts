/**
 * Keeps what was computed of a transcript's settled turns, so that a new row costs only the turns
 * after them.
 *
 * A turn is settled once a user message and another turn have followed it, and nothing from that
 * message on refers to anything before it. The list is cut there: the items before the cut are
 * processed once, the items after it each time. An item that refers to a settled one later on makes
 * everything start anew.
 */
import { sharedLength, unchangingList } from "@zanvo/zoda/lib/continuedLists";
import { deepEqual } from "@zanvo/zoda/lib/records";

/** The ties of an item that may refer to any other. */
export const REFERS_TO_ANYTHING = "refers to anything";

export interface TurnRules<Item extends object> {
  /** Whether a user wrote the item, so that no turn's work continues across it. */
  isUserInput(item: Item): boolean;
  /** The turn that the item shows to be under way; null for user input and for items without a turn. */
  turnOf(item: Item): string | null;
  /** Names that items share when they must be processed together, such as the id of a tool call. */
  tiesOf(item: Item): readonly string[] | typeof REFERS_TO_ANYTHING;
}

interface Kept<Item, Result, Context> {
  readonly context: Context;
  readonly items: readonly Item[];
  readonly result: Result;
  readonly settled: Settled<Result>;
}

interface Settled<Result> {
  readonly count: number;
  /** Grows with the settled turns; a fresh start gets a fresh set. */
  readonly ties: Set<string>;
  readonly result: Result;
}

export interface TurnProcess<Item extends object, Result, Context> {
  readonly rules: TurnRules<Item>;
  /** The result of no items. */
  readonly nothing: Result;
  /**
   * Gives the result of everything up to and including `items`, from that of the items before them,
   * which it must not change. `isSettled` says that a later turn follows.
   */
  extend(before: Result, items: readonly Item[], context: Context, isSettled: boolean): Result;
}

/**
 * The returned function gives for any list what one `extend` over all of it would give. It recognises
 * a transcript by its first item and the rest by identity, so items must never be changed, though
 * their list may be. The same items in an equal context give the same result object.
 */
export function keepSettledTurns<Item extends object, Result, Context = undefined>(
  process: TurnProcess<Item, Result, Context>,
): (items: readonly Item[], context: Context) => Result {
  const keptByFirstItem = new WeakMap<Item, Kept<Item, Result, Context>>();

  return (items, context) => {
    const [first] = items;
    if (!first) return process.nothing;
    const held = keptByFirstItem.get(first);
    const kept = held && deepEqual(held.context, context) ? held : undefined;
    if (kept?.items === items) return kept.result;
    const shared = kept ? sharedLength(kept.items, items) : 0;
    if (kept && shared === items.length && shared === kept.items.length) return kept.result;

    const usable = kept && kept.settled.count <= shared ? kept.settled : undefined;
    const settled =
      (usable && settleTurns(process, usable, items, context)) ??
      settleTurns(process, nothingSettled(process), items, context) ??
      nothingSettled(process);
    const result = process.extend(settled.result, items.slice(settled.count), context, false);
    keptByFirstItem.set(first, { context, items: unchangingList(items), result, settled });
    return result;
  };
}

function nothingSettled<Item extends object, Result, Context>({
  nothing,
}: TurnProcess<Item, Result, Context>): Settled<Result> {
  return { count: 0, ties: new Set(), result: nothing };
}

/** Null when the items after the settled ones refer to them, or no longer show a later turn. */
function settleTurns<Item extends object, Result, Context>(
  { rules, extend }: TurnProcess<Item, Result, Context>,
  settled: Settled<Result>,
  items: readonly Item[],
  context: Context,
): Settled<Result> | null {
  const open = items.slice(settled.count);
  const lastTurnAt = open.findLastIndex((item) => rules.turnOf(item) !== null);
  if (settled.count > 0 && lastTurnAt < 0) return null;

  const lastUse = new Map<string, number>();
  const tiesOfOpen: (readonly string[])[] = [];
  for (const [index, item] of open.entries()) {
    const ties = rules.tiesOf(item);
    if (ties === REFERS_TO_ANYTHING || ties.some((tie) => settled.ties.has(tie))) return null;
    tiesOfOpen.push(ties);
    for (const tie of ties) lastUse.set(tie, index);
  }

  let cut = 0;
  let usedUntil = -1;
  for (const [index, ties] of tiesOfOpen.entries()) {
    const item = open[index];
    if (index >= lastTurnAt) break;
    if (index > usedUntil && item && rules.isUserInput(item)) cut = index;
    for (const tie of ties) usedUntil = Math.max(usedUntil, lastUse.get(tie) ?? index);
  }
  if (cut === 0) return settled;
  for (const tie of tiesOfOpen.slice(0, cut).flat()) settled.ties.add(tie);
  return {
    count: settled.count + cut,
    ties: settled.ties,
    result: extend(settled.result, open.slice(0, cut), context, true),
  };
}
