/*
 * Draws days as equal columns over a shared vertical scale of hours, with day names and all-day
 * bands fixed above the part that scrolls. The range of hours is derived from all events first,
 * and the resulting scale is handed to every column, so that rules, labels, events and the current
 * time agree. Each column then selects its own events and has them divided into lanes. Selection
 * and opening belong to the caller; the grid passes ids back and keeps no selection itself.
 */
import { lookUp } from "@zanvo/zoda/lib/records";
import type { ReactElement, ReactNode } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { ControlText } from "../../controls/text/controlText";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { RADIUS, SPACING } from "../../tokens/spacingTokens";
import { boxStyles, centredRow } from "../boxStyles";
import { useLayoutWidth } from "../measuredWidth";
import { type CalendarEvent, CalendarEventBlock } from "./calendarEventBlock";
import {
  type CalendarHours,
  calendarHours,
  calendarLanes,
  calendarTimeText,
} from "./calendarLayout";

/**
 * The default of 8 to 19 hours thus makes a body 11 * 56 = 616 high.
 */
export const CALENDAR_HOUR_HEIGHT = 56;
/** Below this width per day, a day's name goes under its date. */
export const CALENDAR_STACKED_DAY_WIDTH = 80;

/**
 * The header's padding, the band labels and the hour labels all use this width. They must change
 * together, or the day names no longer stand over their columns.
 */
const GUTTER_WIDTH = 56;
const LEFT_INSET = 12;

export interface CalendarDay {
  /**
   * Joins the data: an event's `dayId` and the keys of a band's `cells` refer to it.
   */
  readonly id: string;
  readonly date: string;
  readonly name: string;
  readonly today?: boolean;
}

/** A row of all-day content under the day names. */
export interface CalendarBand {
  /**
   * Each day gets a cell in the band even without content, so that later cells stay under their
   * own day.
   */
  readonly id: string;
  readonly label: string;
  /** By day id. */
  readonly cells: Readonly<Record<string, ReactNode>>;
}

export interface CalendarGridProps {
  readonly days: readonly CalendarDay[];
  readonly events: readonly CalendarEvent[];
  readonly bands?: readonly CalendarBand[];
  readonly selectedId?: string;
  readonly onOpen?: (eventId: string) => void;
  /** The current time in hours, marked in today's column. */
  readonly now?: number;
  /**
   * The hours asked for are a minimum range, not a crop: an event at 6.5 moves the first hour to 6
   * even when 8 is given.
   */
  readonly startHour?: number;
  readonly endHour?: number;
  readonly hourHeight?: number;
  readonly testID?: string;
}

/**
 * `last` is the closing edge and has no entry in `hours`.
 */
interface HourScale extends CalendarHours {
  readonly hours: readonly number[];
  readonly hourHeight: number;
  topOf(hour: number): number;
}

/** A day or week calendar: a fixed header above scrolling hours. */
export function CalendarGrid(grid: CalendarGridProps): ReactElement {
  const { days, bands = [], hourHeight = CALENDAR_HOUR_HEIGHT, testID = "calendar-grid" } = grid;
  const { line, textFaint } = useZodaTheme();
  const { width, measured } = useLayoutWidth();
  // Uses the width left for the days. Seven days in 628 give (628 - 12 - 56) / 7 = 80 and stay
  // unstacked, while 627 falls just below and stacks. The lower bound of 1 avoids dividing by zero
  // when there are no days.
  const isStacked =
    (width - LEFT_INSET - GUTTER_WIDTH) / Math.max(1, days.length) < CALENDAR_STACKED_DAY_WIDTH;
  // Taken from the events of the whole grid rather than per day, because the gutter has one set of
  // labels for all columns.
  const { first, last } = calendarHours(grid.events, grid.startHour, grid.endHour);
  // From 8 to 19 this yields 11 entries, 8 to 18, so the bottom edge has neither a label nor a
  // rule.
  const hours = Array.from({ length: last - first }, (_, index) => first + index);
  const scale: HourScale = {
    first,
    last,
    hours,
    hourHeight,
    // Linear in fractional hours: with `first` at 8 and 56 per hour, 9.5 lies at 84. Applied to
    // `last`, it gives the height of the body.
    topOf: (hour) => (hour - first) * hourHeight,
  };
  return (
    <View {...measured} testID={testID} style={[boxStyles.fill, styles.grid]}>
      <View style={[styles.header, { borderBottomColor: line }]}>
        {days.map((day) => (
          <DayHeader
            key={day.id}
            day={day}
            isStacked={isStacked}
            testID={`${testID}-day-${day.id}`}
          />
        ))}
      </View>
      {bands.map((band) => (
        <View
          key={band.id}
          testID={`${testID}-band-${band.id}`}
          style={[styles.band, { borderBottomColor: line }]}
        >
          <ControlText size={11.5} color={textFaint} style={styles.gutterText}>
            {band.label}
          </ControlText>
          {days.map(({ id }) => (
            <View key={id} style={boxStyles.fill}>
              <View style={styles.bandCell}>{lookUp(band.cells, id)}</View>
            </View>
          ))}
        </View>
      ))}
      <ScrollView
        testID={`${testID}-hours`}
        style={boxStyles.fill}
        contentContainerStyle={styles.hoursContent}
      >
        <View style={[styles.body, { height: scale.topOf(last) }]}>
          <View style={styles.gutter}>
            {hours.map((hour) => (
              <ControlText
                key={hour}
                size={11.5}
                color={textFaint}
                style={[styles.gutterText, styles.hourLabel, { top: scale.topOf(hour) - 8 }]}
              >
                {calendarTimeText(hour)}
              </ControlText>
            ))}
          </View>
          {days.map((day) => (
            <DayColumn key={day.id} day={day} grid={grid} scale={scale} testID={testID} />
          ))}
        </View>
      </ScrollView>
    </View>
  );
}

function DayHeader({
  day,
  isStacked,
  testID,
}: {
  readonly day: CalendarDay;
  readonly isStacked: boolean;
  /**
   * Already the complete id for this header, unlike the one `DayColumn` receives.
   */
  readonly testID: string;
}): ReactElement {
  const { text, muted, accent, onAccent } = useZodaTheme();
  return (
    <View testID={testID} style={[boxStyles.fill, isStacked ? styles.stackedDay : styles.day]}>
      <View
        style={
          day.today && [
            styles.todayPill,
            { backgroundColor: accent, paddingHorizontal: isStacked ? 4 : 7 },
          ]
        }
      >
        <ControlText
          size={isStacked ? 16 : 20}
          color={day.today ? onAccent : text}
          style={boxStyles.semiBold}
        >
          {day.date}
        </ControlText>
      </View>
      <ControlText
        size={isStacked ? 11.5 : 13}
        color={day.today ? text : muted}
        numberOfLines={1}
        style={boxStyles.shrink}
      >
        {day.name}
      </ControlText>
    </View>
  );
}

/**
 * Everything in a column is absolutely positioned, so its height comes from the body row and not
 * from its events.
 */
function DayColumn({
  day,
  grid,
  scale,
  testID,
}: {
  readonly day: CalendarDay;
  readonly grid: CalendarGridProps;
  readonly scale: HourScale;
  /**
   * The grid's own id; the column, its events and the time marker append their suffixes to it.
   */
  readonly testID: string;
}): ReactElement {
  const { line, accent } = useZodaTheme();
  // Filtering comes before the lanes are assigned. Otherwise events at the same hour on different
  // days would count as overlapping and be narrowed.
  const events = grid.events.filter(({ dayId }) => dayId === day.id);
  const slots = calendarLanes(events);
  const { now } = grid;
  // Later siblings paint over earlier ones: hour rules, then events, then the current time. Rules
  // and marker ignore pointer events, so a marker crossing an event doesn't block its press. The
  // marker needs today's column and a time within the displayed range, both edges included;
  // comparing with undefined lets 0, midnight, through.
  return (
    <View
      testID={`${testID}-column-${day.id}`}
      style={[boxStyles.fill, styles.column, { borderLeftColor: line }]}
    >
      {scale.hours.map((hour) => (
        <View
          key={hour}
          aria-hidden
          style={[styles.rule, { top: scale.topOf(hour), backgroundColor: line }]}
        />
      ))}
      {events.map((event) => (
        <CalendarEventBlock
          key={event.id}
          event={event}
          slot={slots.get(event.id)}
          top={scale.topOf(event.start)}
          hourHeight={scale.hourHeight}
          selected={event.id === grid.selectedId}
          isOnlyDay={grid.days.length === 1}
          onOpen={grid.onOpen}
          testID={testID}
        />
      ))}
      {day.today && now !== undefined && now >= scale.first && now <= scale.last && (
        <View
          aria-hidden
          testID={`${testID}-now`}
          style={[styles.rule, styles.now, { top: scale.topOf(now), backgroundColor: accent }]}
        >
          <View style={[styles.nowDot, { backgroundColor: accent }]} />
        </View>
      )}
    </View>
  );
}

/**
 * The flexible day cells share what the gutter leaves in the header, bands and body alike, which
 * keeps the three aligned. The dot of the time marker extends 4 to the left of its column, over
 * the border.
 */
const styles = StyleSheet.create({
  grid: { paddingLeft: LEFT_INSET },
  header: {
    flexDirection: "row",
    alignItems: "flex-end",
    height: 64,
    paddingLeft: GUTTER_WIDTH,
    paddingBottom: SPACING.sm,
    borderBottomWidth: 1,
  },
  day: { ...centredRow(SPACING.sm), paddingLeft: SPACING.m },
  stackedDay: { alignItems: "center" },
  todayPill: { borderRadius: 8 },
  band: { ...centredRow(0), minHeight: 36, borderBottomWidth: 1 },
  bandCell: {
    ...centredRow(SPACING.sm),
    flexWrap: "wrap",
    paddingHorizontal: SPACING.sm,
    paddingVertical: SPACING.xs,
  },
  gutter: { width: GUTTER_WIDTH },
  gutterText: { width: GUTTER_WIDTH, paddingRight: SPACING.sm, textAlign: "right" },
  hourLabel: { position: "absolute" },
  hoursContent: { paddingVertical: SPACING.md },
  body: { flexDirection: "row" },
  column: { borderLeftWidth: 1 },
  rule: { position: "absolute", left: 0, right: 0, height: 1, pointerEvents: "none" },
  now: { height: 2 },
  nowDot: {
    position: "absolute",
    left: -4,
    top: -4,
    width: 9,
    height: 9,
    borderRadius: RADIUS.pill,
  },
});
