/*
 * Shows one data table at several widths and with different row features. The columns and runs are
 * shared, and a helper sets the width and merges in the props of each state. Most callbacks take a
 * run and read the fields they need, so the same three runs serve for grouping, details, selection
 * and notes.
 */
import type { DataTableColumn } from "@zanvo/zoda/ui/controls/table/columnFitting";
import type { DataTableProps } from "@zanvo/zoda/ui/controls/table/dataTableProps";
import {
  Badge,
  Button,
  DataTable,
  IconButton,
  KeyValueRow,
  TableTimeCell,
  TableTitleCell,
  UserAvatar,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { View } from "react-native";
import { type ControlFamily, press } from "../family";

/**
 * Times and days are ready-made display text, so nothing here sorts or calculates by them.
 */
interface Run {
  /**
   * Serves as the row key and must be unique. Two states also pick out a row by comparing it with
   * "Clean-up" or "Release", so renaming those runs would lose the selection or the open details.
   */
  readonly name: string;
  readonly branch: string;
  readonly state: "running" | "done" | "failed";
  readonly files: number;
  readonly when: string;
  readonly day: string;
  readonly note: string;
}

/**
 * Covers cases that differ in layout: no files, a long note and an empty one. Both runs of "Today"
 * stand next to each other.
 */
const RUNS: readonly Run[] = [
  {
    name: "Release",
    branch: "main",
    state: "running",
    files: 0,
    when: "now",
    day: "Today",
    note: "Waits for the tests of two other projects",
  },
  {
    name: "Clean-up",
    branch: "old-ideas",
    state: "done",
    files: 12,
    when: "09:12",
    day: "Today",
    note: "Removed what nobody calls any more",
  },
  {
    name: "Translation",
    branch: "texts",
    state: "failed",
    files: 3,
    when: "17:40",
    day: "Yesterday",
    note: "",
  },
];

/**
 * The columns for files and notes have no render function, and their ids match the names of fields
 * in a run.
 */
const COLUMNS: readonly DataTableColumn<Run>[] = [
  {
    id: "name",
    label: "Run",
    flex: 2,
    render: ({ name, branch, state }) => (
      <TableTitleCell title={name} subtitle={branch} status={state} statusLabel={state} />
    ),
  },
  { id: "files", label: "Files", align: "end" },
  { id: "state", label: "State", width: 90, render: ({ state }) => <Badge label={state} /> },
  {
    id: "when",
    label: "When",
    render: ({ when, day }) => <TableTimeCell primary={when} secondary={day} />,
  },
  { id: "note", label: "Note", flex: 2 },
];

const more = () => <IconButton icon="more" size="sm" accessibilityLabel="More" onPress={press} />;

/**
 * The width is what decides how much room the columns get, though it shrinks with a narrower page.
 * Later props replace the defaults, which is how the empty state swaps in its own rows.
 */
function table(width: number, props: Partial<DataTableProps<Run>> = {}): ReactElement {
  return (
    <View style={{ width, maxWidth: "100%" }}>
      <DataTable columns={COLUMNS} rows={RUNS} rowKey={({ name }) => name} {...props} />
    </View>
  );
}

export const dataTables: ControlFamily = {
  title: "Data table",
  states: {
    "With room for every column": table(900, { rowMenu: more }),
    "With marks, actions and a line below": table(900, {
      rowLeading: ({ name }) => <UserAvatar name={name} size={24} />,
      rowActions: () => <Button label="Open" size="sm" onPress={press} />,
      rowBelow: ({ note }) => note,
    }),
    "Columns without room move into the details": table(480),
    "To press, one selected": table(560, {
      onRowPress: press,
      rowActionProps: ({ name }) => ({
        accessibilityLabel: name,
        accessibilityState: { selected: name === "Clean-up" },
      }),
    }),
    "As a list": table(400),
    "As a list, with actions": table(400, { onRowPress: press, rowActions: more }),
    "In groups, flat on the page": table(560, {
      surface: "page",
      rowGroup: ({ day }) => day,
      // With the three runs above, "Today" reads "2 of 3" and "Yesterday" "1 of 3". The total is
      // taken from the shared list, not from the rows passed to the table.
      groupNote: (_day, { length }) => `${length} of ${RUNS.length}`,
    }),
    "Dense, with details": table(560, {
      dense: true,
      rowDetails: ({ branch }) => <KeyValueRow label="Branch" value={branch} last />,
      rowDetailsOpen: ({ name }) => name === "Release",
    }),
    Empty: table(400, { rows: [] }),
    Loading: table(400, { loading: true }),
  },
};
