/*
 * Checks the trend chart's geometry in a plot that runs from x 42 to 142 and from y 10 to 110, so
 * one percent of the range is one pixel. Scales built by one helper feed the grid, point and path
 * checks.
 */
import { expect, test } from "vitest";
import { type TrendValue, trendGrid, trendPath, trendPoints, trendScale } from "./trendGeometry";

/** Gives a plot area of 100 by 100. */
const size = { width: 150, height: 134 };
const scaleOf = (values: TrendValue[], ticks = 0) => trendScale([values], ticks, size);

// For 0.6 the rows round to 1, 0 and 0, and the repeated 0 is dropped.
test.each([
  [7, ["7", "4", "0"]],
  [1, ["1", "0"]],
  [0.6, ["1", "0"]],
  [0.4, ["0"]],
  [0, ["0"]],
  [-5, ["0"]],
])("grid rows for a greatest value of %d", (greatest, rows) => {
  const grid = trendGrid(scaleOf([greatest, null]));
  expect(grid.map((row) => String(row.value))).toEqual(rows);
});

test("grid lines are at the exact value, and 0 has none", () => {
  // Half of 7 is labelled 4 but drawn at 3.5, hence y 60.
  expect(trendGrid(scaleOf([7]))).toEqual([
    { value: 7, y: 10, hasLine: true },
    { value: 4, y: 60, hasLine: true },
    { value: 0, y: 110, hasLine: false },
  ]);
  expect(trendGrid(scaleOf([0.4]))).toEqual([{ value: 0, y: 70, hasLine: true }]);
});

test("gaps and non-finite values break the line", () => {
  const values = [10, null, 5, 0, Number.NaN, Number.POSITIVE_INFINITY];
  const scale = scaleOf(values);
  const points = trendPoints(values, scale);
  expect(points.map(({ index }) => index)).toEqual([0, 2, 3]);
  expect(trendPath(points)).toBe("M42,10 M82,60 L102,110");
  expect(trendPath([])).toBe("");
});

test("positions are spaced for the longest of ticks and series", () => {
  expect(scaleOf([1, 2, 3]).x(2)).toBe(142);
  // Five ticks make four steps of 25, so index 2 is at 42 + 50.
  expect(scaleOf([1, 2, 3], 5).x(2)).toBe(92);
  expect(scaleOf([1]).x(0)).toBe(42);
});
