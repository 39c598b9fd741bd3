/** The arithmetic of the calendar. Times are fractional hours: 9.5 is half past nine. */

export interface TimeSpan {
  readonly start: number;
  readonly end: number;
}

export interface CalendarLaneSlot {
  readonly lane: number;
  /** How many lanes the event's cluster of overlapping events needs. */
  readonly lanes: number;
}

export interface CalendarHours {
  readonly first: number;
  readonly last: number;
}

/** Places overlapping events side by side. The result is keyed by event id. */
export function calendarLanes(
  events: readonly (TimeSpan & { readonly id: string })[],
): Map<string, CalendarLaneSlot> {
  const slots = new Map<string, CalendarLaneSlot>();
  let cluster: { readonly id: string; readonly lane: number }[] = [];
  let laneEnds: number[] = [];
  let latestEnd = -1;

  function closeCluster(): void {
    for (const { id, lane } of cluster) slots.set(id, { lane, lanes: laneEnds.length });
    cluster = [];
    laneEnds = [];
  }

  for (const { id, start, end } of [...events].sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (start >= latestEnd) closeCluster();
    const freeLane = laneEnds.findIndex((laneEnd) => laneEnd <= start);
    const lane = freeLane < 0 ? laneEnds.length : freeLane;
    laneEnds[lane] = end;
    latestEnd = Math.max(latestEnd, end);
    cluster.push({ id, lane });
  }
  closeCluster();
  return slots;
}

/** The given range of hours, widened to hold every event and limited to one day. */
export function calendarHours(
  events: readonly TimeSpan[],
  startHour = 8,
  endHour = 19,
): CalendarHours {
  const first = events.reduce((hour, { start }) => Math.min(hour, Math.floor(start)), startHour);
  const last = events.reduce((hour, { end }) => Math.max(hour, Math.ceil(end)), endHour);
  return { first: Math.max(0, first), last: Math.min(24, last) };
}

export function calendarTimeText(hours: number): string {
  // Rounding before splitting keeps 8.9999 from reading "08:60".
  const minutes = Math.round(hours * 60);
  return [Math.floor(minutes / 60), minutes % 60]
    .map((part) => String(part).padStart(2, "0"))
    .join(":");
}
