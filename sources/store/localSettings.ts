/** Keeps the store's device-local settings in local storage. */
import { asRecord, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";
import type { ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";

export const LOCAL_SETTINGS_KEY = "zanvo-zoda.localSettings";

export type LocalSettingsStorage = Pick<Storage, "getItem" | "setItem">;

export function readPersistedLocalSettings(
  storage: LocalSettingsStorage | null = localStringStorage(),
): UnknownRecord {
  try {
    return asRecord(JSON.parse(storage?.getItem(LOCAL_SETTINGS_KEY) ?? "{}"));
  } catch {
    return {};
  }
}

/** Writes the settings after each change. Returns the function that stops doing so. */
export function persistLocalSettings(
  store: ZanvoZodaStore,
  storage: LocalSettingsStorage | null = localStringStorage(),
): () => void {
  let lastSeen = store.getSnapshot().localSettings;
  return store.subscribe(() => {
    const { localSettings } = store.getSnapshot();
    if (localSettings === lastSeen) return;
    lastSeen = localSettings;
    try {
      storage?.setItem(LOCAL_SETTINGS_KEY, JSON.stringify(localSettings));
    } catch {
      // The storage is full or refused; the next change tries again.
    }
  });
}
