/** Remembers, per account, which notifications the user has read or removed. */
import { dropOldest } from "@zanvo/zoda/lib/collections";
import { asArray, isFiniteNumber, parseJson } from "@zanvo/zoda/lib/records";
import { readStoredText, writeStoredText } from "@zanvo/zoda/platform/webStorage";
import { accountScopedStorageKey } from "@zanvo/zoda/storage/accountScopedStorage";

const MAX_MARKERS = 2048;

export interface HistoryMarkers {
  readAt(id: string): number | undefined;
  isRemoved(id: string): boolean;
  markRead(ids: readonly string[], now: number): void;
  markRemoved(id: string, now: number): void;
}

/** Without an account or a local storage, the markers live in memory only. */
export function loadHistoryMarkers(accountId: string | null): HistoryMarkers {
  const key = accountScopedStorageKey("notification-history-markers", accountId);
  // A positive value is the time of reading, a negative one minus the time of removal. Oldest first.
  const markers = new Map<string, number>();
  for (const pair of asArray(parseJson((key && readStoredText("local", key)) || "[]"))) {
    const [id, value] = asArray(pair);
    if (typeof id === "string" && isFiniteNumber(value)) markers.set(id, value);
  }

  function save(ids: readonly string[], value: number): void {
    for (const id of ids) {
      markers.delete(id);
      markers.set(id, value);
    }
    dropOldest(markers, MAX_MARKERS);
    if (key) writeStoredText("local", key, JSON.stringify([...markers]));
  }

  return {
    readAt(id) {
      const value = markers.get(id) ?? 0;
      return value > 0 ? value : undefined;
    },
    isRemoved: (id) => (markers.get(id) ?? 0) < 0,
    markRead: save,
    markRemoved: (id, now) => save([id], -now),
  };
}
