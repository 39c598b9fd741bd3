/** Text styles and small charts for reports. */
import type { ReactElement, ReactNode } from "react";
import { type DimensionValue, StyleSheet, Text, type TextStyle, View } from "react-native";
import Svg, { Line } from "react-native-svg";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { hasContent } from "../slotContent";
import type { PaletteColor } from "../styles/paletteColor";

/**
 * The look of one role. The colour is a palette key, not a colour value, so it is resolved at
 * render time and follows the current theme.
 */
interface DisplayRoleLook {
  readonly size: number;
  readonly color: PaletteColor;
  /** The heading level. */
  readonly level?: 1 | 2 | 3;
  readonly lineHeight?: number;
}

/**
 * `satisfies` checks the entries against `DisplayRoleLook` but keeps the literal keys, from which
 * `DisplayRole` is derived. An entry with a `level` becomes a semibold heading without further
 * settings. A new entry is at once a valid `role`.
 */
const DISPLAY_ROLES = {
  "page-title": { size: FONT_SIZES.display, color: "text", level: 1 },
  "compact-page-title": { size: FONT_SIZES.xl, color: "text", level: 1 },
  heading: { size: FONT_SIZES.base, color: "text", level: 2 },
  "compact-heading": { size: FONT_SIZES.base, color: "text", level: 2 },
  section: { size: FONT_SIZES.base, color: "text", level: 3 },
  body: { size: FONT_SIZES.base, color: "text", lineHeight: 21 },
  secondary: { size: FONT_SIZES.base, color: "textSubtle", lineHeight: 21 },
  "row-label": { size: FONT_SIZES.base, color: "text" },
  meta: { size: FONT_SIZES.sm, color: "textTertiary" },
  caption: { size: FONT_SIZES.xs, color: "textTertiary" },
  helper: { size: FONT_SIZES.body, color: "textTertiary", lineHeight: FONT_SIZES.body * 1.45 },
} as const satisfies Record<string, DisplayRoleLook>;

/**
 * Maps a tone to a palette key. The two vocabularies differ: `muted` is drawn in `textTertiary`,
 * not in the palette's own `muted`.
 */
const DISPLAY_TONES = {
  primary: "text",
  secondary: "textSecondary",
  muted: "textTertiary",
  warning: "warn",
} as const;

export type DisplayRole = keyof typeof DISPLAY_ROLES;
export type DisplayTone = keyof typeof DISPLAY_TONES;

export interface DisplayTextProps {
  readonly role?: DisplayRole;
  /** Overrides the role's colour. */
  readonly tone?: DisplayTone;
  /**
   * Makes a role without a heading level semibold. It changes nothing for headings, which are
   * semibold already.
   */
  readonly strong?: boolean;
  /** Use digits of equal width. */
  readonly tabular?: boolean;
  readonly align?: TextStyle["textAlign"];
  /** Takes the free width. */
  readonly grow?: boolean;
  /**
   * Reaches the text element through the rest props, as do `testID` and `children`.
   */
  readonly numberOfLines?: number;
  readonly testID?: string;
  readonly children?: ReactNode;
}

/**
 * Looks up the role's size, colour and level, then lets `tone` and `strong` adjust them. The
 * `role` prop is a style name and is taken out of the rest props, so that the element receives
 * either `heading` or no role. For example, `meta` with the tone `warning` keeps the small size of
 * `meta` but takes the palette's `warn` colour.
 */
export function DisplayText({
  role = "body",
  tone,
  strong = false,
  tabular = false,
  align,
  grow = false,
  ...text
}: DisplayTextProps): ReactElement {
  const palette = useZodaTheme();
  // The wider type is needed: `level` and `lineHeight` are missing from some of the literal
  // entries, and could not be read from their union.
  const look: DisplayRoleLook = DISPLAY_ROLES[role];
  // The rest props are spread first, so the computed role, level and style win over them.
  return (
    <Text
      {...text}
      role={look.level && "heading"}
      aria-level={look.level}
      style={[
        Typography.text(look.size, look.level || strong ? "semiBold" : "regular"),
        {
          color: palette[tone ? DISPLAY_TONES[tone] : look.color],
          lineHeight: look.lineHeight,
          textAlign: align,
        },
        tabular && styles.tabular,
        grow && styles.growing,
      ]}
    />
  );
}

export interface DisplaySectionProps {
  readonly title?: string;
  /** Shown above the title of a compact section. */
  readonly label?: string;
  /**
   * Applies to the label of a compact section. Without it, the label has the colour of the `meta`
   * role.
   */
  readonly labelTone?: DisplayTone;
  readonly compact?: boolean;
  readonly testID?: string;
  readonly children?: ReactNode;
}

/**
 * Has two layouts. The full one shows the title above the children and a line below them, and
 * leaves out `label`. The compact one shows label and title as a small header, each if it is not
 * empty.
 */
export function DisplaySection({
  title,
  label,
  labelTone,
  compact = false,
  testID,
  children,
}: DisplaySectionProps): ReactElement {
  const palette = useZodaTheme();
  if (!compact) {
    return (
      <View testID={testID} style={[styles.section, { borderBottomColor: palette.border }]}>
        <DisplayText role="section">{title}</DisplayText>
        {children}
      </View>
    );
  }
  // The header's wrapper is left out as a whole when both texts are empty. An empty wrapper would
  // still be a child of the section, and the section's `gap` would push the content down.
  return (
    <View testID={testID} style={styles.compactSection}>
      {label || title ? (
        <View style={styles.compactHeader}>
          {label ? (
            <DisplayText role="meta" tone={labelTone}>
              {label}
            </DisplayText>
          ) : null}
          {title ? (
            <DisplayText role="compact-heading" numberOfLines={1}>
              {title}
            </DisplayText>
          ) : null}
        </View>
      ) : null}
      {children}
    </View>
  );
}

export interface MetricValueProps {
  /** Without a value, the figure's space is still reserved. */
  readonly value?: string | number | null;
  /**
   * Shown after the figure. Without a value it is left out too.
   */
  readonly detail?: string;
  readonly testID?: string;
}

/**
 * Keeps its outer element in all cases, so the layout around it and its `testID` survive while the
 * value is absent.
 */
export function MetricValue({ value, detail, testID }: MetricValueProps): ReactElement {
  const { text } = useZodaTheme();
  // A truth test would not do here, since 0 is a figure to show.
  const hasValue = hasContent(value);
  // The minimum height applies if the value is missing or there is a detail. So a metric that
  // waits for its figure and one that shows figure and detail share the height of 40.5, while a
  // bare figure takes its natural height.
  return (
    <View testID={testID} style={[styles.metric, (!hasValue || detail) && styles.metricRoom]}>
      {hasValue && (
        <>
          <Text style={[styles.metricFigure, styles.tabular, { color: text }]}>{value}</Text>
          {detail ? <DisplayText role="meta">{detail}</DisplayText> : null}
        </>
      )}
    </View>
  );
}

/** Clamps to between 0 and 1; a non-finite value counts as 0. */
function clampFraction(fraction: number): number {
  // The finite check has to come first, because `Math.max` and `Math.min` pass `NaN` through. It
  // also turns `Infinity` into 0 rather than 1. Of the finite values, 1.7 becomes 1 and -1 becomes
  // 0.
  return Number.isFinite(fraction) ? Math.min(Math.max(fraction, 0), 1) : 0;
}

/**
 * Gives a width for a style: 0.8 becomes `80%`, and 1.7 becomes `100%`.
 */
const percent = (fraction: number): DimensionValue => `${clampFraction(fraction) * 100}%`;

const CHART_HEIGHT = 78;
/**
 * The height of a column with the fraction 1. It must not exceed `CHART_HEIGHT`, as the plot
 * stands at the bottom of the chart.
 */
const PLOT_HEIGHT = 72;
/**
 * Distances from the top of the chart. Drawing adds 0.5, so that a line of width 1 covers one row
 * of pixels, such as 36 to 37, instead of half of two rows.
 */
const GRID_LINES = [0, 36, 72];
/** The minimum height of a non-zero bar, so that it stays visible. */
const LEAST_BAR = 2;
/**
 * Heights in the same unit as `PLOT_HEIGHT`, not fractions. They are used without clamping, so
 * they have to stay within 72; the highest is 58.
 */
const GHOST_BARS = [
  12, 18, 14, 25, 20, 32, 23, 17, 30, 44, 28, 22, 39, 31, 25, 41, 58, 37, 29, 48, 40, 33, 53, 46,
];

/**
 * One column. The `id` serves as the React key, so it must be unique within the chart.
 */
export interface MiniBarPoint {
  readonly id: string;
  /** A fraction of the plot's height, from 0 to 1. */
  readonly fraction: number;
  /** Describes the column for screen readers. */
  readonly label: string;
}

export interface MiniBarChartProps {
  readonly points?: readonly MiniBarPoint[];
  /** Renders a faint dummy chart while there is no data. */
  readonly placeholder?: boolean;
  /**
   * Laid over the dummy columns. It has no effect unless `placeholder` is set.
   */
  readonly placeholderMessage?: { readonly title: string; readonly detail?: string };
  /**
   * Defaults to the chart's `testID` with `-ghost` appended, so `chart` gives `chart-ghost`. If
   * both are missing, the dummy columns have no test ID.
   */
  readonly placeholderTestID?: string;
  readonly label?: string;
  readonly testID?: string;
}

/**
 * Stacks its layers in the order of the markup: the grid lines, then the columns, then the
 * message. While `placeholder` is set, `points` are ignored, even if there are some. The gap
 * between columns is 2 for up to 40 points and 1 from 41 on, which leaves more width for the
 * columns of a long series.
 */
export function MiniBarChart({
  points = [],
  placeholder = false,
  placeholderMessage,
  placeholderTestID,
  label,
  testID,
}: MiniBarChartProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <View testID={testID} role="group" aria-label={label} style={styles.chart}>
      <View aria-hidden style={StyleSheet.absoluteFill}>
        <Svg width="100%" height={CHART_HEIGHT}>
          {GRID_LINES.map((top) => (
            <Line
              key={top}
              x1="0"
              x2="100%"
              y1={top + 0.5}
              y2={top + 0.5}
              stroke={palette.border}
              strokeDasharray="3 3"
            />
          ))}
        </Svg>
      </View>
      {placeholder ? (
        <GhostBars testID={placeholderTestID ?? (testID && `${testID}-ghost`)} />
      ) : (
        <View style={[styles.plot, { gap: points.length > 40 ? 1 : 2 }]}>
          {points.map(({ id, fraction, label: pointLabel }) => {
            // Clamped before the scaling, so a fraction beyond 1 cannot grow out of the plot.
            const share = clampFraction(fraction);
            // Zero is handled apart, or the minimum would make an empty column look like a small
            // value. A share of 0.01 is 0.72 high and is raised to 2; a share of 0.5 is 36 high.
            const height = share > 0 ? Math.max(LEAST_BAR, share * PLOT_HEIGHT) : 0;
            // A column of height 0 is still rendered. It keeps its share of the width, so the
            // other columns stay in place, and it keeps its label.
            return (
              <View
                key={id}
                accessible
                role="img"
                aria-label={pointLabel}
                style={[styles.column, { height, opacity: 0.6, backgroundColor: palette.accent }]}
              />
            );
          })}
        </View>
      )}
      {placeholder && placeholderMessage && (
        <View style={[StyleSheet.absoluteFill, styles.chartMessage]}>
          <DisplayText role="section">{placeholderMessage.title}</DisplayText>
          {placeholderMessage.detail ? (
            <DisplayText role="helper">{placeholderMessage.detail}</DisplayText>
          ) : null}
        </View>
      )}
    </View>
  );
}

/**
 * Draws the fixed dummy heights, with the low opacity set on the row as a whole. The row is hidden
 * from screen readers because its columns stand for no data.
 */
function GhostBars({ testID }: { readonly testID?: string }): ReactElement {
  const { muted } = useZodaTheme();
  return (
    <View testID={testID} aria-hidden style={[styles.plot, styles.ghost]}>
      {GHOST_BARS.map((height, index) => (
        <View
          // biome-ignore lint/suspicious/noArrayIndexKey: bars are positional
          key={index}
          style={[styles.column, { height, backgroundColor: muted }]}
        />
      ))}
    </View>
  );
}

export interface StackedBarSegment {
  readonly id: string;
  /** A fraction of the bar's width, from 0 to 1. */
  readonly fraction: number;
  /**
   * A palette key, resolved at render time.
   */
  readonly tone: PaletteColor;
}

export interface StackedBarProps {
  /** From left to right. Anything beyond the bar's end is clipped. */
  readonly segments: readonly StackedBarSegment[];
  readonly testID?: string;
}

/** Hidden from screen readers, so it needs a text legend. */
export function StackedBar({ segments, testID }: StackedBarProps): ReactElement {
  const palette = useZodaTheme();
  // The filter uses the same clamping as the width, so a negative or `NaN` fraction gets no
  // element. Fractions are clamped one by one and not scaled to a common sum: 0.5 and 0.8 become
  // 50% and 80%. As segments do not shrink, the last 30% run past the end and are cut off by the
  // track.
  return (
    <View
      testID={testID}
      aria-hidden
      style={[styles.track, styles.stackedTrack, { backgroundColor: palette.panel }]}
    >
      {segments
        .filter(({ fraction }) => clampFraction(fraction) > 0)
        .map(({ id, fraction, tone }) => (
          <View
            key={id}
            style={[styles.segment, { width: percent(fraction), backgroundColor: palette[tone] }]}
          />
        ))}
    </View>
  );
}

export interface MetricLegendRowProps {
  readonly label: string;
  readonly value?: string | number;
  readonly tone: PaletteColor;
  /**
   * Draws the mark as a dashed outline instead of a filled shape.
   */
  readonly dashed?: boolean;
}

export function MetricLegendRow({
  label,
  value,
  tone,
  dashed = false,
}: MetricLegendRowProps): ReactElement {
  // Colours the mark alone; label and value keep the colour of the `secondary` role.
  const color = useZodaTheme()[tone];
  const mark = dashed
    ? ({ borderWidth: 1, borderStyle: "dashed", borderColor: color } as const)
    : { backgroundColor: color };
  // The label grows and so pushes the value to the end of the row. The value goes through
  // `hasContent`, as in `MetricValue`, so that a 0 is shown.
  return (
    <View style={styles.metricRow}>
      <View aria-hidden style={[styles.legendMark, mark]} />
      <DisplayText role="secondary" grow>
        {label}
      </DisplayText>
      {hasContent(value) && <DisplayText role="secondary">{value}</DisplayText>}
    </View>
  );
}

/**
 * The bar of a row with a mark has a fixed left margin of 32, so check `underLabel` when this size
 * changes.
 */
const LEADING_SIZE = 22;

export interface RankedMetricRowProps {
  readonly label: string;
  /**
   * Shown as given. The length of the bar comes from `fraction` alone, so the caller has to keep
   * the two consistent.
   */
  readonly value: string | number;
  /** From 0 to 1. */
  readonly fraction: number;
  /** Renders the mark before the label, at the given size. */
  readonly leading?: (size: number) => ReactNode;
}

/**
 * Shows a line of text with a thin bar below it. `leading` is called during rendering and should
 * therefore have no side effects. The bar is indented whenever `leading` is passed, even if the
 * call returns nothing to show.
 */
export function RankedMetricRow({
  label,
  value,
  fraction,
  leading,
}: RankedMetricRowProps): ReactElement {
  const palette = useZodaTheme();
  // The bar is hidden from screen readers, since label and value already say the same in text. The
  // filled part is a child of the track, so its percentage width relates to the track and not to
  // the whole row.
  return (
    <View style={styles.ranked}>
      <View style={styles.metricRow}>
        {leading?.(LEADING_SIZE)}
        <DisplayText role="secondary" grow>
          {label}
        </DisplayText>
        <DisplayText role="secondary">{value}</DisplayText>
      </View>
      <View
        aria-hidden
        style={[
          styles.track,
          styles.rankedTrack,
          { backgroundColor: palette.panel },
          leading && styles.underLabel,
        ]}
      >
        <View
          style={[
            styles.rankedTrack,
            styles.track,
            { width: percent(fraction), backgroundColor: palette.success },
          ]}
        />
      </View>
    </View>
  );
}

/**
 * Created once, when the module loads. Colours of the theme are therefore missing here and are
 * added inline by the components.
 */
const styles = StyleSheet.create({
  tabular: { fontVariant: ["tabular-nums"] },
  // With `flex: 1`, the text would collapse to zero width on a phone in a content-sized legend.
  growing: { flexGrow: 1, flexShrink: 1, minWidth: 0 },
  section: { gap: SPACING.md, paddingVertical: SPACING.xl, borderBottomWidth: 1 },
  compactSection: { gap: SPACING.xs, paddingVertical: SPACING.xs },
  compactHeader: { gap: SPACING.xxs, paddingHorizontal: SPACING.sm },
  metric: { flexDirection: "row", flexWrap: "wrap", alignItems: "baseline", gap: SPACING.sm },
  // An empty metric is as high as a filled one.
  metricRoom: { minHeight: 40.5 },
  metricFigure: Typography.text(FONT_SIZES.display),
  chart: { height: CHART_HEIGHT, justifyContent: "flex-end" },
  plot: { height: PLOT_HEIGHT, flexDirection: "row", alignItems: "flex-end" },
  ghost: { gap: SPACING.xs, opacity: 0.13 },
  column: {
    flex: 1,
    minWidth: 0,
    borderTopLeftRadius: RADIUS.mark,
    borderTopRightRadius: RADIUS.mark,
  },
  chartMessage: { alignItems: "center", justifyContent: "center", gap: SPACING.xs },
  track: { borderRadius: RADIUS.mark, overflow: "hidden" },
  stackedTrack: { flexDirection: "row", height: 8 },
  segment: { height: "100%", flexShrink: 0 },
  legendMark: { width: 7, height: 7, borderRadius: RADIUS.mark },
  metricRow: { flexDirection: "row", alignItems: "center", gap: SPACING.sm },
  ranked: { gap: SPACING.sm },
  rankedTrack: { height: 3 },
  underLabel: { marginLeft: 32 },
});
