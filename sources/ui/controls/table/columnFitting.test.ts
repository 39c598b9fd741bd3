/*
 * Covers the steps by which a table picks its columns: extracting a cell's text, deriving a
 * priority and a minimum width from such texts, and dropping columns until the rest fit. The
 * functions are pure, so the cases are tables of inputs and results, and elements are created but
 * never rendered.
 */
import { createElement, type ReactNode } from "react";
import { expect, test } from "vitest";
import {
  type ColumnPriority,
  cellText,
  columnMinWidth,
  columnPriority,
  type DataTableColumn,
  fitColumns,
  summaryValue,
} from "./columnFitting";

function Mark(_: { readonly label?: unknown; readonly onPress?: () => void }): ReactNode {
  return null;
}
/**
 * Wraps a string in arrays. With 7 levels the arrays lie at depths 0 to 6, which are still
 * searched, and the string at depth 7 is returned before the depth check. With 8, an array lies at
 * depth 7 and yields nothing.
 */
const nested = (levels: number): ReactNode => (levels === 0 ? "deep" : [nested(levels - 1)]);

test.each<[ReactNode, string]>([
  ["  Build ", "Build"],
  [4.0, "4"],
  [Number.NaN, ""],
  [true, ""],
  [null, ""],
  [["a", "", null, "b"], "a b"],
  [createElement("p", null, " Done "), "Done"],
  [createElement(Mark, { label: 7 }), "7"],
  [createElement(Mark, { onPress: () => {} }), ""],
  [nested(7), "deep"],
  [nested(8), ""],
])("the text of cell %#", (content, text) => {
  expect(cellText(content)).toBe(text);
});

type Column = DataTableColumn<unknown>;
const column = (label: string, more: Partial<Column> = {}): Column => ({
  id: label.toLowerCase(),
  label,
  ...more,
});

test("a column's priority is its own, or follows from its place and texts", () => {
  // The average is 57 / 2 = 28.5, just above the limit of 28. The empty text counts as a sample; a
  // single text of exactly 28 stays secondary.
  const long = ["x".repeat(57), ""];
  expect(columnPriority(column("Name"), 0, long)).toBe("primary");
  expect(columnPriority(column("Note"), 1, long)).toBe("detail");
  expect(columnPriority(column("Note"), 1, ["x".repeat(28)])).toBe("secondary");
  expect(columnPriority(column("Note"), 1, [])).toBe("secondary");
  expect(columnPriority(column("Note", { priority: "secondary" }), 0, long)).toBe("secondary");
});

test.each<[Column, ColumnPriority, string[], number]>([
  [column("Owner"), "primary", [], 120],
  [column("Owner"), "secondary", ["Ann"], 48],
  [column("State"), "secondary", ["x".repeat(16), "x".repeat(17)], 124],
  [column("x".repeat(20)), "secondary", ["1"], 152],
  [column("Size", { width: 200 }), "detail", ["x".repeat(16)], 200],
  [column("", { id: "rowMenu" }), "secondary", ["x".repeat(16)], 40],
])("the minimum width of column %#", (of, priority, samples, width) => {
  // A text of 16 characters gives 16 * 7 + 12 = 124, and one of 17 is ignored. A label counts at
  // any length: 20 * 7 + 12 = 152.
  expect(columnMinWidth(of, priority, samples)).toBe(width);
});

const entry = (of: Column, priority: ColumnPriority, minWidth: number) => ({
  column: of,
  priority,
  minWidth,
});

/**
 * Without widths or `flex`, these share the space equally. At 500 each gets 100, too little for
 * Name; without Description each gets 125. At 200, Name and the action column remain with 100
 * each, although Name needs 120, because neither may be dropped.
 */
const mixed = [
  entry(column("Name"), "primary", 120),
  entry(column("Description"), "detail", 89),
  entry(column("Owner"), "secondary", 48),
  entry(column("Updated"), "secondary", 103),
  entry(column("", { id: "actions" }), "detail", 40),
];
/**
 * With fixed widths only the sum matters: 400 fits exactly, 399 does not.
 */
const fixed = [
  entry(column("Name", { width: 200 }), "primary", 200),
  entry(column("Size", { width: 100 }), "secondary", 100),
  entry(column("Note", { width: 100 }), "detail", 100),
];

test.each([
  [mixed, 600, "Name Description Owner Updated actions", ""],
  [mixed, 500, "Name Owner Updated actions", "Description"],
  [mixed, 400, "Name Owner actions", "Updated Description"],
  [mixed, 200, "Name actions", "Owner Updated Description"],
  [mixed, 0, "Name Description Owner Updated actions", ""],
  [fixed, 400, "Name Size Note", ""],
  [fixed, 399, "Name Size", "Note"],
  [fixed, 150, "Name", "Size Note"],
])("columns %# in a width of %d", (entries, width, visible, dropped) => {
  const names = (kept: readonly { column: Column }[]) =>
    kept.map(({ column: { id, label } }) => label || id).join(" ");
  const fitted = fitColumns(entries, width);
  expect([names(fitted.visible), names(fitted.dropped)]).toEqual([visible, dropped]);
});

test.each([
  ["Runs", "12", "runs 12"],
  ["Size", "1,204 K", "size 1,204 K"],
  ["State", "Running", "Running"],
  ["Cost", "$12", "$12"],
  ["", "12", "12"],
  ["Runs", "—", ""],
  ["Runs", "", ""],
])("in a summary, %s of %s", (label, value, summary) => {
  expect(summaryValue(label, value)).toBe(summary);
});
