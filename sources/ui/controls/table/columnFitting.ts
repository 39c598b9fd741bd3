/**
 * Decides which columns fit a data table's width. Text width is estimated from its length, so no
 * layout pass is needed.
 */
import { isValidElement, type ReactNode } from "react";

/** Below this width a table is a list. */
export const TABLE_LIST_BELOW = 480;
/** Padding at the right end of every cell. */
export const TABLE_CELL_GAP = 12;

const CHARACTER_WIDTH = 7;
const ACTION_COLUMN_WIDTH = 40;
/** A column whose texts are longer than this on average is a detail column. */
const DETAIL_LENGTH = 28;
/** Longer texts are truncated instead of widening their column. */
const SIZING_LENGTH = 16;
const DEEPEST_TEXT = 6;

/** When a table is too narrow, detail columns are dropped first, and primary columns never. */
export type ColumnPriority = "primary" | "secondary" | "detail";

const LEAST_WIDTH = { primary: 120, secondary: 48, detail: 80 } as const;

export interface DataTableColumn<Row> {
  /** Also the name of the row's field to show if there is no `render`. */
  readonly id: string;
  readonly label: string;
  readonly render?: (row: Row) => ReactNode;
  readonly align?: "start" | "end";
  /** A column with a width keeps it; the others share what is left by their `flex`. */
  readonly width?: number;
  readonly flex?: number;
  readonly priority?: ColumnPriority;
  /** The column's part of a row's summary in a narrow table. */
  readonly summary?: (row: Row) => string;
}

type ColumnName = Pick<DataTableColumn<unknown>, "id" | "label">;
type ColumnSize = Pick<DataTableColumn<unknown>, "width" | "flex">;

/** A column of buttons: it has no heading and is never dropped. */
export function isActionColumn({ id, label }: ColumnName): boolean {
  return label.trim() === "" && /action|execute|menu/i.test(id);
}

/** A flex of zero or less counts as 1. */
export function columnFlex({ flex = 1 }: ColumnSize): number {
  return flex > 0 ? flex : 1;
}

/** Extracts a cell's text, as far as that is possible without rendering it. */
export function cellText(content: ReactNode, depth = 0): string {
  if (typeof content === "string") return content.trim();
  if (typeof content === "number") return Number.isFinite(content) ? String(content) : "";
  if (depth > DEEPEST_TEXT) return "";
  if (Array.isArray(content)) {
    return content
      .map((part) => cellText(part, depth + 1))
      .filter(Boolean)
      .join(" ");
  }
  if (!isValidElement<Record<string, ReactNode>>(content)) return "";
  const { children, label, title, primary, value } = content.props;
  if (children !== undefined) return cellText(children, depth + 1);
  const words = [label, title, primary, value].find(
    (part) => typeof part === "string" || typeof part === "number",
  );
  return cellText(words, depth + 1);
}

/** The samples are texts of the column's first cells. */
export function columnPriority(
  column: Pick<DataTableColumn<unknown>, "priority">,
  index: number,
  samples: readonly string[],
): ColumnPriority {
  if (column.priority) return column.priority;
  if (index === 0) return "primary";
  const length = samples.reduce((sum, { length }) => sum + length, 0);
  return length / Math.max(1, samples.length) > DETAIL_LENGTH ? "detail" : "secondary";
}

export function columnMinWidth(
  column: ColumnName & ColumnSize,
  priority: ColumnPriority,
  samples: readonly string[],
): number {
  if (column.width !== undefined) return column.width;
  if (isActionColumn(column)) return ACTION_COLUMN_WIDTH;
  const lengths = samples.map(({ length }) => length).filter((length) => length <= SIZING_LENGTH);
  const longest = Math.max(column.label.length, ...lengths);
  return Math.max(LEAST_WIDTH[priority], longest * CHARACTER_WIDTH + TABLE_CELL_GAP);
}

export interface ColumnFitEntry<Column extends ColumnName & ColumnSize> {
  readonly column: Column;
  readonly priority: ColumnPriority;
  readonly minWidth: number;
}

export interface FittedColumns<Entry> {
  readonly visible: readonly Entry[];
  /** Secondary columns before details. */
  readonly dropped: readonly Entry[];
}

/** Drops columns from the right until the rest fit. If the width is unknown (0), all are kept. */
export function fitColumns<Column extends ColumnName & ColumnSize>(
  entries: readonly ColumnFitEntry<Column>[],
  width: number,
): FittedColumns<ColumnFitEntry<Column>> {
  const visible = [...entries];
  const dropped: ColumnFitEntry<Column>[] = [];
  if (width <= 0) return { visible, dropped };
  for (const priority of ["detail", "secondary"] as const) {
    for (let index = visible.length - 1; index >= 0 && !hasRoom(visible, width); index -= 1) {
      const entry = visible[index];
      if (entry?.priority !== priority || isActionColumn(entry.column)) continue;
      visible.splice(index, 1);
      dropped.unshift(entry);
    }
  }
  return { visible, dropped };
}

function hasRoom(
  entries: readonly ColumnFitEntry<ColumnName & ColumnSize>[],
  width: number,
): boolean {
  const free = entries.reduce((rest, { column }) => rest - (column.width ?? 0), width);
  const flexible = entries.filter(({ column }) => column.width === undefined);
  if (flexible.length === 0) return free >= 0;
  const shares = flexible.reduce((sum, { column }) => sum + columnFlex(column), 0);
  return flexible.every(({ column, minWidth }) => (free * columnFlex(column)) / shares >= minWidth);
}

/** Prefixes a bare number with its column's label, and omits placeholder dashes. */
export function summaryValue(label: string, value: string): string {
  if (value === "—" || value === "-") return "";
  const isNumeric = /^[\d.,]+\s?[kKMB]?$/.test(value);
  return label && isNumeric ? `${label.toLowerCase()} ${value}` : value;
}
