/*
 * Reads the phone's languages and clock setting.
 */
import { getCalendars, getLocales } from "expo-localization";

export function preferredLanguages(): readonly string[] {
  return getLocales().map((locale) => locale.languageTag);
}

export function uses24HourClock(): boolean | null {
  // Null when no calendar or setting is reported.
  return getCalendars()[0]?.uses24hourClock ?? null;
}
