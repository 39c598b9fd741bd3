/** Local date and time labels, and the choice between a 12-hour and a 24-hour clock. */
import {
  uses24HourClock as deviceUses24HourClock,
  preferredLanguages,
} from "@zanvo/zoda/platform/locale";

const AMERICAS_ZONE =
  /^(?:America|US\/|Pacific\/(?:Honolulu|Guam|Samoa|Pago_Pago|Midway)|Atlantic\/(?:Bermuda|Stanley))/;
const AFTERNOON = new Date(2024, 0, 1, 13);

const HOURS_AND_MINUTES = { hour: "2-digit", minute: "2-digit" } as const;
const FIELDS = {
  time: HOURS_AND_MINUTES,
  "current-year": { month: "short", day: "numeric", ...HOURS_AND_MINUTES },
  year: { year: "numeric", month: "short", day: "numeric", ...HOURS_AND_MINUTES },
} as const satisfies Record<string, Intl.DateTimeFormatOptions>;

// Creating a formatter is slow, and a transcript formats a time for every row.
const formatters = new Map<string, Intl.DateTimeFormat>();
const localePreferences = new Map<string, boolean | null>();

export function formatLocalDateTime(date: Date = new Date(), withYear = true): string {
  return formatterFor(withYear ? "year" : "current-year").format(date);
}

export function formatLocalTime(date: Date = new Date()): string {
  return formatterFor("time").format(date);
}

export function resolvedLocalTimeZone(): string | undefined {
  try {
    return new Intl.DateTimeFormat().resolvedOptions().timeZone || undefined;
  } catch {
    return undefined;
  }
}

export function resolvedLocalHourCycle(): "h23" | "h12" {
  return uses24HourClock() ? "h23" : "h12";
}

/** Decided anew on every call, so that a change of language or zone reaches the next label. */
export function uses24HourClock(): boolean {
  return uses24HoursIn(resolvedLocalTimeZone());
}

function uses24HoursIn(timeZone: string | undefined): boolean {
  // The phone's formatter does not see the clock setting, which overrides each locale's default.
  const deviceSetting = deviceUses24HourClock();
  const preferences = preferredLanguages().map((tag) => deviceSetting ?? cachedPreference(tag));
  if (preferences.includes(true)) return true;
  // Many people outside the Americas run their devices in US English.
  if (timeZone && !AMERICAS_ZONE.test(timeZone)) return true;
  if (preferences.includes(false)) return false;
  return localePrefers24Hours(undefined) ?? true;
}

function cachedPreference(locale: string): boolean | null {
  if (!localePreferences.has(locale)) localePreferences.set(locale, localePrefers24Hours(locale));
  return localePreferences.get(locale) ?? null;
}

/** Null for a locale that cannot be resolved. */
function localePrefers24Hours(locale: string | undefined): boolean | null {
  try {
    const formatter = new Intl.DateTimeFormat(locale, { hour: "numeric" });
    const { hourCycle, hour12 } = formatter.resolvedOptions();
    if (hourCycle) return hourCycle === "h23" || hourCycle === "h24";
    if (hour12 !== undefined) return !hour12;
    return !formatter.formatToParts(AFTERNOON).some((part) => part.type === "dayPeriod");
  } catch {
    return null;
  }
}

function formatterFor(fields: keyof typeof FIELDS): Intl.DateTimeFormat {
  const timeZone = resolvedLocalTimeZone();
  const is24 = uses24HoursIn(timeZone);
  const key = [fields, is24 ? "24" : "12", timeZone ?? "local"].join("|");
  // With `hour12: false`, some locales would write the first hour of the day as "24".
  const hourCycle = is24 ? "h23" : "h12";
  const formatter =
    formatters.get(key) ??
    new Intl.DateTimeFormat(undefined, { ...FIELDS[fields], hourCycle, timeZone });
  formatters.set(key, formatter);
  return formatter;
}
