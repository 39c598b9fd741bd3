/*
 * Draws trend lines with a legend, and lays out a graph beside or above its facts. Both parts
 * measure their own width and choose what to render from it. In the chart, the values of all
 * series go into one scale, which then places the grid, lines and tick labels, so they agree on
 * positions. The drawing is hidden from assistive technology, and the legend entries carry the
 * point descriptions in its place.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import Svg, { Circle, G, Line, Path, Text as SvgText } from "react-native-svg";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { useLaidOutWidth } from "../laidOutWidth";
import { KeyValueList } from "../lists/keyValueList";
import { listKeys } from "../lists/listKeys";
import { Slot } from "../slot";
import { hasContent } from "../slotContent";
import type { PaletteColor } from "../styles/paletteColor";
import { DisplayText, MetricLegendRow } from "../text/displayText";
import {
  type TrendScale,
  type TrendSize,
  trendGrid,
  trendPath,
  trendPoints,
  trendScale,
} from "./trendGeometry";

export interface TrendPoint {
  /** Null leaves a gap in the line. */
  readonly value: number | null;
  /** Describes the point for screen readers. */
  readonly label: string;
}

export interface TrendSeries {
  readonly label: string;
  /**
   * A palette key, used for both the line and its legend entry, so the two match in any theme.
   */
  readonly tone: PaletteColor;
  /**
   * Also makes the line thinner and its dots smaller.
   */
  readonly dashed?: boolean;
  /** The value in the legend. */
  readonly summary?: string | number;
  /** One for each position on the horizontal axis. */
  readonly points: readonly TrendPoint[];
}

export interface TrendChartProps {
  readonly label: string;
  /**
   * Series may share a label: the plot keys its lines by position.
   */
  readonly series: readonly TrendSeries[];
  /** The labels of the horizontal axis; an empty string leaves its position unlabelled. */
  readonly ticks: readonly string[];
  /**
   * Formats the grid labels only; `summary` and the point labels arrive as finished text.
   */
  readonly formatValue: (value: number) => string;
  /**
   * Covers the whole plot, including the row of tick labels at its bottom.
   */
  readonly height?: number;
  readonly testID?: string;
}

/** A narrower plot would have room only for its labels. */
const LEAST_WIDTH = 50;

export function TrendChart({
  label,
  series,
  ticks,
  formatValue,
  height = 184,
  testID,
}: TrendChartProps): ReactElement {
  // `measured` goes on the plot's container, which is rendered at full height even when the plot
  // is not. That keeps it measurable, and the legend does not jump when the plot appears.
  const { width, measured } = useLaidOutWidth();
  const keys = listKeys(series.map((entry) => entry.label));
  // Each legend entry reads as one image: for chart "Runs" and series "This week" the name starts
  // "Runs · This week" and goes on with each point's label, joined by ". ".
  return (
    <View testID={testID} style={styles.chart}>
      <DisplayText role="section">{label}</DisplayText>
      <View {...measured} testID={testID && `${testID}-plot`} aria-hidden style={{ height }}>
        {width > LEAST_WIDTH && (
          <TrendPlot
            series={series}
            ticks={ticks}
            formatValue={formatValue}
            size={{ width, height }}
          />
        )}
      </View>
      <View style={styles.legend}>
        {series.map((entry, index) => (
          <View
            key={keys[index]}
            accessible
            role="img"
            aria-label={[
              `${label} · ${entry.label}`,
              ...entry.points.map((point) => point.label),
            ].join(". ")}
          >
            <MetricLegendRow
              label={entry.label}
              value={entry.summary}
              tone={entry.tone}
              dashed={entry.dashed}
            />
          </View>
        ))}
      </View>
    </View>
  );
}

/**
 * Mounted only above `LEAST_WIDTH`, so the geometry helpers are not asked to fit a plot into less.
 */
function TrendPlot({
  series,
  ticks,
  formatValue,
  size,
}: Pick<TrendChartProps, "series" | "ticks" | "formatValue"> & {
  readonly size: TrendSize;
}): ReactElement {
  const palette = useZodaTheme();
  // Nulls are passed on and not filtered out, so each value keeps its position on the horizontal
  // axis.
  const values = series.map((entry) => entry.points.map((point) => point.value));
  // The number of ticks, not of points, sets the horizontal positions. An empty tick therefore
  // still counts: `["Mon", ""]` makes two positions and labels the first.
  const scale = trendScale(values, ticks.length, size);
  const text = { fontSize: 10, fill: palette.muted } as const;
  // The first tick label starts at its position and the last one ends there, so neither spills
  // over the side of the plot; those between are centred. A single tick is both first and last,
  // and the first case wins. Grid labels end 7 units left of the lines and sit 3 lower, to line up
  // with them by eye.
  return (
    <Svg width={size.width} height={size.height}>
      {trendGrid(scale).map((row) => (
        <G key={row.value}>
          {row.hasLine && (
            <Line
              x1={scale.left}
              x2={scale.right}
              y1={row.y}
              y2={row.y}
              stroke={palette.border}
              strokeWidth={1}
            />
          )}
          <SvgText {...text} x={scale.left - 7} y={row.y + 3} textAnchor="end">
            {formatValue(row.value)}
          </SvgText>
        </G>
      ))}
      {series.map((entry, index) => (
        <TrendLine
          // biome-ignore lint/suspicious/noArrayIndexKey: a line has no state
          key={index}
          series={entry}
          scale={scale}
        />
      ))}
      {ticks.map((tick, index) =>
        tick ? (
          <SvgText
            {...text}
            // biome-ignore lint/suspicious/noArrayIndexKey: ticks are positional
            key={index}
            x={scale.x(index)}
            y={size.height - 3}
            textAnchor={index === 0 ? "start" : index === ticks.length - 1 ? "end" : "middle"}
          >
            {tick}
          </SvgText>
        ) : null,
      )}
    </Svg>
  );
}

/**
 * Takes the scale from `TrendPlot` and must not build its own, or its line would no longer match
 * the grid and the other series.
 */
function TrendLine({
  series: { tone, dashed = false, points },
  scale,
}: {
  readonly series: TrendSeries;
  readonly scale: TrendScale;
}): ReactElement {
  const color = useZodaTheme()[tone];
  // Both the path and the dots are drawn from these places. Each place carries its own `index`,
  // which keys its dot.
  const places = trendPoints(
    points.map((point) => point.value),
    scale,
  );
  // The dots are separate from the path, so a value with no neighbour to connect to can still be
  // seen.
  return (
    <G>
      <Path
        d={trendPath(places)}
        fill="none"
        stroke={color}
        strokeWidth={dashed ? 1.5 : 2}
        strokeDasharray={dashed ? "4 4" : undefined}
        strokeLinejoin="round"
      />
      {places.map(({ index, x, y }) => (
        <Circle key={index} cx={x} cy={y} r={dashed ? 1.5 : 2.4} fill={color} />
      ))}
    </G>
  );
}

/** At this width and above, the details are shown beside the graph. */
export const GRAPH_AND_DETAILS_BREAKPOINT = 620;

export interface GraphDetailRow {
  readonly label: string;
  /**
   * Any node, so zero is a valid value and is shown as "0".
   */
  readonly value: ReactNode;
  readonly detail?: string;
}

export interface GraphAndDetailsProps {
  readonly title: string;
  readonly subtitle?: string;
  readonly controls?: ReactNode;
  readonly graph?: ReactNode;
  readonly rows?: readonly GraphDetailRow[];
  /** Shown instead of the graph and details, for example while they load. */
  readonly status?: ReactNode;
  /**
   * Compared with the width of the figure itself, not of the window, so a figure in a narrow
   * column stacks even on a wide screen.
   */
  readonly breakpoint?: number;
}

/** A report figure: a graph with a list of related facts. */
export function GraphAndDetails({
  title,
  subtitle,
  controls,
  graph,
  rows = [],
  status,
  breakpoint = GRAPH_AND_DETAILS_BREAKPOINT,
}: GraphAndDetailsProps): ReactElement {
  const { width, measured } = useLaidOutWidth();
  // Inclusive: at the default, 620 gives a row and 619 a column.
  const isWide = width >= breakpoint;
  // The header stays in place whichever branch is shown. A status removes graph and facts
  // together, so any state inside `graph` is lost while it shows. In a row the graph gets two
  // parts of the free width and the facts one; stacked, neither has a flex share.
  return (
    <View {...measured} testID="report-figure" style={styles.figure}>
      <View style={styles.figureHeader}>
        <View style={styles.figureTitles}>
          <DisplayText role="compact-page-title">{title}</DisplayText>
          {subtitle ? <DisplayText role="helper">{subtitle}</DisplayText> : null}
        </View>
        <Slot>{controls}</Slot>
      </View>
      {hasContent(status) ? (
        status
      ) : (
        <View
          testID="report-plot-and-facts"
          style={[styles.figureBody, isWide && { flexDirection: "row" }]}
        >
          <View testID="report-graph" style={[styles.shrinking, isWide && { flex: 2 }]}>
            {graph}
          </View>
          <View style={[styles.shrinking, isWide && { flex: 1 }]}>
            <KeyValueList testID="report-details" density="panel" rows={rows} />
          </View>
        </View>
      )}
    </View>
  );
}

/**
 * `minWidth: 0` lets these boxes become narrower than their content, so a wide graph cannot push
 * the facts out of the row. `figureBody` names no direction, which leaves it a column until the
 * wide style adds one.
 */
const styles = StyleSheet.create({
  shrinking: { minWidth: 0 },
  chart: { gap: SPACING.sm, minWidth: 0 },
  legend: { flexDirection: "row", flexWrap: "wrap", gap: SPACING.md },
  figure: { gap: SPACING.xl, minWidth: 0 },
  figureHeader: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "space-between",
    gap: SPACING.sm,
  },
  figureTitles: { gap: SPACING.xs, flexShrink: 1, minWidth: 0 },
  figureBody: { alignItems: "stretch", gap: SPACING.xl },
});
