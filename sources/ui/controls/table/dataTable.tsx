/*
 * Shows records as a table with a header, optional group headings and one row component per
 * record, or a loading placeholder in their place. The loaded table asks the plan hook for cells,
 * fitting columns and layout, then hands that one plan to both header and rows so that their edges
 * line up. The outer view carries the measuring props, so a width change flows back through the
 * hook into a new plan. Cells and details are matched to records by index, and columns are
 * compared by object identity.
 */
import { Fragment, memo, type ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { useHeldLoading } from "../feedback/heldLoading";
import { ControlLoadingState } from "../feedback/notices";
import { hasContent } from "../slotContent";
import { columnStyle } from "./dataTableColumns";
import { type DataTableLayout, TABLE_SLOT_GAP } from "./dataTableLayout";
import { type DataTablePlan, useDataTablePlan } from "./dataTablePlan";
import type { DataTableGroup, DataTableProps } from "./dataTableProps";
import { DataTableRow } from "./dataTableRow";

export type { DataTableColumn } from "./columnFitting";
export type { DataTableGroup, DataTableProps } from "./dataTableProps";

/**
 * A data table. Columns that do not fit move into the row's details, and a table too narrow for
 * columns becomes a list.
 */
export function DataTable<Row extends object>({
  loading = false,
  ...table
}: DataTableProps<Row>): ReactElement {
  // The held value, not the prop, picks the branch. While it is true the loaded table is not
  // mounted, so its measured width and its rows' open state start afresh afterwards.
  const isLoading = useHeldLoading(loading);
  if (!isLoading) return <LoadedTable {...table} />;
  return <ControlLoadingState variant="table" testID={table.testID && `${table.testID}-loading`} />;
}

function LoadedTable<Row extends object>(table: DataTableProps<Row>): ReactElement {
  const { rows, hideHeader, surface, emptyLabel = "Nothing to show", testID } = table;
  const palette = useZodaTheme();
  // The measuring props stay on the outer view and are kept out of the plan passed down, so they
  // cannot defeat the memo on the rows.
  const { measured, ...plan } = useDataTablePlan(table);
  const { isList, styles: rowStyles } = plan.layout;
  return (
    <View
      {...measured}
      testID={testID}
      style={surface === "page" ? styles.flat : [styles.card, { backgroundColor: palette.card }]}
    >
      {!isList && !hideHeader && rows.length > 0 && <TableHeader table={table} {...plan} />}
      {rows.length === 0 && (
        <View testID={testID && `${testID}-empty`} style={[styles.empty, rowStyles.inset]}>
          <Text style={[styles.emptyText, { color: palette.muted }]}>{emptyLabel}</Text>
        </View>
      )}
      <TableRows table={table} {...plan} />
    </View>
  );
}

interface TablePartProps<Row extends object> extends Omit<DataTablePlan<Row>, "measured"> {
  readonly table: DataTableProps<Row>;
}

/**
 * The memo pays off when a hook inside LoadedTable triggers the render, as on a resize: React then
 * keeps the same props object, and the plan's parts keep their identity unless their inputs
 * change. A render from the parent creates a new table object and renders the rows again. The cast
 * restores the generic signature that memo drops.
 */
const TableRows = memo(function TableRows<Row extends object>({
  table,
  content: { cells, details },
  columns,
  layout,
}: TablePartProps<Row>) {
  const { onRowPress, onRowSecondaryAction, rowLeading, rowMenu, rowActions } = table;
  // Matching by identity works because the fitted columns are filtered from table.columns, the
  // same objects the cells refer to.
  const visible = new Set(columns);
  // A pressable row gets no hidden cells, since pressing it does something other than opening
  // details; columns that do not fit are then left out of the row.
  const hidesCells = !onRowPress && columns.length < table.columns.length;
  return table.rows.map((row, index) => {
    const rowCells = cells[index] ?? [];
    return (
      <Fragment key={table.rowKey(row, index)}>
        {table.rowGroup && <GroupHeading table={table} layout={layout} index={index} />}
        <DataTableRow
          row={row}
          layout={layout}
          cells={rowCells.filter(({ column }) => visible.has(column))}
          hiddenCells={hidesCells ? rowCells.filter(({ column }) => !visible.has(column)) : []}
          onPress={onRowPress && (() => onRowPress(row))}
          onSecondaryAction={onRowSecondaryAction && ((point) => onRowSecondaryAction(row, point))}
          details={details?.[index]}
          initiallyOpen={table.rowDetailsOpen?.(row) ?? false}
          leading={rowLeading && ((state) => rowLeading(row, state))}
          menu={rowMenu && ((state) => rowMenu(row, state))}
          actions={rowActions && ((state) => rowActions(row, state))}
          below={table.rowBelow?.(row)}
          actionProps={table.rowActionProps?.(row, index)}
          testID={table.rowTestID?.(row, index)}
        />
      </Fragment>
    );
  });
}) as <Row extends object>(props: TablePartProps<Row>) => ReactElement;

/**
 * Mirrors the geometry of a row: the same inset, a leading spacer, labels sized by columnStyle,
 * and a trailing spacer with the same gap before it. The default leading width of 40 must equal
 * the one in useDataTablePlan, or the labels shift away from their cells.
 */
function TableHeader<Row extends object>({
  table: { surface, rowLeading, leadingWidth = 40, testID },
  layout: { trailingWidth, styles: rowStyles },
  columns,
}: TablePartProps<Row>): ReactElement {
  const { muted } = useZodaTheme();
  const partID = (name: string) => testID && `${testID}-header${name}`;
  return (
    <View
      testID={partID("")}
      role="heading"
      aria-level={3}
      style={[styles.header, rowStyles.inset, { height: surface === "page" ? 28 : 42 }]}
    >
      {rowLeading && <View testID={partID("-leading")} style={{ width: leadingWidth }} />}
      <View style={[styles.labels, trailingWidth > 0 && { paddingRight: TABLE_SLOT_GAP }]}>
        {columns.map((column) => (
          <Text
            key={column.id}
            numberOfLines={1}
            style={[
              columnStyle(column),
              styles.label,
              { color: muted, textAlign: column.align === "end" ? "right" : "left" },
            ]}
          >
            {column.label}
          </Text>
        ))}
      </View>
      {trailingWidth > 0 && <View testID={partID("-trailing")} style={{ width: trailingWidth }} />}
    </View>
  );
}

/** Rendered before the first of consecutive rows with the same group. */
function GroupHeading<Row extends object>({
  table: { rows, rowGroup, groupNote, testID },
  layout,
  index,
}: {
  readonly table: DataTableProps<Row>;
  readonly layout: DataTableLayout;
  readonly index: number;
}): ReactElement | null {
  const palette = useZodaTheme();
  // Reading place -1 or one past the end finds no row and gives undefined, so the first and last
  // rows need no special case.
  const groupAt = (place: number): DataTableGroup => {
    const row = rows[place];
    return row && rowGroup?.(row);
  };
  // Null and undefined both mean no group. Zero and the empty string are still groups and get a
  // heading.
  const group = groupAt(index) ?? null;
  // Only neighbours are compared, so unsorted rows repeat headings: groups A, A, B, A give
  // headings at indexes 0, 2 and 3.
  if (group === null || group === groupAt(index - 1)) return null;

  // The end is exclusive. With groups A, A, B and index 0 it stops at 2, and the note receives
  // rows 0 and 1.
  let end = index + 1;
  while (end < rows.length && groupAt(end) === group) end += 1;
  const note = groupNote?.(group, rows.slice(index, end));
  // The test IDs use the index of the group's first row, which keeps them distinct when a group
  // occurs twice. A note of 0 is not rendered.
  return (
    <View
      testID={testID && `${testID}-group-${index}`}
      role="heading"
      aria-level={3}
      style={[styles.group, layout.styles.inset, { borderTopColor: palette.border }]}
    >
      <Text numberOfLines={1} style={[styles.label, styles.groupTitle, { color: palette.muted }]}>
        {group}
      </Text>
      {hasContent(note) && note !== 0 && (
        <Text
          testID={testID && `${testID}-group-note-${index}`}
          numberOfLines={1}
          style={[styles.groupNote, { color: palette.muted }]}
        >
          {note}
        </Text>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  flat: { minWidth: 0 },
  card: { borderRadius: 12, overflow: "hidden" },
  header: { flexDirection: "row", alignItems: "center" },
  labels: { flex: 1, minWidth: 0, flexDirection: "row" },
  label: Typography.text(FONT_SIZES.sm),
  empty: { paddingVertical: 24 },
  emptyText: Typography.text(14),
  group: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.md,
    minHeight: 36,
    borderTopWidth: 1,
  },
  groupTitle: { flexShrink: 0 },
  groupNote: { ...Typography.text(12.5), flex: 1, minWidth: 0 },
});
