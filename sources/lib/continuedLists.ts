/** Lists that grow at their end: two that continue the same list are compared only after it. */

type List = readonly unknown[];

/** Identifies a list that a longer one continues, without keeping its items in memory. */
interface Origin {
  readonly length: number;
  readonly start: Origin | undefined;
}

/** Holds only lists that were made here, and so never change. */
const origins = new WeakMap<List, Origin>();

/** `sharedLength` of two lists that continue `start` skips it only if `start` was made here, too. */
export function continueList<Item>(start: readonly Item[], rest: readonly Item[]): readonly Item[] {
  if (rest.length === 0) return start;
  const list = start.concat(rest);
  origins.set(list, { length: list.length, start: origins.get(start) });
  return list;
}

/** The list itself if it was made here, and so never changes. The owner of any other may change it. */
export function unchangingList<Item>(list: readonly Item[]): readonly Item[] {
  return origins.has(list) ? list : list.slice();
}

/** How many items two lists have in common at their beginning. */
export function sharedLength(left: List, right: List): number {
  const length = Math.min(left.length, right.length);
  let shared = lengthOfCommonOrigin(origins.get(left), origins.get(right));
  while (shared < length && left[shared] === right[shared]) shared += 1;
  return shared;
}

function lengthOfCommonOrigin(left: Origin | undefined, right: Origin | undefined): number {
  let [one, other] = [left, right];
  while (one && other && one !== other) {
    if (one.length > other.length) one = one.start;
    else other = other.start;
  }
  return one && other ? one.length : 0;
}
