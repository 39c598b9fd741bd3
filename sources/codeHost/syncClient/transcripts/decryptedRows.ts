import type { DecryptedSessionMessage } from "@zanvo/sync";

type Rows = readonly DecryptedSessionMessage[];

/** One row per id, in rising seq order. A cached row wins over a fresh one with its id. */
export function mergeDecryptedMessages(
  cached: Rows,
  fresh: readonly (DecryptedSessionMessage | null)[],
): DecryptedSessionMessage[] {
  const added = new Map<string, DecryptedSessionMessage>();
  for (const row of fresh) if (row && !added.has(row.id)) added.set(row.id, row);
  for (const { id } of cached) added.delete(id);
  return [...cached, ...added.values()].sort((left, right) => left.seq - right.seq);
}

/** Receipt recovery only drops and adds rows, so the rows that it keeps are the same objects. */
export function sameDecryptedMessageProjection(left: Rows, right: Rows): boolean {
  return left.length === right.length && left.every((row, index) => row === right[index]);
}
