/** Which rows of a long transcript the browser's list has in the page. */
import { startTransition, useEffect, useMemo, useState } from "react";
import { findTranscriptItemIndex } from "./scrollRules";

/** Rows are added to the window this many at a time as the reader scrolls. */
const PAGE_ROWS = 30;
/** The list opens with a few rows and gains the rest of its page in steps, since long answers take long. */
const STEP_ROWS = 3;
/** When the window holds more rows, those farthest behind the reader leave it. */
const MAX_ROWS = 3 * PAGE_ROWS;

/** Holds the window at one row, so that rows arriving at either end do not move it. */
interface Pin {
  readonly key: string;
  /** Used when the key is gone, as after its row was folded into a group. */
  readonly index: number;
  /** Infinite when the window reaches the newest row. */
  readonly count: number;
}

export interface RowWindow {
  readonly start: number;
  readonly end: number;
  /** Keeps at least the given number of rows, counted from the top. */
  showOlder(keptRows: number): void;
  /** Keeps at least the given number of rows, counted from the bottom. */
  showNewer(keptRows: number): void;
  showAround(index: number): void;
  /** Shows twice as many of the newest rows. */
  fillView(): void;
}

/** While the list follows, the window is the newest rows; once the reader leaves, it moves along. */
export function useRowWindow<Item>(
  items: readonly Item[],
  keyExtractor: (item: Item, index: number) => string,
  isFollowing: boolean,
  showsAll: boolean,
): RowWindow {
  const [newestCount, setNewestCount] = useState(STEP_ROWS);
  const [pin, setPin] = useState<Pin | null>(null);
  useEffect(() => {
    if (newestCount < PAGE_ROWS) startTransition(() => setNewestCount(newestCount + STEP_ROWS));
  }, [newestCount]);

  const pinnedStart = useMemo(() => {
    if (!pin) return null;
    const index = findTranscriptItemIndex(items, keyExtractor, pin.key);
    return index === -1 ? Math.min(pin.index, items.length - newestCount) : index;
  }, [items, keyExtractor, pin, newestCount]);

  const start = showsAll ? 0 : Math.max(0, pinnedStart ?? items.length - newestCount);
  const count = showsAll || !pin ? Number.POSITIVE_INFINITY : pin.count;

  function pinAt(first: number, rows: number): void {
    const index = Math.max(0, first);
    const item = items[index];
    if (item === undefined) return;
    const reachesNewest = index + rows >= items.length;
    const key = keyExtractor(item, index);
    setPin({ key, index, count: reachesNewest ? Number.POSITIVE_INFINITY : rows });
  }

  if (isFollowing && pin) setPin(null);
  if (!isFollowing && !pin) pinAt(start, count);

  const end = Math.min(items.length, start + count);
  return {
    start,
    end,
    showOlder(keptRows) {
      if (!pin) return setNewestCount(newestCount + STEP_ROWS);
      const first = Math.max(0, start - PAGE_ROWS);
      pinAt(first, Math.min(end, Math.max(first + MAX_ROWS, start + keptRows)) - first);
    },
    showNewer(keptRows) {
      const last = Math.min(items.length, end + PAGE_ROWS);
      const first = Math.max(start, Math.min(last - MAX_ROWS, end - keptRows));
      pinAt(first, last - first);
    },
    showAround: (index) => pinAt(index - PAGE_ROWS, 2 * PAGE_ROWS),
    fillView: () => setNewestCount(2 * newestCount),
  };
}
