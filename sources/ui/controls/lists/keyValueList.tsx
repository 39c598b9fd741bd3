/*
 * Shows facts as labelled rows, statistics as tiles, and text in the shared surface styles. In
 * `KeyValueList` the label widths travel upwards: `MeasuredLabel` reports its width, the list
 * keeps the largest, and all rows get it back as their minimum, limited by the list's own measured
 * width. A first layout therefore leads to further renders before the columns line up. The tiles
 * and text blocks keep no state and just map their props to styles.
 */
import { type ReactElement, type ReactNode, useLayoutEffect, useState } from "react";
import { type AccessibilityRole, StyleSheet, Text, View } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { CARD_RADIUS } from "../../tokens/kitMetrics";
import { touchHeight } from "../../tokens/phoneDensity";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES, Typography } from "../../tokens/typeScale";
import { ControlPressable } from "../interaction";
import { useLaidOutWidth } from "../laidOutWidth";
import { isTextContent } from "../slotContent";
import type { PaletteColor } from "../styles/paletteColor";
import { surfaceStyles } from "../styles/surfaceStyles";
import { ControlIcon, ControlText, isActiveState } from "../text/controlText";
import { listKeys } from "./listKeys";

/**
 * Worked out once, on import, so the heights do not change while the app runs.
 */
const DENSITIES = {
  page: { fontSize: 14, minHeight: touchHeight(44), hasDividers: true },
  panel: { fontSize: 13, minHeight: touchHeight(32, 44), hasDividers: false },
} as const;

export interface KeyValueListRow {
  /** Distinguishes rows with the same label. */
  readonly key?: string;
  readonly label: string;
  readonly value?: ReactNode;
  readonly detail?: string;
  readonly mono?: boolean;
  /** Makes the row a button. */
  readonly onPress?: () => void;
  readonly accessibilityLabel?: string;
  readonly testID?: string;
}

export interface KeyValueListProps {
  readonly rows: readonly KeyValueListRow[];
  /** "panel" is compact and without lines between the rows. */
  readonly density?: keyof typeof DENSITIES;
  /** Lets the user select and copy the values. */
  readonly selectable?: boolean;
  readonly testID?: string;
}

/** A list of labels and values. All labels are as wide as the widest, up to half of the list. */
export function KeyValueList({
  rows,
  density = "page",
  selectable = false,
  testID,
}: KeyValueListProps): ReactElement {
  const palette = useZodaTheme();
  const { width, measured } = useLaidOutWidth();
  /** The widest label so far. It never shrinks, so that values do not shift when rows change. */
  const [widestLabel, setWidestLabel] = useState(0);
  const { hasDividers } = DENSITIES[density];
  // Built for all rows at once and read by index, because labels may repeat and a single row
  // cannot tell whether its label is unique.
  const keys = listKeys(rows.map((row) => row.key ?? row.label));
  // The same style is used for all rows that have a line. The others get `false`, which React
  // Native ignores.
  const divider = [styles.divider, { borderBottomColor: palette.border }];
  return (
    <View {...measured} testID={testID}>
      {rows.map((row, index) => {
        // Destructured so that the check on `onPress` below still holds inside the press callback.
        const { onPress, label, value } = row;
        // The line belongs between rows, so the last one has none.
        const frame = hasDividers && index < rows.length - 1 && divider;
        const body = (
          <KeyValueBody
            row={row}
            density={density}
            selectable={selectable}
            // Cap it here: `minWidth` overrides `maxWidth` and would push the values out of a
            // narrow list.
            labelWidth={Math.min(widestLabel, width / 2)}
            onLabelWidth={(laidOut) => setWidestLabel((widest) => Math.max(widest, laidOut))}
          />
        );
        if (!onPress) {
          return (
            <View key={keys[index]} testID={row.testID} style={frame}>
              {body}
            </View>
          );
        }
        // Just a string can be joined to the label as text. For a number or an element the name is
        // the label alone, so such a row may need an `accessibilityLabel`.
        const name = typeof value === "string" ? `${label}: ${value}` : label;
        // The press callback is called without the event. The highlight sits on an inner view, so
        // it can have rounded corners and extend sideways while the divider keeps the width of the
        // list.
        return (
          <ControlPressable
            key={keys[index]}
            role="button"
            aria-label={row.accessibilityLabel ?? name}
            onPress={() => onPress()}
            testID={row.testID}
            style={frame}
          >
            {(state) => (
              <View
                style={[
                  styles.pressable,
                  { backgroundColor: isActiveState(state) ? palette.surface3 : "transparent" },
                ]}
              >
                {body}
              </View>
            )}
          </ControlPressable>
        );
      })}
    </View>
  );
}

/**
 * Lays out one row for both the pressable and the plain form, so that they line up. `labelWidth`
 * comes from the list and `onLabelWidth` reports back to it.
 */
function KeyValueBody({
  row: { label, value, detail, mono = false, onPress },
  density,
  selectable,
  labelWidth,
  onLabelWidth,
}: {
  readonly row: KeyValueListRow;
  readonly density: keyof typeof DENSITIES;
  readonly selectable: boolean;
  readonly labelWidth: number;
  readonly onLabelWidth: (width: number) => void;
}): ReactElement {
  const palette = useZodaTheme();
  const { fontSize, minHeight } = DENSITIES[density];
  // A row with a detail has two lines and gets padding. A row without one gets the minimum height
  // of its density.
  return (
    <View style={[styles.row, detail ? styles.detailedRow : { minHeight }]}>
      <View style={[styles.labelColumn, { minWidth: labelWidth }]}>
        <MeasuredLabel onWidth={onLabelWidth}>
          <ControlText size={fontSize} color={palette.muted} numberOfLines={1}>
            {label}
          </ControlText>
        </MeasuredLabel>
      </View>
      <View style={styles.valueColumn}>
        {isTextContent(value) ? (
          <ControlText
            size={mono ? FONT_SIZES.sm : fontSize}
            color={palette.text}
            numberOfLines={1}
            selectable={selectable}
            style={[styles.value, mono && Typography.mono()]}
          >
            {value}
          </ControlText>
        ) : (
          value
        )}
        {detail ? (
          <ControlText size={12.5} color={palette.muted} numberOfLines={1}>
            {detail}
          </ControlText>
        ) : null}
      </View>
      {onPress && <ControlIcon name="chevron-right" size={14} />}
    </View>
  );
}

/**
 * Measures a label at its own width. It sits inside the column that receives the shared width, and
 * the column's `alignItems` keeps it from being stretched to that width. If it were stretched, it
 * would report the column and not the label.
 */
function MeasuredLabel({
  onWidth,
  children,
}: {
  readonly onWidth: (width: number) => void;
  readonly children: ReactNode;
}): ReactElement {
  const { width, measured } = useLaidOutWidth();
  // biome-ignore lint/correctness/useExhaustiveDependencies: report only when the width changes
  useLayoutEffect(() => onWidth(Math.ceil(width)), [width]);
  return (
    <View {...measured} style={styles.label}>
      {children}
    </View>
  );
}

/**
 * Maps tones to palette names. `satisfies` makes a name the palette lacks a type error, while the
 * exact keys remain available for the `tone` prop.
 */
const STAT_TONES = {
  neutral: "text",
  info: "info",
  success: "success",
  warn: "warn",
  danger: "danger",
} as const satisfies Record<string, PaletteColor>;

export interface StatTileProps {
  readonly label: string;
  readonly value: string | number;
  readonly detail?: string;
  readonly tone?: keyof typeof STAT_TONES;
  readonly testID?: string;
}

/** A card that shows a single statistic. */
export function StatTile({
  label,
  value,
  detail,
  tone = "neutral",
  testID,
}: StatTileProps): ReactElement {
  const palette = useZodaTheme();
  // The value is rendered without a check, so 0 is shown. Its test ID is derived from the tile's
  // and left out if the tile has none.
  return (
    <View testID={testID} style={[styles.tile, { backgroundColor: palette.card }]}>
      <Text numberOfLines={1} style={surfaceStyles.meta}>
        {label}
      </Text>
      <Text
        testID={testID && `${testID}-value`}
        numberOfLines={1}
        style={[surfaceStyles.metricValue, styles.figure, { color: palette[STAT_TONES[tone]] }]}
      >
        {value}
      </Text>
      {detail ? (
        <Text numberOfLines={2} style={surfaceStyles.meta}>
          {detail}
        </Text>
      ) : null}
    </View>
  );
}

export interface StatRowProps {
  readonly children?: ReactNode;
  readonly testID?: string;
}

/** A wrapping row of `StatTile`s. */
export function StatRow({ children, testID }: StatRowProps): ReactElement {
  // Tiles start at 140 wide and do not get narrower. One that no longer fits moves to the next
  // line, and the tiles on a line share the space that is left, so a single one fills it.
  return (
    <View testID={testID} style={styles.tiles}>
      {children}
    </View>
  );
}

export interface TextBlockProps {
  readonly children?: ReactNode;
  readonly variant?: "body" | "detail" | "sectionHeading";
  readonly muted?: boolean;
  readonly selectable?: boolean;
  readonly accessibilityLabel?: string;
  readonly accessibilityRole?: AccessibilityRole;
  readonly testID?: string;
}

/** Text in the styles of `surfaceStyles`. */
export function TextBlock({
  variant = "body",
  muted = false,
  accessibilityLabel,
  accessibilityRole,
  ...text
}: TextBlockProps): ReactElement {
  const palette = useZodaTheme();
  const isHeading = variant === "sectionHeading";
  // Any variant other than "detail" ends up here as body text. For a heading this value is not
  // used.
  const plain = variant === "detail" ? surfaceStyles.meta : surfaceStyles.text;
  // React Native calls the role "header", which becomes `heading` on the web. A role given by the
  // caller replaces it and also removes the level, which belongs to a heading, but the heading's
  // look stays. The muted colour comes last in the list, so it overrides the colour of the
  // variant.
  return (
    <Text
      {...text}
      accessibilityRole={accessibilityRole ?? (isHeading ? "header" : undefined)}
      aria-level={isHeading && !accessibilityRole ? 2 : undefined}
      aria-label={accessibilityLabel}
      style={[
        isHeading ? [surfaceStyles.heading, styles.sectionHeading] : plain,
        muted && { color: palette.muted },
      ]}
    />
  );
}

/**
 * The 50% limit on `labelColumn` holds for a label that is itself too wide. It does not limit the
 * shared `minWidth`, which the list caps separately.
 */
const styles = StyleSheet.create({
  divider: { borderBottomWidth: 1 },
  // The highlight extends beyond the text, which stays aligned with the other rows.
  pressable: {
    marginHorizontal: -SPACING.sm,
    paddingHorizontal: SPACING.sm,
    borderRadius: RADIUS.control,
  },
  row: { flexDirection: "row", alignItems: "center", gap: SPACING.xl },
  detailedRow: { paddingVertical: SPACING.sm },
  labelColumn: { flexShrink: 0, maxWidth: "50%", alignItems: "flex-start" },
  label: { maxWidth: "100%" },
  valueColumn: { flex: 1, minWidth: 0, alignItems: "flex-start" },
  value: { maxWidth: "100%", flexShrink: 1 },
  tile: {
    flexGrow: 1,
    flexShrink: 1,
    flexBasis: 140,
    minWidth: 140,
    gap: SPACING.xs,
    padding: SPACING.xl,
    borderRadius: CARD_RADIUS,
  },
  figure: { fontVariant: ["tabular-nums"] },
  tiles: { flexDirection: "row", flexWrap: "wrap", gap: SPACING.md },
  sectionHeading: { fontSize: 17, fontWeight: "600" },
});
