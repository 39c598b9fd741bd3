/** Ready-made cells for a data table. Its list form reads their `title` and `primary` props. */
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { FontWeights } from "../../tokens/typeScale";
import { StatusMark, type StatusMarkState } from "../feedback/statusMarks";
import { ControlIcon, ControlText, OnTitleLine } from "../text/controlText";

/**
 * The title cell uses this size twice, for the title and for the strut of `OnTitleLine`. Together
 * with the shared semi-bold weight, that puts the mark at the height of the title's own line and
 * not of the whole cell with its subtitle.
 */
const TITLE_SIZE = 14;
const MARK_SIZE = 19;

export interface TableTitleCellProps {
  readonly title: string;
  readonly subtitle?: string;
  readonly icon?: string;
  /** Shows this status mark instead of the icon. */
  readonly status?: StatusMarkState;
  /**
   * Has an effect only with `status`; an icon gets no label.
   */
  readonly statusLabel?: string;
}

export function TableTitleCell({
  title,
  subtitle,
  icon,
  status,
  statusLabel,
}: TableTitleCellProps): ReactElement {
  const palette = useZodaTheme();
  // A status wins over an icon. With neither, the title starts at the cell's edge, because an
  // absent child takes up no gap.
  const mark = status ? (
    <View style={styles.status}>
      <StatusMark state={status} label={statusLabel} />
    </View>
  ) : (
    icon && <ControlIcon name={icon} size={MARK_SIZE} color={palette.muted} />
  );
  // An empty icon name makes `mark` an empty string. The ternary turns that into null, since React
  // Native does not allow a bare string inside a `View`.
  return (
    <View style={styles.titleCell}>
      {mark ? (
        <OnTitleLine size={TITLE_SIZE} weight={FontWeights.semiBold}>
          {mark}
        </OnTitleLine>
      ) : null}
      <View style={styles.shrinking}>
        <ControlText
          size={TITLE_SIZE}
          color={palette.text}
          numberOfLines={1}
          style={{ fontWeight: FontWeights.semiBold }}
        >
          {title}
        </ControlText>
        <CellNote>{subtitle}</CellNote>
      </View>
    </View>
  );
}

export interface TableTimeCellProps {
  readonly primary: string;
  readonly secondary?: string;
  readonly align?: "start" | "end";
}

export function TableTimeCell({
  primary,
  secondary,
  align = "start",
}: TableTimeCellProps): ReactElement {
  const palette = useZodaTheme();
  // Both alignments are needed: `alignItems` moves the two lines as boxes, and `textAlign` moves
  // the text within the first.
  const isAtEnd = align === "end";
  return (
    <View style={{ alignItems: isAtEnd ? "flex-end" : "flex-start" }}>
      <ControlText
        size={TITLE_SIZE}
        color={palette.text}
        numberOfLines={1}
        style={{ textAlign: isAtEnd ? "right" : "left", fontVariant: ["tabular-nums"] }}
      >
        {primary}
      </ControlText>
      <CellNote>{secondary}</CellNote>
    </View>
  );
}

/** The quiet second line of a cell. */
function CellNote({ children }: { readonly children: string | undefined }): ReactElement | null {
  // The hook runs before the early return, so the order of hooks stays the same when a note
  // appears or goes away.
  const { muted } = useZodaTheme();
  // An empty string counts as no note, so it leaves no blank second line.
  if (!children) return null;
  return (
    <ControlText size={12.5} color={muted} numberOfLines={1}>
      {children}
    </ControlText>
  );
}

/** The mark of a row that can be pressed. */
export function TableChevron(): ReactElement {
  return <ControlIcon name="chevron-right" />;
}

/**
 * A flex child does not shrink below its content by default in a browser. `minWidth: 0` permits
 * it, so that a long title is cut off at one line.
 */
const styles = StyleSheet.create({
  shrinking: { flexShrink: 1, minWidth: 0 },
  titleCell: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: 14,
    flexShrink: 1,
    maxWidth: "100%",
  },
  status: { width: MARK_SIZE, alignItems: "center" },
});
