import { localStringStorage } from "@zanvo/zoda/platform/webStorage";

/** Treats a storage failure as a missing value, so that the theme always loads. */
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
    // The choice still applies until the page closes.
  }
}
