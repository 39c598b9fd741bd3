/*
 * Checks the width limits of the chart and the report figure, and the text they expose. Layout
 * widths are faked through `getBoundingClientRect`, so a width must be set before rendering in
 * tests that depend on it.
 */
import { render, screen } from "@testing-library/react";
import { Text } from "react-native";
import { afterEach, expect, test, vi } from "vitest";
import { GraphAndDetails, TrendChart, type TrendSeries } from "./trendChart";

// Removes the faked width, which sits on a shared prototype and would otherwise leak into later
// tests.
afterEach(() => vi.restoreAllMocks());

/**
 * Each element reports this same width, whichever one the component measures.
 */
function laidOut(width: number): void {
  vi.spyOn(HTMLElement.prototype, "getBoundingClientRect").mockReturnValue(
    new DOMRect(0, 0, width, 100),
  );
}

/**
 * Holds the two values easily lost to a truthiness check: a zero summary and a null point.
 */
const series: TrendSeries[] = [
  {
    label: "This week",
    tone: "accent",
    summary: 0,
    points: [
      { value: 3, label: "3 on Monday" },
      { value: null, label: "none on Tuesday" },
    ],
  },
];

// The limit is exclusive: 50 draws nothing and 51 draws the plot.
test.each([
  [50, 0],
  [51, 1],
])("a chart %d wide renders %d plots", (width, plots) => {
  laidOut(width);
  render(
    <TrendChart
      label="Runs"
      series={series}
      ticks={["Mon", ""]}
      formatValue={String}
      testID="chart"
    />,
  );
  expect(screen.getByTestId("chart-plot").querySelectorAll("svg")).toHaveLength(plots);
});

test("the legend describes the data in words", () => {
  render(<TrendChart label="Runs" series={series} ticks={[]} formatValue={String} />);
  const name = "Runs · This week. 3 on Monday. none on Tuesday";
  expect(screen.getByRole("img", { name }).textContent).toBe("This week0");
});

// The breakpoint is inclusive, and the last case shows that a custom one replaces the default of
// 620.
test.each([
  [619, undefined, "column"],
  [620, undefined, "row"],
  [400, 400, "row"],
])("a figure %d wide", (width, breakpoint, direction) => {
  laidOut(width);
  render(
    <GraphAndDetails
      title="Activity"
      breakpoint={breakpoint}
      rows={[{ label: "Total", value: 0 }]}
    />,
  );
  const body = screen.getByTestId("report-plot-and-facts");
  // The narrow layout sets no inline direction, so an empty string is read as the default column.
  expect(body.style.flexDirection || "column").toBe(direction);
  expect(screen.getByTestId("report-details").textContent).toBe("Total0");
});

test("a status replaces the graph and details", () => {
  const status = "Loading";
  render(<GraphAndDetails title="Activity" status={<Text>{status}</Text>} />);
  expect(screen.getByTestId("report-figure").textContent).toBe("ActivityLoading");
});
