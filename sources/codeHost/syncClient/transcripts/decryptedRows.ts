import type { DecryptedSessionMessage } from "@zanvo/sync";
import { continueList } from "@zanvo/zoda/lib/continuedLists";

type Rows = readonly DecryptedSessionMessage[];

/** The ids in a list, which pass on to the list that continues it. */
const idsOfRows = new WeakMap<Rows, Set<string>>();

/** One row per id, in rising seq order. A cached row wins over a fresh one with its id. */
export function mergeDecryptedMessages(
  cached: Rows,
  fresh: readonly (DecryptedSessionMessage | null)[],
): Rows {
  const ids = idsOfRows.get(cached) ?? new Set(cached.map(({ id }) => id));
  const added: DecryptedSessionMessage[] = [];
  for (const row of fresh) {
    if (!row || ids.has(row.id)) continue;
    ids.add(row.id);
    added.push(row);
  }
  const [first] = added;
  if (!first) return cached;
  const isInOrder = (cached.at(-1)?.seq ?? 0) <= first.seq;
  const merged = isInOrder
    ? continueList(cached, added)
    : cached.concat(added).sort((left, right) => left.seq - right.seq);
  idsOfRows.delete(cached);
  idsOfRows.set(merged, ids);
  return merged;
}

/** Receipt recovery only drops and adds rows, so the rows that it keeps are the same objects. */
export function sameDecryptedMessageProjection(left: Rows, right: Rows): boolean {
  if (left === right) return true;
  return left.length === right.length && left.every((row, index) => row === right[index]);
}
