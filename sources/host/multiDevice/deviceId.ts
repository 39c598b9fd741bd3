import { randomUuid } from "@zanvo/zoda/platform/crypto";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";

export const DEVICE_ID_STORAGE_KEY = "zanvo.multiDevice.deviceId";

let idOfThisProcess: string | undefined;

/**
 * Returns this device's persistent id in a peer mesh. Without storage, the id lasts only for this
 * process.
 */
export function getOrCreateDeviceId(
  store: Pick<Storage, "getItem" | "setItem"> | null = localStringStorage(),
): string {
  try {
    const stored = store?.getItem(DEVICE_ID_STORAGE_KEY);
    if (stored) return stored;
    store?.setItem(DEVICE_ID_STORAGE_KEY, ownId());
  } catch {
    // Treat a store that throws, for example because it is full, as no store.
  }
  return ownId();
}

function ownId(): string {
  idOfThisProcess ??= randomUuid();
  return idOfThisProcess;
}
