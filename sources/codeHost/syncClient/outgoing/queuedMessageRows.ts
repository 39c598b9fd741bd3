/*
 * Turns the encrypted queue rows of a session into messages in queue order. Rows are decrypted
 * side by side, unusable ones are dropped, and the rest are sorted.
 */
import { asArray, asRecord, nullableString, numberOr } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import type { SessionEncryption } from "../encryptionTypes";

/** Null for a row that is malformed or does not decrypt to a text message. */
export async function decryptQueuedMessage(
  key: SessionEncryption,
  value: unknown,
): Promise<QueuedMessage | null> {
  const row = asRecord(value);
  if (typeof row.id !== "string" || typeof row.content !== "string") return null;
  const record = asRecord(await key.decryptRaw(row.content));
  const { text } = asRecord(record.content);
  if (typeof text !== "string") return null;
  const meta = asRecord(record.meta);
  // Computed once, because it is also the fallback for `updatedAt`: a row without times gets the
  // same value for both.
  const createdAt = timestampOr(row.createdAt, Date.now());
  return {
    id: row.id,
    localId: nullableString(row.localId),
    text,
    ...(typeof meta.displayText === "string" && { displayText: meta.displayText }),
    meta,
    position: numberOr(row.position, 0),
    version: numberOr(row.version, 0),
    createdAt,
    updatedAt: timestampOr(row.updatedAt, createdAt),
  };
}

export async function decryptQueue(
  key: SessionEncryption,
  rows: unknown,
): Promise<QueuedMessage[]> {
  // A null result drops only its own row, but a rejected decryption rejects the whole list.
  const messages = await Promise.all(asArray(rows).map((row) => decryptQueuedMessage(key, row)));
  return messages
    .filter((message) => message !== null)
    .sort((left, right) => byPlaceInQueue(left, right) || left.id.localeCompare(right.id));
}

export function byPlaceInQueue(left: QueuedMessage, right: QueuedMessage): number {
  // Position decides first. Positions 2 and 2 with times 100 and 300 give 0, then -200, so the
  // older message leads.
  return left.position - right.position || left.createdAt - right.createdAt;
}
