/** The short ages and counts that notifications and the activity feed show. */
import { formatDate } from "@zanvo/zoda/lib/time";

const JUST_NOW_MS = 45_000;
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

const UNITS = [
  { below: HOUR_MS, length: MINUTE_MS, suffix: "m" },
  { below: DAY_MS, length: HOUR_MS, suffix: "h" },
  { below: 14 * DAY_MS, length: DAY_MS, suffix: "d" },
];

/** "now", "5m", "3h", "2d", and the date from two weeks on. */
export function formatNotificationAge(time: number, now = Date.now()): string {
  const age = now - time;
  if (age < JUST_NOW_MS) return "now";
  const unit = UNITS.find(({ below }) => age < below);
  return unit ? `${Math.round(age / unit.length)}${unit.suffix}` : formatDate(time, {});
}

export function activityAge(time: number, now = Date.now()): string {
  const age = formatNotificationAge(time, now);
  return /^\d+[mhd]$/.test(age) ? `${age} ago` : age;
}

export function formatSidebarNotificationBadgeCount(count: number): string {
  return count > 99 ? "99+" : String(count);
}
