/*
 * Covers the calendar's arithmetic directly and then the two grids through what they render. The
 * direct tests pin down boundaries such as touching events and the ends of the day. The rendered
 * ones check that rounded times and limited bar heights reach the screen.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { CalendarGrid } from "./calendarGrid";
import { calendarHours, calendarLanes } from "./calendarLayout";
import { TimesheetGrid } from "./timesheetGrid";

// Each result reads lane/lanes. In the first case the third event reuses lane 1, which became free
// at exactly 10. In the third, the outer events don't touch each other's time but are linked by
// the middle one, so all three get two lanes. In the last, the longer of two simultaneous events
// goes first.
test.each<[[number, number][], string]>([
  [
    [
      [9, 11],
      [9.5, 10],
      [10, 10.5],
    ],
    "0/2 1/2 1/2",
  ],
  [
    [
      [9, 10],
      [10, 11],
    ],
    "0/1 0/1",
  ],
  [
    [
      [9, 10],
      [9.5, 10.5],
      [10, 11],
    ],
    "0/2 1/2 0/2",
  ],
  [
    [
      [9, 10],
      [9, 12],
    ],
    "1/2 0/2",
  ],
])("the events %j take the lanes %s", (spans, expected) => {
  // Ids follow the input order, so the expected text does too, although the lanes are assigned in
  // order of start.
  const events = spans.map(([start, end], index) => ({ id: String(index), start, end }));
  const slots = calendarLanes(events);
  expect(events.map(({ id }) => `${slots.get(id)?.lane}/${slots.get(id)?.lanes}`).join(" ")).toBe(
    expected,
  );
});

test("the hours widen to hold every event, within one day", () => {
  expect(calendarHours([{ start: 7.5, end: 20.25 }])).toEqual({ first: 7, last: 21 });
  expect(calendarHours([{ start: -1, end: 24.5 }])).toEqual({ first: 0, last: 24 });
});

// 8.9999 hours are 539.994 minutes, rounded to 540 and read as 09:00. The visible text includes
// the time because the event is short and its day stands alone. The day isn't marked as today, so
// `now` draws nothing.
test("an event opens by its id and reads its times rounded to whole minutes", () => {
  const onOpen = vi.fn();
  render(
    <CalendarGrid
      days={[{ id: "mon", date: "5", name: "Mon" }]}
      events={[{ id: "e", dayId: "mon", title: "Standup", start: 8.9999, end: 9.25 }]}
      now={10}
      onOpen={onOpen}
    />,
  );
  const event = screen.getByRole("button", { name: "Standup, 09:00 to 09:15" });
  fireEvent.click(event);
  expect([event.textContent, onOpen.mock.calls]).toEqual(["Standup · 09:00", [["e"]]]);
  expect(screen.queryByTestId("calendar-grid-now")).toBeNull();
});

test("a timesheet keeps its bars inside their area", () => {
  // With an area of 34, 0.5 gives 17 and 1.4 is held at 34. The negative value and NaN both end at
  // 0.
  const days = [0.5, 1.4, -0.1, Number.NaN].map((own, index) => ({
    id: String(index),
    label: "",
    total: "",
    own,
  }));
  render(<TimesheetGrid days={days} groups={[]} footer={{ label: "", cells: [], total: "" }} />);
  expect(screen.getAllByTestId(/-bar-/).map(({ style }) => style.height)).toEqual([
    "17px",
    "34px",
    "0px",
    "0px",
  ]);
});
