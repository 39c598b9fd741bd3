/*
 * Checks that a stored device id wins, that a new one is saved, and that a failing store falls
 * back to the process's id.
 */
import { expect, test } from "vitest";
import { DEVICE_ID_STORAGE_KEY, getOrCreateDeviceId } from "./deviceId";

test("the device id is persisted where possible, and otherwise lasts for the process", () => {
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
  // Reading finds nothing and saving throws, yet the same id comes back as with no store.
  const processId = getOrCreateDeviceId({ getItem: () => null, setItem });
  expect(getOrCreateDeviceId(null)).toBe(processId);
});
