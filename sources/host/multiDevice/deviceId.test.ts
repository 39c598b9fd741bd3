import { expect, test } from "vitest";
import { DEVICE_ID_STORAGE_KEY, getOrCreateDeviceId } from "./deviceId";

test("a device keeps its id where it can store one, and one a process elsewhere", () => {
  const items = new Map([[DEVICE_ID_STORAGE_KEY, "stored"]]);
  const store = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
  expect(getOrCreateDeviceId(store)).toBe("stored");

  items.clear();
  const id = getOrCreateDeviceId(store);
  expect(items).toEqual(new Map([[DEVICE_ID_STORAGE_KEY, id]]));

  const setItem = (): void => {
    throw new Error("The store is full.");
  };
  const processId = getOrCreateDeviceId({ getItem: () => null, setItem });
  expect(getOrCreateDeviceId(null)).toBe(processId);
});
