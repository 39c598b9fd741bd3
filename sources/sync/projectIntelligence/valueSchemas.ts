/** The small values that recur in project intelligence responses. */
import { encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { count, filledTextUpTo } from "@zanvo/zoda/lib/schemas";
import { parseIsoTime } from "@zanvo/zoda/lib/time";
import * as v from "valibot";

const ANY_ISO_TIME =
  /^(\d{4}-\d\d-\d\dT\d\d:\d\d)(?:(:\d\d)(?:(\.\d{1,3})\d*)?)?(Z|[+-]\d\d:\d\d)?$/;

const STRICT_TIME = /^(?!0000).{16}:\d\d(?:\.\d{1,3})?(?:Z|[+-]\d\d:\d\d)$/;

/**
 * Milliseconds since the epoch of an ISO date and time, or NaN. Seconds and zone are optional; without
 * a zone the time is UTC, as all of the server's are. Engines disagree on what `Date.parse` accepts,
 * so it only ever sees the one standard form.
 */
export function instantOf(text: string): number {
  const [, start, seconds = ":00", fraction = "", zone = "Z"] = ANY_ISO_TIME.exec(text) ?? [];
  return (start ? parseIsoTime(start + seconds + fraction + zone) : null) ?? Number.NaN;
}

export const dateTime = v.pipe(
  v.string(),
  v.check((text) => !Number.isNaN(instantOf(text))),
);
/** With seconds, a zone and at most three fraction digits. */
export const strictTimestamp = v.pipe(dateTime, v.regex(STRICT_TIME));

export const identifier = filledTextUpTo(200);
export const priority = v.pipe(count, v.maxValue(5));
export const pageSize = v.pipe(count, v.minValue(1), v.maxValue(100));
export const nullableText = v.nullable(v.string());
export const nullishText = v.nullish(v.string());
export const nullableCount = v.nullable(count);

export function jsonByteLength(value: unknown): number {
  return encodeUtf8(JSON.stringify(value)).length;
}
