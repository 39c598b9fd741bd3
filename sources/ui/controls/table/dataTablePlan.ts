/*
 * Turns a table's props and measured width into what its header and rows need to render. Cells are
 * built first, because their texts set each column's priority and minimum width; the space beside
 * the columns is then subtracted from the table's width, and the remainder decides which columns
 * stay. Content, columns and layout are memoized separately, so a resize that changes none of
 * their inputs leaves all three objects identical.
 */
import { ownValue } from "@zanvo/zoda/lib/records";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type ReactNode, useMemo } from "react";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { type LaidOutWidth, useLaidOutWidth } from "../laidOutWidth";
import { usePageContent } from "../styles/controlScopes";
import {
  cellText,
  columnMinWidth,
  columnPriority,
  type DataTableColumn,
  fitColumns,
  TABLE_LIST_BELOW,
} from "./columnFitting";
import type { DataTableCell } from "./dataTableColumns";
import { type DataTableLayout, dataTableRowStyles, TABLE_TOGGLE_SIZE } from "./dataTableLayout";
import type { DataTableProps } from "./dataTableProps";

const CHEVRON_WIDTH = 24;
/** Rows whose texts decide how wide the columns are. */
const SAMPLED_ROWS = 12;

export interface DataTablePlan<Row> {
  readonly measured: LaidOutWidth["measured"];
  readonly content: DataTableContent<Row>;
  /** The columns that fit. */
  readonly columns: readonly DataTableColumn<Row>[];
  readonly layout: DataTableLayout;
}

/**
 * Computes a table's cells, visible columns and layout. Each part is memoized, so that resizing the
 * table does not re-render rows needlessly.
 */
export function useDataTablePlan<Row extends object>(
  table: DataTableProps<Row>,
): DataTablePlan<Row> {
  const palette = useZodaTheme();
  const inPageContent = usePageContent();
  const window = useWindowSize();
  const { width: laidOut, measured } = useLaidOutWidth();
  // Before the first layout the measured width is 0, and the window's width stands in. Rounding
  // keeps fractional changes, such as 719.8 to 720.1, from counting as a resize.
  const width = Math.round(laidOut) || window.width;

  // biome-ignore lint/correctness/useExhaustiveDependencies: cells may read the palette themselves
  const content = useMemo(() => tableContent(table), [table, palette]);

  const isList = width > 0 && width < TABLE_LIST_BELOW;
  const isFlat = table.surface === "page";
  const isDense = table.dense ?? false;
  const cardInset = isList ? 14 : 22;
  const inset = isFlat ? SPACING.sm : cardInset;
  // Null differs from 0: without a leading slot the row's body takes over the left inset.
  const leadingWidth = table.rowLeading ? (table.leadingWidth ?? 40) : null;
  const actionsWidth = table.actionsWidth ?? 96;
  const slotsWidth =
    (table.rowMenu ? TABLE_TOGGLE_SIZE : 0) + (table.rowActions ? actionsWidth : 0);
  const restToggle = table.onRowPress ? CHEVRON_WIDTH : 0;

  // For a card in columns with a default leading slot, details and a menu this is 44 + 40 + 28 +
  // 28 = 140, so a width of 900 leaves 760 for the columns.
  const besideColumns =
    2 * inset +
    (leadingWidth ?? 0) +
    (content.hasDetails ? TABLE_TOGGLE_SIZE : restToggle) +
    slotsWidth;
  // Zero is passed for a list or an unknown width. The minimum of 1 keeps a table whose slots use
  // up its width from being mistaken for those cases.
  const room = isList || width === 0 ? 0 : Math.max(1, width - besideColumns);
  const kept = new Set(fitColumns(content.sizes, room).visible);
  /** One character per column, as a stable memo key. */
  const keptColumns = content.sizes.map((size) => (kept.has(size) ? "+" : "-")).join("");
  // The kept set is new on each render, but the string compares by value. "++-+" keeps columns 0,
  // 1 and 3, and the array stays the same until the pattern or the columns change.
  const columns = useMemo(
    () => table.columns.filter((_, index) => keptColumns[index] === "+"),
    [table.columns, keptColumns],
  );

  // One row with details is enough to reserve the space in all rows. Dropped columns reserve it
  // only if rows are not pressable, because only then do their cells move into the details.
  const keepsToggle =
    content.hasDetails || (!table.onRowPress && columns.length < table.columns.length);
  const toggleWidth = keepsToggle ? TABLE_TOGGLE_SIZE : restToggle;
  const layout = useMemo(
    () => ({
      isList,
      actionsWidth,
      toggleWidth,
      trailingWidth: toggleWidth + slotsWidth,
      keepsToggle,
      styles: dataTableRowStyles({ isList, isFlat, isDense, inPageContent, inset, leadingWidth }),
    }),
    [
      isList,
      actionsWidth,
      toggleWidth,
      slotsWidth,
      keepsToggle,
      isFlat,
      isDense,
      inPageContent,
      inset,
      leadingWidth,
    ],
  );
  return { measured, content, columns, layout };
}

export interface DataTableContent<Row> {
  /** By row and column. */
  readonly cells: readonly (readonly DataTableCell<Row>[])[];
  readonly details: readonly ReactNode[] | undefined;
  readonly hasDetails: boolean;
  /** Each column's input to `fitColumns`. */
  readonly sizes: Parameters<typeof fitColumns<DataTableColumn<Row>>>[0];
}

function tableContent<Row extends object>({
  columns,
  rows,
  rowDetails,
}: DataTableProps<Row>): DataTableContent<Row> {
  const cells = rows.map((row) => columns.map((column) => cellOf(row, column)));
  const details = rowDetails && rows.map((row) => rowDetails(row));
  // Longer texts after the first 12 rows do not widen a column.
  const sampled = cells.slice(0, SAMPLED_ROWS);
  return {
    cells,
    details,
    hasDetails:
      details?.some((content) => content !== undefined && content !== null && content !== false) ??
      false,
    sizes: columns.map((column, index) => {
      const samples = sampled.map((row) => cellText(row[index]?.content));
      const priority = columnPriority(column, index, samples);
      return { column, priority, minWidth: columnMinWidth(column, priority, samples) };
    }),
  };
}

function cellOf<Row extends object>(row: Row, column: DataTableColumn<Row>): DataTableCell<Row> {
  // The cast is unchecked: a column without render must name a field whose value React can
  // display.
  const content = column.render ? column.render(row) : (ownValue(row, column.id) as ReactNode);
  return { column, content };
}
