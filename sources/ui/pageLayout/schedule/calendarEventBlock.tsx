/*
 * Draws one event as a pressable block inside a day's column. The caller supplies the vertical
 * start and the lane, while the block works out its own height from the event's duration and the
 * height of an hour. An outer pressable carries the position, the label and the press, and an
 * inner view carries the fill, border and text. An hour's duration is the limit between the
 * one-line and the two-line form.
 */
import type { ReactElement } from "react";
import { StyleSheet, View, type ViewStyle } from "react-native";
import { ControlPressable } from "../../controls/interaction";
import { ControlText } from "../../controls/text/controlText";
import type { ZodaPalette } from "../../theme/palettes";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { mixHex } from "../../tokens/colorMix";
import { SPACING } from "../../tokens/spacingTokens";
import { type CalendarLaneSlot, calendarTimeText, type TimeSpan } from "./calendarLayout";

/**
 * Keeps brief events readable. With 56 per hour, a quarter of an hour would give 0.25 * 56 - 4 =
 * 10 and is raised to 20, so the block may reach past its end time.
 */
const MIN_HEIGHT = 20;
/**
 * Taken off at the top and the bottom, which leaves a gap of 4 between an event and one that
 * starts as it ends. It also serves as the horizontal padding between lanes.
 */
const INSET = 2;

export interface CalendarEvent extends TimeSpan {
  readonly id: string;
  /**
   * Must equal the id of a displayed day, or no column picks the event up.
   */
  readonly dayId: string;
  readonly title: string;
  readonly kind?: "meeting" | "focus" | "external";
  /** A second line, shown on events of an hour or more. */
  readonly meta?: string;
  readonly past?: boolean;
}

export interface CalendarEventBlockProps {
  readonly event: CalendarEvent;
  /**
   * Undefined falls back to a single lane over the full column.
   */
  readonly slot: CalendarLaneSlot | undefined;
  /** The position of the event's start in its column. */
  readonly top: number;
  readonly hourHeight: number;
  readonly selected: boolean;
  /** The column is wide enough for a short event to show its start time. */
  readonly isOnlyDay: boolean;
  readonly onOpen: ((eventId: string) => void) | undefined;
  /** The grid's own test id. */
  readonly testID: string;
}

export function CalendarEventBlock({
  event,
  slot = { lane: 0, lanes: 1 },
  top,
  hourHeight,
  selected,
  isOnlyDay,
  onOpen,
  testID,
}: CalendarEventBlockProps): ReactElement {
  const palette = useZodaTheme();
  const { id, title, start, end, meta } = event;
  const isLong = end - start >= 1;
  // Lanes become percentages of the column: lane 1 of 2 gives left 50% and width 50%. From 9 to
  // 10.5 at 56 per hour, the height is 84 - 4 = 80.
  const place: ViewStyle = {
    top: top + INSET,
    height: Math.max(MIN_HEIGHT, (end - start) * hourHeight - 2 * INSET),
    left: `${(slot.lane * 100) / slot.lanes}%`,
    width: `${100 / slot.lanes}%`,
  };
  // Selection replaces the fill of the event's kind. The block has a transparent border of the
  // same width when unselected, so selecting it doesn't shift its text.
  const colors = selected
    ? { backgroundColor: palette.surface3, borderColor: palette.text }
    : { backgroundColor: fillOf(event, palette) };
  return (
    <ControlPressable
      role="button"
      aria-label={`${title}, ${calendarTimeText(start)} to ${calendarTimeText(end)}`}
      aria-selected={selected}
      testID={`${testID}-event-${id}`}
      onPress={() => onOpen?.(id)}
      style={[styles.button, place]}
    >
      <View
        testID={`${testID}-block-${id}`}
        style={[
          styles.block,
          isLong ? styles.long : styles.short,
          colors,
          event.past && styles.past,
        ]}
      >
        <ControlText size={12.5} color={palette.text} numberOfLines={1} style={styles.title}>
          {isOnlyDay && !isLong ? `${title} · ${calendarTimeText(start)}` : title}
        </ControlText>
        {isLong && meta ? (
          <ControlText size={12.5} color={palette.muted} numberOfLines={1}>
            {meta}
          </ControlText>
        ) : null}
      </View>
    </ControlPressable>
  );
}

/**
 * A missing kind counts as a meeting. A value outside the three declared kinds gets no fill.
 */
function fillOf({ kind = "meeting" }: CalendarEvent, palette: ZodaPalette): string | undefined {
  if (kind === "focus") return mixHex(palette.background, palette.accent, 0.12);
  if (kind === "external") return mixHex(palette.background, palette.running, 0.16);
  return kind === "meeting" ? palette.surface2 : undefined;
}

const styles = StyleSheet.create({
  button: { position: "absolute", paddingHorizontal: INSET, outlineOffset: -2 },
  block: {
    flex: 1,
    borderWidth: 1.5,
    borderColor: "transparent",
    borderRadius: 7,
    paddingHorizontal: SPACING.sm,
    overflow: "hidden",
  },
  long: { paddingVertical: 5 },
  short: { justifyContent: "center" },
  past: { opacity: 0.6 },
  title: { fontWeight: "500" },
});
