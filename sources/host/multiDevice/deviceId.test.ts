import { expect, test } from "vitest";
import { DEVICE_ID_STORAGE_KEY, getOrCreateDeviceId } from "./deviceId";

test("a device keeps its id where it can store one, and one a process elsewhere", () => {
  const items = new Map<string, string>();
  const store = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
  const id = getOrCreateDeviceId(store);
  expect(items).toEqual(new Map([[DEVICE_ID_STORAGE_KEY, id]]));
  expect(getOrCreateDeviceId(store)).toBe(id);

  const processId = getOrCreateDeviceId(null);
  expect(processId).not.toBe(id);
  expect(getOrCreateDeviceId(null)).toBe(processId);
});
