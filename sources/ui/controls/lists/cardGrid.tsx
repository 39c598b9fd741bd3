/** Building blocks for pages of cards and rows. */
import { lookUp } from "@zanvo/zoda/lib/records";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { Children, isValidElement, type ReactElement, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { mixHex } from "../../tokens/colorMix";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { FONT_SIZES } from "../../tokens/typeScale";
import { StatusMark, type StatusMarkState } from "../feedback/statusMarks";
import { useLaidOutWidth } from "../laidOutWidth";
import { Slot } from "../slot";
import { hasContent } from "../slotContent";
import { ControlIcon, ControlText } from "../text/controlText";
import { DESKTOP_FOOTER_CONTROL_ROW_HEIGHT } from "./desktopFooterRow";

/**
 * Used both in the width arithmetic and as the `gap` of `styles.grid`. If the two differed, the
 * cells would no longer fill the row or would wrap too early.
 */
export const CARD_GRID_GAP = 16;
export const CARD_GRID_MIN_COLUMN = 300;

/**
 * Counts the columns of at least `minColumn` that fit into `width`. There is one gap fewer than
 * there are columns, so adding a gap to the width lets each column be counted together with a gap.
 * With the defaults, 1000 gives 1016 / 316 = 3.2, hence 3 columns. A width below `minColumn` still
 * gives one column, which is then narrower than the minimum.
 */
export function cardGridColumns(
  width: number,
  minColumn: number = CARD_GRID_MIN_COLUMN,
  gap: number = CARD_GRID_GAP,
): number {
  return Math.max(1, Math.floor((width + gap) / (minColumn + gap)));
}

export interface CardGridProps {
  readonly children?: ReactNode;
  readonly minColumn?: number;
  readonly testID?: string;
}

/** Lays cards out in as many equal columns as there is room for. */
export function CardGrid({ children, minColumn, testID }: CardGridProps): ReactElement {
  const window = useWindowSize();
  const laidOut = useLaidOutWidth();
  // Until the view is measured its width is 0, and the window's width stands in for it.
  const width = laidOut.width || window.width;
  const columns = cardGridColumns(width, minColumn);
  // Rounded down so that the cells and gaps together do not exceed the row. At 1000 with 3
  // columns, (1000 - 32) / 3 gives 322, and 3 * 322 + 32 = 998 fits.
  const cellWidth = Math.floor((width - CARD_GRID_GAP * (columns - 1)) / columns);
  // The outer view is the one measured, because the inner one is a pixel wider through its
  // negative margin. `Children.toArray` drops empty children, so they leave no blank cell, and
  // gives elements keys that stay unique. Text has no key and uses its index. A fragment counts as
  // one child and so fills a single cell.
  return (
    <View {...laidOut.measured} style={styles.shrinking}>
      <View testID={testID} style={styles.grid}>
        {Children.toArray(children).map((child, index) => (
          <View key={isValidElement(child) ? child.key : index} style={{ width: cellWidth }}>
            {child}
          </View>
        ))}
      </View>
    </View>
  );
}

export const RUN_BAR_SLOTS = 14;
/**
 * Also the height of the whole row in `styles.runs`, so a full bar fills it and a shorter one
 * stands on its lower edge.
 */
const FULL_BAR = 20;
const DONE_BAR = 14;

/** The word for each state in the accessible summary. */
const RUN_WORDS = {
  done: "done",
  failed: "failed",
  running: "running",
  "needs-you": "need you",
} as const;

/**
 * `string & {}` accepts any other string while editors still suggest the known states. Code that
 * handles a state must therefore expect unknown ones.
 */
export type RunState = keyof typeof RUN_WORDS | (string & {});

export interface RunBarsProps {
  /** Oldest first. */
  readonly runs: readonly RunState[];
  /** How many of the latest runs are shown. */
  readonly slots?: number;
  readonly caption?: string;
  readonly testID?: string;
}

/** How the latest runs ended, one bar each. */
export function RunBars({
  runs,
  slots = RUN_BAR_SLOTS,
  caption,
  testID = "run-bars",
}: RunBarsProps): ReactElement {
  const palette = useZodaTheme();
  // Takes the last `slots` runs. The start is kept from going negative, because `slice` would
  // count it from the end: 10 runs in 14 slots would give `slice(-4)` and show just 4 of them.
  // With 0 or fewer slots the start is at or past the end, so nothing is shown.
  const shown = runs.slice(Math.max(0, runs.length - slots));
  const colors: Readonly<Record<string, string>> = {
    done: mixHex(palette.success, palette.card, 0.45),
    failed: palette.danger,
    running: palette.running,
    "needs-you": palette.accent,
  };
  // The bars form one image whose label sums them up, and the caption stays outside it as text of
  // its own. A state other than `done`, known or not, gets a full-height bar.
  return (
    <View testID={testID} style={styles.runs}>
      <View accessible role="img" aria-label={describeRuns(shown)} style={styles.bars}>
        {shown.map((state, index) => (
          <View
            // biome-ignore lint/suspicious/noArrayIndexKey: bars are positional
            key={index}
            testID={`${testID}-${state}`}
            style={[
              styles.bar,
              {
                height: state === "done" ? DONE_BAR : FULL_BAR,
                backgroundColor: lookUp(colors, state),
              },
            ]}
          />
        ))}
      </View>
      {caption ? (
        <View style={styles.caption}>
          <ControlText size={FONT_SIZES.sm} color={palette.textFaint} numberOfLines={1}>
            {caption}
          </ControlText>
        </View>
      ) : null}
    </View>
  );
}

/**
 * Counts the runs by state, in the order of `RUN_WORDS` and not of the runs, and leaves out states
 * that do not occur. Unknown states are part of the total but have no count of their own: `done`
 * and `queued` give "Last 2 runs: 1 done".
 */
function describeRuns(runs: readonly RunState[]): string {
  if (runs.length === 0) return "No runs";
  const counts = Object.entries(RUN_WORDS).flatMap(([state, word]) => {
    const count = runs.filter((run) => run === state).length;
    return count > 0 ? [`${count} ${word}`] : [];
  });
  return `Last ${runs.length} runs: ${counts.join(", ")}`;
}

export interface CardStatusLineProps {
  readonly state: StatusMarkState;
  readonly label: string;
  readonly trailing?: ReactNode;
  readonly testID?: string;
}

/** A status line at the bottom of a card. */
export function CardStatusLine({
  state,
  label,
  trailing,
  testID,
}: CardStatusLineProps): ReactElement {
  const palette = useZodaTheme();
  // The label takes the free width and is cut off when it is too long, while the trailing part
  // keeps its size. That part's view is left out when empty, since it would still add a gap.
  return (
    <View testID={testID} style={[styles.statusLine, { borderTopColor: palette.surface2 }]}>
      <StatusMark state={state} />
      <View style={styles.freeWidth}>
        <ControlText size={FONT_SIZES.body} numberOfLines={1}>
          {label}
        </ControlText>
      </View>
      {hasContent(trailing) && <View style={styles.statusTrailing}>{trailing}</View>}
    </View>
  );
}

export interface MediaRowProps {
  readonly leading?: ReactNode;
  /** Used if there is no `leading`. */
  readonly icon?: string;
  readonly children?: ReactNode;
  readonly trailing?: ReactNode;
  readonly align?: "center" | "start";
}

/** A row with a leading mark, a body and trailing content. */
export function MediaRow({
  leading,
  icon,
  children,
  trailing,
  align = "center",
}: MediaRowProps): ReactElement {
  // `leading` wins over `icon` if both are given. The body may shrink below the width of its
  // content, so long text does not push the trailing part out.
  return (
    <View style={[styles.media, { alignItems: align === "start" ? "flex-start" : "center" }]}>
      {hasContent(leading) ? leading : icon ? <ControlIcon name={icon} /> : null}
      <View style={[styles.freeWidth, { gap: SPACING.xs }]}>{children}</View>
      <Slot>{trailing}</Slot>
    </View>
  );
}

const IDENTITY_SIZES = { compact: 22, standard: 32, large: 44 } as const;

export interface IdentityMarkProps {
  readonly size?: keyof typeof IDENTITY_SIZES;
  /** Renders the mark at the given size. */
  readonly children: (size: number) => ReactNode;
}

/** Renders an avatar or icon at one of the standard sizes. */
export function IdentityMark({ size = "standard", children }: IdentityMarkProps): ReactNode {
  return children(IDENTITY_SIZES[size]);
}

/**
 * Has a fixed width even without children, so rows with and without a marker line up.
 */
export function RowMarkerSlot({ children }: { readonly children?: ReactNode }): ReactElement {
  return <View style={styles.marker}>{children}</View>;
}

export interface PanelFooterProps {
  readonly leading?: ReactNode;
  readonly trailing?: ReactNode;
  /** Keeps the footer at the end of a column that has room to spare. */
  readonly pinnedToBottom?: boolean;
}

/** In a narrower window the footer's two parts are stacked. */
const NARROW_WINDOW = 720;

export function PanelFooter({
  leading,
  trailing,
  pinnedToBottom = false,
}: PanelFooterProps): ReactElement {
  const palette = useZodaTheme();
  // Depends on the window and not on the panel: at 719 the parts are stacked, at 720 they share a
  // row.
  const isNarrow = useWindowSize().width < NARROW_WINDOW;
  // The leading part takes the free space just in the wide layout, where that pushes the trailing
  // part to the right. In the stacked layout the same style would act on its height.
  return (
    <View
      style={[
        styles.footer,
        isNarrow ? styles.narrowFooter : styles.wideFooter,
        { borderTopColor: palette.line, backgroundColor: palette.background },
        pinnedToBottom && { marginTop: "auto" },
      ]}
    >
      <View style={[styles.footerLeading, !isNarrow && styles.freeWidth]}>{leading}</View>
      {hasContent(trailing) && <View style={styles.footerTrailing}>{trailing}</View>}
    </View>
  );
}

const styles = StyleSheet.create({
  freeWidth: { flex: 1, minWidth: 0 },
  shrinking: { minWidth: 0 },
  // Reported widths are rounded, sometimes up. Without a spare pixel the last column would wrap.
  grid: { flexDirection: "row", flexWrap: "wrap", gap: CARD_GRID_GAP, marginRight: -1 },
  runs: {
    flexDirection: "row",
    alignItems: "flex-end",
    gap: SPACING.sm,
    height: FULL_BAR,
    minWidth: 0,
  },
  bars: { flexDirection: "row", alignItems: "flex-end", flexShrink: 0, gap: 3 },
  bar: { width: 6, borderRadius: RADIUS.mark },
  caption: { flex: 1, minWidth: 0, alignItems: "flex-end" },
  statusLine: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    minWidth: 0,
    paddingTop: SPACING.md,
    borderTopWidth: 1,
  },
  statusTrailing: { flexDirection: "row", alignItems: "center", flexShrink: 0, gap: SPACING.sm },
  media: { flexDirection: "row", gap: SPACING.xl, minWidth: 0 },
  marker: { width: 16, alignItems: "center", justifyContent: "center" },
  footer: {
    minHeight: DESKTOP_FOOTER_CONTROL_ROW_HEIGHT,
    justifyContent: "space-between",
    borderTopWidth: 1,
  },
  narrowFooter: { gap: SPACING.xs, paddingVertical: SPACING.s },
  wideFooter: { flexDirection: "row", alignItems: "center", gap: SPACING.md },
  footerLeading: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: SPACING.xl },
  // Buttons set their own `alignSelf`, so right-align them along a row's main axis instead.
  footerTrailing: { flexDirection: "row", justifyContent: "flex-end", minWidth: 0 },
});
