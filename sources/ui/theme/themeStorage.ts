import { localStringStorage } from "@zanvo/zoda/platform/webStorage";

/** The look must come up without its stored preferences too, so a store that fails counts as an empty one. */
export function readThemeSetting(key: string): string | null {
  try {
    return localStringStorage()?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

export function writeThemeSetting(key: string, value: string): void {
  try {
    localStringStorage()?.setItem(key, value);
  } catch {
    // The choice holds until the page closes.
  }
}
