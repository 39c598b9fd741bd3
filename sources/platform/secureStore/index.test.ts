import { getItemAsync } from "expo-secure-store";
import { expect, test, vi } from "vitest";
import { openSecureStore } from "./index.native";

vi.mock("expo-secure-store", () => ({ getItemAsync: vi.fn(), WHEN_UNLOCKED_THIS_DEVICE_ONLY: 1 }));

test.each([
  ["profile.server--acct_1", "profile.server--acct_1"],
  ["a:b", "_613a62"],
  // Otherwise this key would collide with the encoded form of "a".
  ["_61", "_5f3631"],
])("the phone stores the key %s as %s", async (key, stored) => {
  await openSecureStore().get(key);
  expect(getItemAsync).toHaveBeenLastCalledWith(stored, expect.anything());
});
