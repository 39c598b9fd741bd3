import type { DecryptedSessionMessage } from "@zanvo/sync";
import { continueList } from "@zanvo/zoda/lib/continuedLists";
import { stringifyJson } from "@zanvo/zoda/lib/records";
import type { TranscriptRows } from "@zanvo/zoda/projection/messages/sessionEnvelope";

type Row = DecryptedSessionMessage;

/** The ids in a merged list, which pass on to the list that continues it. */
const idsOfMerged = new WeakMap<TranscriptRows, Set<string>>();

/**
 * One row per id, in rising seq order. A cached row wins over a fresh one with its id. The result must not
 * be changed, so that merging it with newer rows costs only those.
 */
export function mergeDecryptedMessages(
  cached: TranscriptRows,
  fresh: TranscriptRows,
): readonly Row[] {
  const ids = idsOfMerged.get(cached);
  // Any other list may be out of order.
  return ids
    ? addRows(cached as readonly Row[], ids, fresh)
    : addRows([], new Set(), [...cached, ...fresh]);
}

function addRows(merged: readonly Row[], ids: Set<string>, rows: TranscriptRows): readonly Row[] {
  const added: Row[] = [];
  for (const row of rows) {
    if (!row || ids.has(row.id)) continue;
    ids.add(row.id);
    added.push(row);
  }
  const [first] = added.sort(bySeq);
  if (!first) return merged;
  const last = merged.at(-1);
  const isInOrder = !last || bySeq(last, first) <= 0;
  const result = isInOrder ? continueList(merged, added) : merged.concat(added).sort(bySeq);
  idsOfMerged.delete(merged);
  idsOfMerged.set(result, ids);
  return result;
}

function bySeq(left: Row, right: Row): number {
  return (left.seq ?? 0) - (right.seq ?? 0);
}

export function sameDecryptedMessageProjection(
  left: TranscriptRows,
  right: TranscriptRows,
): boolean {
  return left.length === right.length && left.every((row, index) => isSameRow(row, right[index]));
}

function isSameRow(left: TranscriptRows[number], right: TranscriptRows[number]): boolean {
  if (left === right) return true;
  if (left?.id !== right?.id || left?.seq !== right?.seq || left?.localId !== right?.localId) {
    return false;
  }
  const content = stringifyJson(left?.content);
  return content !== undefined && content === stringifyJson(right?.content);
}
