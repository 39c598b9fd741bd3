/** Reads the rate limits of a provider report and turns their durations into instants. */
import {
  finiteNumberOrNull,
  isFiniteNumber,
  isRecord,
  lookUp,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { timestampOr, toIsoTime } from "@zanvo/zoda/lib/time";
import type { ProviderLimit } from "@zanvo/zoda/records/storeMessage";
import { copyFiniteNumber, type Draft, nonEmptyString, setIfPresent } from "./fieldReaders";

/**
 * Minutes and seconds need two digits but may exceed 59, so "0:90:00" is read as 90 minutes.
 */
const CLOCK_DURATION = /^(\d+):(\d{2}):(\d{2}(?:\.\d+)?)$/;
const NUMBER_DURATION = /^(\d+(?:\.\d+)?)(ms|s|m|h|d)?$/i;
const UNIT_MS = { ms: 1, s: 1000, m: 60_000, h: 3_600_000, d: 86_400_000 };

/**
 * Reads "1:02:03.5" as ((1 * 60 + 2) * 60 + 3.5) * 1000 = 3,723,500 ms. Signed numbers and dates
 * fit neither pattern and give null.
 */
export function durationStringToMs(text: string): number | null {
  const clock = CLOCK_DURATION.exec(text.trim());
  if (clock) return ((Number(clock[1]) * 60 + Number(clock[2])) * 60 + Number(clock[3])) * 1000;
  const plain = NUMBER_DURATION.exec(text.trim());
  if (!plain) return null;
  // A number without a unit counts as seconds; "1.5H" is lowered to "h" and gives 5,400,000.
  return Number(plain[1]) * (lookUp(UNIT_MS, plain[2]?.toLowerCase() ?? "") ?? UNIT_MS.s);
}

/** Seconds, a duration text or a date text as an ISO time; null outside the range of dates. */
export function instantFromDuration(value: unknown, base = Date.now()): string | null {
  if (isFiniteNumber(value)) return value > 0 ? toIsoTime(base + value * 1000) : null;
  if (typeof value !== "string") return null;
  const duration = durationStringToMs(value);
  // A text that is no duration is tried as a date, which does not depend on `base`.
  if (duration === null) return toIsoTime(timestampOr(value, Number.NaN));
  return duration > 0 ? toIsoTime(base + duration) : null;
}

/**
 * The tightest of the named limits counts, compared without regard to case: 50 "tokens" and 5
 * "input_tokens" give 5. Null means that no named limit states a finite amount, which differs from
 * 0, a limit used up.
 */
export function remainingFromLimits(limits: unknown, names: readonly string[]): number | null {
  const wanted = names.map((name) => name.toLowerCase());
  let smallest: number | null = null;
  for (const limit of limitRecords(limits)) {
    const remaining = finiteNumberOrNull(limit.remaining);
    if (remaining === null || typeof limit.name !== "string") continue;
    if (wanted.includes(limit.name.toLowerCase())) {
      smallest = Math.min(remaining, smallest ?? remaining);
    }
  }
  return smallest;
}

/**
 * Entries without a name are dropped and the others keep their order, so the result may be empty.
 */
export function normalizeProviderLimits(limits: unknown, base = Date.now()): ProviderLimit[] {
  return limitRecords(limits).flatMap((source) => {
    const name = nonEmptyString(source.name);
    if (name === null) return [];
    const limit: Draft<ProviderLimit> = { name };
    copyFiniteNumber(source, limit, "limit");
    copyFiniteNumber(source, limit, "remaining");
    setIfPresent(limit, "resetAt", resetInstant(source, base));
    // The duration stays as reported, beside the instant derived from it.
    if (source.resetAfter !== undefined) limit.resetAfter = source.resetAfter;
    return [limit];
  });
}

/**
 * The first limit in list order that yields an instant decides, not the one that resets earliest.
 */
export function resetAtFromLimits(limits: unknown, base = Date.now()): string | null {
  for (const limit of limitRecords(limits)) {
    const instant = resetInstant(limit, base);
    if (instant !== null) return instant;
  }
  return null;
}

/**
 * A stated `resetAt` wins and is passed on as written; only without it is `resetAfter` counted
 * from `base`.
 */
function resetInstant(limit: UnknownRecord, base: number): string | null {
  return nonEmptyString(limit.resetAt) ?? instantFromDuration(limit.resetAfter, base);
}

function limitRecords(limits: unknown): UnknownRecord[] {
  return Array.isArray(limits) ? limits.filter(isRecord) : [];
}
