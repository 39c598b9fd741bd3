/*
 * Shows a trend chart alone and inside a report with details. One helper turns plain numbers into
 * a series, another puts two series into a chart, and the report reuses that chart under different
 * options.
 */
import type { TrendChartProps } from "@zanvo/zoda/ui/controls/charts/trendChart";
import {
  GraphAndDetails,
  Segmented,
  StatusIndicator,
  TrendChart,
} from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, press } from "../family";

/**
 * Five entries, one for each value in the sample series; the blanks keep the places of the unnamed
 * days.
 */
const DAYS = ["Mon", "", "Wed", "", "Fri"];

/**
 * A null counts as 0 in the sum but stays null in the points, which leaves a gap. For 3, 8, null,
 * 5, 12 the summary is 28 and the third label reads "Day 3: nothing".
 */
function series(label: string, values: readonly (number | null)[]) {
  return {
    label,
    summary: values.reduce<number>((sum, value) => sum + (value ?? 0), 0),
    points: values.map((value, day) => ({ value, label: `Day ${day + 1}: ${value ?? "nothing"}` })),
  };
}

/**
 * Props replace whole defaults, so an empty series list removes both sample series.
 */
function chart(props: Partial<TrendChartProps> = {}): ReactElement {
  return (
    <TrendChart
      label="Runs a day"
      ticks={DAYS}
      formatValue={String}
      series={[
        { ...series("Done", [3, 8, null, 5, 12]), tone: "success" },
        { ...series("Expected", [4, 6, 8, 9, 10]), tone: "muted", dashed: true },
      ]}
      {...props}
    />
  );
}

/**
 * The 28 runs are typed in and match the sum of the Done series; change them together.
 */
const report = {
  title: "This week",
  subtitle: "On all your computers",
  controls: (
    <Segmented
      accessibilityLabel="Period"
      options={[
        { id: "week", label: "Week" },
        { id: "month", label: "Month" },
      ]}
      value="week"
      onChange={press}
    />
  ),
  graph: chart(),
  rows: [
    { label: "Runs", value: 28 },
    { label: "Longest", value: "41 min", detail: "Release on Friday" },
  ],
};

export const trendCharts: ControlFamily = {
  title: "Trend charts",
  width: 560,
  states: {
    "Two series, one with a gap": chart(),
    "Without values": chart({ series: [] }),
    "With its details": <GraphAndDetails {...report} />,
    "Details beside the graph": <GraphAndDetails {...report} breakpoint={400} />,
    "No data": (
      <GraphAndDetails {...report} status={<StatusIndicator label="No runs this week" />} />
    ),
  },
};
