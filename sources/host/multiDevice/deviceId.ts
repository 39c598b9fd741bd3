import { randomUuid } from "@zanvo/zoda/platform/crypto";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";

export const DEVICE_ID_STORAGE_KEY = "zanvo.multiDevice.deviceId";

let idOfThisProcess: string | undefined;

/** This device's lasting id in a peer mesh; where nothing can be stored it lasts as long as the process. */
export function getOrCreateDeviceId(
  store: Pick<Storage, "getItem" | "setItem"> | null = localStringStorage(),
): string {
  try {
    const stored = store?.getItem(DEVICE_ID_STORAGE_KEY);
    if (stored) return stored;
    store?.setItem(DEVICE_ID_STORAGE_KEY, ownId());
  } catch {
    // A store that refuses, for example because it is full, is as good as none.
  }
  return ownId();
}

function ownId(): string {
  idOfThisProcess ??= randomUuid();
  return idOfThisProcess;
}
