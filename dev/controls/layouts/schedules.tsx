/*
 * Shows a timesheet and a calendar for one sample week. Both take their days from the same list,
 * so the ids and the day marked as today agree. The calendar is a component of its own because it
 * reads the window size through a hook.
 */
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { Badge, CalendarGrid, TimesheetGrid } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";
import { type ControlFamily, press } from "../family";
import { PAGE_WIDTH, Stage } from "../stage";

/**
 * Dates run from 5 to 9, matching the typed week label of the timesheet. Events and bands refer to
 * these ids, so a renamed day must be renamed there too.
 */
const DAYS = ["Mon", "Tue", "Wed", "Thu", "Fri"].map((id, index) => ({
  id,
  date: String(5 + index),
  name: id,
  today: id === "Tue",
}));
/**
 * The three times add up to 4:15, the total typed in the group, the row and the footer.
 */
const cells = ["2:00", "1:30", "0:45"];

/** A narrow window shows today alone, as a calendar page would. */
function SampleCalendar(): ReactElement {
  // Below 600 the filter leaves Tuesday alone. The events are passed unfiltered in either case;
  // Tuesday has two that overlap between 11 and 12.
  const isNarrow = useWindowSize().width < 600;
  return (
    <CalendarGrid
      days={isNarrow ? DAYS.filter(({ today }) => today) : DAYS}
      now={10.75}
      startHour={9}
      endHour={13}
      selectedId="review"
      onOpen={press}
      bands={[{ id: "due", label: "Due", cells: { Wed: <Badge label="v4" /> } }]}
      events={[
        {
          id: "plan",
          dayId: "Mon",
          title: "Planning",
          start: 9,
          end: 10,
          meta: "Room 2",
          past: true,
        },
        { id: "focus", dayId: "Tue", title: "Focus", start: 9.5, end: 12, kind: "focus" },
        { id: "review", dayId: "Tue", title: "Review", start: 11, end: 12 },
        {
          id: "call",
          dayId: "Thu",
          title: "Customer call",
          start: 10,
          end: 11,
          kind: "external",
        },
      ]}
    />
  );
}

/**
 * There are five days but three cell values, so Thursday and Friday fall back to an empty total.
 */
export const schedules: ControlFamily = {
  title: "Timesheet and calendar",
  width: PAGE_WIDTH,
  states: {
    Timesheet: (
      <TimesheetGrid
        week={{ label: "5 – 9 October", onPrevious: press, onNext: press, onCurrent: press }}
        days={DAYS.map(({ id, today }, index) => ({
          id,
          today,
          label: id,
          total: cells[index] ?? "",
          own: 0.9 - index * 0.3,
          agents: 0.4,
        }))}
        groups={[
          {
            id: "checkout",
            name: "Checkout",
            total: "4:15",
            rows: [
              {
                id: "retry",
                title: "Retry failed payments",
                badge: <Badge label="Billable" />,
                cells,
                total: "4:15",
              },
            ],
          },
        ]}
        footer={{ label: "All work", cells, total: "4:15" }}
      />
    ),
    Calendar: (
      <Stage height={420}>
        <SampleCalendar />
      </Stage>
    ),
  },
};
