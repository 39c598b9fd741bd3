/** Language tags, most preferred first. */
export function preferredLanguages(): readonly string[] {
  return globalThis.navigator?.languages ?? [];
}

/** The device's clock setting. A browser does not reveal it, so there the language decides. */
export function uses24HourClock(): boolean | null {
  return null;
}
