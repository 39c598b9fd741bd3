/** The record in which a shared draft's edits travel between windows and rest in storage. */
import { isRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";

export type DraftId = readonly [counter: number, site: string];

/** Consecutive characters of one site. A blank run stands for `blank` removed characters. */
export interface DraftRun {
  readonly after: DraftId | null;
  readonly id: DraftId;
  readonly text: string;
  readonly blank?: number;
}

export type DraftGoneSpan = readonly [start: number, site: string, count: number];

export interface DraftFileEntry {
  readonly key: string;
  readonly version: DraftId;
  /** Null once the attachment is removed. */
  readonly item: UnknownRecord | null;
}

export interface SharedDraftChange {
  readonly runs: readonly DraftRun[];
  readonly gone: readonly DraftGoneSpan[];
  readonly files: readonly DraftFileEntry[];
}

/**
 * Spans and blank runs expand into one entry per id, so a few corrupt bytes could hang the window.
 * Each kind may name this many ids in one change, far more than anybody types and deletes.
 */
const MAX_EXPANDED_IDS = 2 ** 21;
/** Leaves room to count on without reaching unsafe integers. */
const MAX_COUNTER = 2 ** 48;

/** Returns the change without its malformed entries, or null when the value is not a change. */
export function readDraftChange(value: unknown): SharedDraftChange | null {
  if (!isRecord(value)) return null;
  const { runs, gone, files } = value;
  if (!Array.isArray(runs) || !Array.isArray(gone) || !Array.isArray(files)) return null;
  return {
    runs: withinBudget(runs.filter(isRun), (run) => run.blank ?? 0),
    gone: withinBudget(gone.filter(isGoneSpan), ([, , count]) => count),
    files: files.filter(isFileEntry),
  };
}

function withinBudget<Entry>(entries: Entry[], idCount: (entry: Entry) => number): Entry[] {
  let remaining = MAX_EXPANDED_IDS;
  return entries.filter((entry) => {
    if (idCount(entry) > remaining) return false;
    remaining -= idCount(entry);
    return true;
  });
}

function isCounter(value: unknown): boolean {
  return typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= MAX_COUNTER;
}

function isId(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.length === 2 &&
    isCounter(value[0]) &&
    typeof value[1] === "string"
  );
}

function isRun(value: unknown): value is DraftRun {
  return (
    isRecord(value) &&
    (value.after === null || isId(value.after)) &&
    isId(value.id) &&
    typeof value.text === "string" &&
    (value.blank === undefined || (value.text === "" && isCounter(value.blank)))
  );
}

function isGoneSpan(value: unknown): value is DraftGoneSpan {
  return (
    Array.isArray(value) && value.length === 3 && isId(value.slice(0, 2)) && isCounter(value[2])
  );
}

function isFileEntry(value: unknown): value is DraftFileEntry {
  return (
    isRecord(value) &&
    typeof value.key === "string" &&
    isId(value.version) &&
    (value.item === null || isRecord(value.item))
  );
}
