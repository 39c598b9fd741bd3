/*
 * Renders a table of preformatted values: a head with a small bar chart per day, groups of rows,
 * and a footer of totals. Head, rows and footer each walk the same list of days and share their
 * cell widths, which is what keeps the columns aligned without a table element. A measured width
 * below the minimum puts the table into a horizontal scroll view, while the week bar stays outside
 * it. The grid does no sums and no date handling; week changes go to the caller's callbacks.
 */
import { clamp } from "@zanvo/zoda/lib/numbers";
import type { ReactElement, ReactNode } from "react";
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { ControlButton, ControlIconButton } from "../../controls/buttons/buttons";
import { Slot } from "../../controls/slot";
import { UnifiedLookScope } from "../../controls/styles/controlScopes";
import { ControlText } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";
import { useMeasuredWidth } from "../measuredWidth";

/**
 * With seven days, 7 * 72 for the days and 88 for the total leave 228 for the title at this width.
 */
export const TIMESHEET_MIN_WIDTH = 820;
/**
 * Serves as both the height of the bars' box and the height of a full bar, so a fraction of 1
 * fills the box exactly.
 */
const BAR_AREA_HEIGHT = 34;
/**
 * Used left of the titles and group headings and right of the totals, because the table itself has
 * no horizontal padding.
 */
const EDGE_INSET = 20;
/** A no-break space in place of an empty total, so that the day stays level with the others. */
const KEEPS_LINE_HEIGHT = "\u00A0";

export interface TimesheetDay {
  readonly id: string;
  readonly label: string;
  readonly total: string;
  /** Bar heights, as fractions from 0 to 1. */
  readonly own: number;
  /**
   * Undefined draws no second bar and leaves the first one centred alone. A value of 0 still
   * renders a bar of no height, which takes up its width.
   */
  readonly agents?: number;
  readonly today?: boolean;
}

export interface TimesheetRow {
  readonly id: string;
  readonly title: string;
  readonly leading?: ReactNode;
  readonly badge?: ReactNode;
  /** One per day, by position. */
  readonly cells: readonly string[];
  readonly total: string;
}

export interface TimesheetGroup {
  readonly id: string;
  readonly name: string;
  /**
   * Left out of the heading when undefined or empty.
   */
  readonly total?: string;
  readonly note?: string;
  readonly rows: readonly TimesheetRow[];
}

/**
 * The cells follow the same rule as a row's: they are matched to the days by position.
 */
export interface TimesheetFooter extends Pick<TimesheetRow, "cells" | "total"> {
  readonly label: string;
}

export interface TimesheetWeek {
  readonly label: string;
  readonly onPrevious: () => void;
  readonly onNext: () => void;
  /**
   * Without it the "This week" button isn't rendered, which suits a caller already showing the
   * current week.
   */
  readonly onCurrent?: () => void;
  readonly trailing?: ReactNode;
}

export interface TimesheetGridProps {
  readonly days: readonly TimesheetDay[];
  readonly groups: readonly TimesheetGroup[];
  readonly footer: TimesheetFooter;
  readonly week?: TimesheetWeek;
  readonly labelHeader?: string;
  readonly testID?: string;
}

/**
 * `days` must be the same list, in the same order, for every part, since cells carry no day id.
 */
interface TablePartProps {
  readonly days: readonly TimesheetDay[];
  readonly testID: string;
}

/** A week of logged time. All values arrive formatted. A narrow grid scrolls sideways. */
export function TimesheetGrid({
  days,
  groups,
  footer,
  week,
  labelHeader = "Ticket or project",
  testID = "timesheet",
}: TimesheetGridProps): ReactElement {
  const { panel, line, muted } = useZodaTheme();
  // Doesn't fall back to the window's width, so the width is undefined before the first layout.
  const { width, measured } = useMeasuredWidth();
  // An unmeasured grid counts as wide enough and starts out without scrolling. Afterwards 819
  // scrolls and 820 doesn't.
  const scrolls = width !== undefined && width < TIMESHEET_MIN_WIDTH;
  // Inside a horizontal scroll view the content sets its own width, so a percentage would have no
  // firm base there and the minimum is given as a number. Crossing the limit changes the table's
  // parent, which mounts the table anew.
  const table = (
    <View
      style={[
        styles.table,
        { width: scrolls ? TIMESHEET_MIN_WIDTH : "100%", backgroundColor: panel },
      ]}
    >
      <HeadRow days={days} label={labelHeader} testID={testID} />
      {groups.map((group) => (
        <Group key={group.id} group={group} days={days} testID={testID} />
      ))}
      <View testID={`${testID}-footer`} style={[styles.footer, { borderTopColor: line }]}>
        <View style={styles.titleCell}>
          <ControlText size={13.5} color={muted}>
            {footer.label}
          </ControlText>
        </View>
        <ValueCells isFooter days={days} cells={footer.cells} total={footer.total} />
      </View>
    </View>
  );
  // Head and footer are part of the scrolled table, so they move sideways together with the cells
  // they describe.
  return (
    <UnifiedLookScope>
      <View {...measured} testID={testID} style={styles.grid}>
        {week && <WeekBar {...week} testID={`${testID}-week`} />}
        {scrolls ? <ScrollView horizontal>{table}</ScrollView> : table}
      </View>
    </UnifiedLookScope>
  );
}

/**
 * Knows nothing of dates: the label and the meaning of each step come from the caller. An
 * automatic left margin moves `trailing` to the far end of the bar.
 */
function WeekBar({
  label,
  onPrevious,
  onNext,
  onCurrent,
  trailing,
  testID,
}: TimesheetWeek & { readonly testID: string }): ReactElement {
  const { text } = useZodaTheme();
  const look = { variant: "ghost", size: "sm" } as const;
  return (
    <View testID={testID} style={styles.weekBar}>
      <Slot>
        <ControlIconButton
          {...look}
          icon="chevron-left"
          accessibilityLabel="Previous week"
          title="Previous week"
          onPress={onPrevious}
        />
      </Slot>
      <ControlText size={14} color={text} style={[boxStyles.semiBold, boxStyles.shrink]}>
        {label}
      </ControlText>
      <Slot>
        <ControlIconButton
          {...look}
          icon="chevron-right"
          accessibilityLabel="Next week"
          title="Next week"
          onPress={onNext}
        />
      </Slot>
      {onCurrent && (
        <Slot>
          <ControlButton {...look} label="This week" onPress={onCurrent} />
        </Slot>
      )}
      {trailing ? <View style={styles.trailing}>{trailing}</View> : null}
    </View>
  );
}

function HeadRow({
  days,
  label,
  testID,
}: TablePartProps & { readonly label: string }): ReactElement {
  const { line, text, muted, textFaint, accent, surface3 } = useZodaTheme();
  // `|| 0` turns NaN into 0 before clamping, so an average over no data can't produce an invalid
  // height. The result is rounded to a whole pixel: 0.73 * 34 = 24.82 becomes 25.
  const bar = (fraction: number, backgroundColor: string): StyleProp<ViewStyle> => [
    styles.bar,
    { height: Math.round(clamp(fraction || 0, 0, 1) * BAR_AREA_HEIGHT), backgroundColor },
  ];
  // Cells align at the bottom, so the day labels share a line whatever stands above them. The bars
  // are hidden from assistive technology, which still gets each day's label and total as text.
  return (
    <View
      testID={`${testID}-head`}
      role="heading"
      aria-level={3}
      style={[styles.head, { borderBottomColor: line }]}
    >
      <View style={styles.titleCell}>
        <ControlText size={12} color={muted}>
          {label}
        </ControlText>
      </View>
      {days.map((day) => (
        <View key={day.id} testID={`${testID}-day-${day.id}`} style={styles.dayCell}>
          <View aria-hidden style={styles.bars}>
            <View
              testID={`${testID}-bar-${day.id}`}
              style={bar(day.own, day.today ? accent : muted)}
            />
            {day.agents !== undefined && (
              <View testID={`${testID}-agents-${day.id}`} style={bar(day.agents, surface3)} />
            )}
          </View>
          <ControlText
            size={12}
            color={day.today ? text : muted}
            style={day.today && boxStyles.semiBold}
          >
            {day.label}
          </ControlText>
          <ControlText size={11.5} color={textFaint} style={boxStyles.mono}>
            {day.total || KEEPS_LINE_HEIGHT}
          </ControlText>
        </View>
      ))}
      <ControlText size={12} color={muted} style={styles.total}>
        Total
      </ControlText>
    </View>
  );
}

/**
 * Adds a heading above its rows and otherwise relies on `ValueCells`, as the footer does, so both
 * stay in step with the head. Only the title shrinks and is cut to one line; the value columns
 * keep their width.
 */
function Group({
  group,
  days,
  testID,
}: TablePartProps & { readonly group: TimesheetGroup }): ReactElement {
  const { text, muted, textFaint } = useZodaTheme();
  return (
    <View testID={`${testID}-group-${group.id}`}>
      <View style={styles.groupHeading}>
        <ControlText size={12} color={muted}>
          {group.name}
        </ControlText>
        {group.total ? (
          <ControlText size={12} color={textFaint}>
            {group.total}
          </ControlText>
        ) : null}
        {group.note ? (
          <ControlText size={12} color={textFaint}>
            {group.note}
          </ControlText>
        ) : null}
      </View>
      {group.rows.map((row) => (
        <View key={row.id} testID={`${testID}-row-${row.id}`} style={styles.row}>
          <View style={styles.titleCell}>
            <Slot>{row.leading}</Slot>
            <ControlText size={13.5} color={text} numberOfLines={1} style={boxStyles.shrink}>
              {row.title}
            </ControlText>
            <Slot>{row.badge}</Slot>
          </View>
          <ValueCells days={days} cells={row.cells} total={row.total} />
        </View>
      ))}
    </View>
  );
}

/**
 * Returns a fragment, so the cells become direct children of the calling row and take part in its
 * flex layout. It walks the days rather than the cells: a missing cell leaves an empty box that
 * holds its column, and surplus cells are dropped.
 */
function ValueCells({
  days,
  cells,
  total,
  isFooter = false,
}: Pick<TimesheetRow, "cells" | "total"> & {
  readonly days: readonly TimesheetDay[];
  /**
   * The footer emphasises its total and goes without the tint of today's column.
   */
  readonly isFooter?: boolean;
}): ReactElement {
  const { text, hoverSoft } = useZodaTheme();
  return (
    <>
      {days.map((day, index) => (
        <View
          key={day.id}
          style={[
            styles.dayCell,
            styles.valueCell,
            day.today && !isFooter && { backgroundColor: hoverSoft },
          ]}
        >
          <ControlText size={13} style={boxStyles.mono}>
            {cells[index]}
          </ControlText>
        </View>
      ))}
      <ControlText
        size={13}
        color={text}
        style={[styles.total, boxStyles.mono, isFooter && boxStyles.semiBold]}
      >
        {total}
      </ControlText>
    </>
  );
}

/**
 * `dayCell` and `total` have fixed widths and `titleCell` takes the rest, in the head, rows and
 * footer alike. Changing a width for one of them alone would break the columns. `valueCell`
 * stretches over the row's height, so today's tint forms a continuous band within a group.
 */
const styles = StyleSheet.create({
  grid: { gap: 14 },
  weekBar: centredRow(SPACING.s),
  trailing: { marginLeft: "auto" },
  table: { borderRadius: RADIUS.card, paddingTop: SPACING.xs, paddingBottom: SPACING.s },
  head: {
    flexDirection: "row",
    alignItems: "flex-end",
    paddingBottom: SPACING.s,
    borderBottomWidth: 1,
  },
  groupHeading: {
    ...centredRow(SPACING.sm),
    height: 36,
    marginTop: SPACING.s,
    paddingHorizontal: EDGE_INSET,
  },
  row: { ...centredRow(0), height: 40 },
  footer: { ...centredRow(0), height: 44, marginTop: SPACING.s, borderTopWidth: 1 },
  titleCell: { ...centredRow(SPACING.m), flex: 1, minWidth: 0, paddingLeft: EDGE_INSET },
  dayCell: { width: 72, alignItems: "center", gap: SPACING.xxs },
  valueCell: { alignSelf: "stretch", justifyContent: "center" },
  total: { width: 88, paddingRight: EDGE_INSET, textAlign: "right" },
  bars: { flexDirection: "row", alignItems: "flex-end", gap: SPACING.xxs, height: BAR_AREA_HEIGHT },
  bar: { width: 7, borderRadius: RADIUS.mark },
});
