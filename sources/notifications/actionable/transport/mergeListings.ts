/** Picks one copy of a notification that several consumers listed, whatever their order. */
import { asArray, numberOr } from "@zanvo/zoda/lib/records";
import { dedupeNotifications, timeOf } from "../items/itemLists";
import { type ActionableNotification, isTerminal } from "../items/itemTypes";

/** The first measure that differs decides; the greater value wins. */
const MEASURES: readonly ((item: ActionableNotification) => number)[] = [
  (item) => numberOr(item.taskVersion, 0),
  (item) => Number(isTerminal(item)),
  (item) => Number(item.visibility === "responder"),
  (item) => asArray(item.actions).filter((action) => action.commandToken).length,
  timeOf,
];

export function dedupeDeterministicRecords(
  items: readonly ActionableNotification[],
): ActionableNotification[] {
  const kept = new Map<string, ActionableNotification>();
  for (const item of items) {
    const rival = kept.get(item.id);
    // A full tie keeps the copy met first.
    if (!rival || outranks(item, rival)) kept.set(item.id, item);
  }
  return dedupeNotifications([...kept.values()]);
}

/**
 * Differences are taken in the order of MEASURES and the first that is not zero decides: version 3
 * against 2 gives 1, so the item wins even if the rival is terminal. When all are zero, the
 * consumer id that sorts later wins, which keeps the result independent of listing order.
 */
function outranks(item: ActionableNotification, rival: ActionableNotification): boolean {
  const lead = MEASURES.map((measure) => measure(item) - measure(rival)).find(Boolean);
  return (lead ?? (item.consumerId ?? "").localeCompare(rival.consumerId ?? "")) > 0;
}
