import { randomUuid } from "@zanvo/zoda/platform/crypto";
import { localStringStorage } from "@zanvo/zoda/platform/webStorage";

export const DEVICE_ID_STORAGE_KEY = "zanvo.multiDevice.deviceId";

let processDeviceId: string | undefined;

/** This device's lasting id in a peer mesh; where nothing can be stored it lasts as long as the process. */
export function getOrCreateDeviceId(
  store: Pick<Storage, "getItem" | "setItem"> | null = localStringStorage(),
): string {
  if (!store) {
    processDeviceId ??= createDeviceId();
    return processDeviceId;
  }
  const stored = store.getItem(DEVICE_ID_STORAGE_KEY);
  if (stored) return stored;
  const created = createDeviceId();
  store.setItem(DEVICE_ID_STORAGE_KEY, created);
  return created;
}

function createDeviceId(): string {
  return globalThis.crypto?.randomUUID?.() ?? randomUuid();
}
