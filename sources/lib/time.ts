import { isFiniteNumber } from "./records";

/** A timer with a longer delay fires at once. */
export const LONGEST_DELAY_MS = 2 ** 31 - 1;

/** Refuses hours from 24, and minutes and seconds from 60. */
const ISO_START = /^(\d{4})-(0[1-9]|1[0-2])-(?!00)(\d{2})(?![T ](?:2[4-9]|[3-9]))(?!.*:[6-9])/;
const ISO_TIME =
  /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{1,9})?(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/;

/** Parses a full ISO timestamp with a time zone to epoch milliseconds; null for anything else. */
export function parseIsoTime(value: unknown): number | null {
  return typeof value === "string" && ISO_TIME.test(value) ? timestampOr(value, null) : null;
}

/** Returns a finite number unchanged, any ISO date or time as milliseconds, or else the fallback. */
export function timestampOr<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  // Date.parse alone would also find a date in text such as "session 1".
  const time = typeof value === "string" && startsWithRealDate(value) ? Date.parse(value) : value;
  return isFiniteNumber(time) ? time : fallback;
}

/**
 * Date.parse rolls a day that the month lacks over into the next month, and Hermes does the same with
 * every other field.
 */
function startsWithRealDate(text: string): boolean {
  const parts = ISO_START.exec(text);
  if (!parts) return false;
  const lastDay = new Date(Date.UTC(Number(parts[1]), Number(parts[2]), 0)).getUTCDate();
  return Number(parts[3]) <= lastDay;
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
