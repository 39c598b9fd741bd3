import { isFiniteNumber } from "./records";

const ISO_DATE_PREFIX = /^\d{4}-\d{2}-\d{2}/;
const ISO_TIME =
  /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2}):(\d{2})(?:\.\d{1,9})?(?:Z|[+-]\d{2}:\d{2})$/;

/** Parses a full ISO timestamp with a time zone to epoch milliseconds; null for anything else. */
export function parseIsoTime(value: unknown): number | null {
  if (typeof value !== "string") return null;
  const parts = ISO_TIME.exec(value);
  if (!parts) return null;
  // Date.parse rolls a day that the month lacks over into the next month.
  const day = Number(parts[3]);
  if (day > new Date(Date.UTC(Number(parts[1]), Number(parts[2]), 0)).getUTCDate()) return null;
  const time = Date.parse(value);
  return Number.isNaN(time) ? null : time;
}

/** Returns a finite number unchanged, any ISO date or time as milliseconds, or else the fallback. */
export function timestampOr<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  // Date.parse alone would also find a date in text such as "session 1".
  const time = typeof value === "string" && ISO_DATE_PREFIX.test(value) ? Date.parse(value) : value;
  return isFiniteNumber(time) ? time : fallback;
}

/** Formats an ISO timestamp; null if the time is outside the range of `Date`. */
export function toIsoTime(milliseconds: number): string | null {
  const date = new Date(milliseconds);
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}

/** Formats a date in the user's locale; `fallback` if the time is outside the range of `Date`. */
export function formatDate(
  milliseconds: number,
  options: Intl.DateTimeFormatOptions,
  fallback = "",
): string {
  const date = new Date(milliseconds);
  return Number.isNaN(date.getTime()) ? fallback : date.toLocaleDateString(undefined, options);
}
