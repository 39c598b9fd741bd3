import { accountScopedStorageKey } from "@zanvo/zoda/storage/accountScopedStorage";
import { afterEach, expect, test, vi } from "vitest";
import {
  activeAccountId,
  clearDefaultZanvoZodaHost,
  getDefaultZanvoZodaHost,
  getOptionalDefaultZanvoZodaHost,
  registerDefaultZanvoZodaHostProvider,
  setDefaultZanvoZodaHost,
  subscribeDefaultZanvoZodaHostChanges,
  unregisterDefaultZanvoZodaHostProvider,
} from "./defaultHost";
import { setTestHost } from "./testing/testHost";

const providers = ["A", "B", "C"];

afterEach(() => {
  providers.forEach(unregisterDefaultZanvoZodaHostProvider);
  clearDefaultZanvoZodaHost();
});

test("the provider added last gives the default host, before the explicit one", () => {
  expect(getOptionalDefaultZanvoZodaHost()).toBeNull();
  expect(getDefaultZanvoZodaHost).toThrow("No default ZanvoZodaHost configured.");

  const [hostA, hostB, replacement, explicit] = [0, 1, 2, 3].map(() => setTestHost());
  registerDefaultZanvoZodaHostProvider("A", hostA);
  registerDefaultZanvoZodaHostProvider("B", hostB);
  expect(getDefaultZanvoZodaHost()).toBe(hostB);
  // A key that is given another host keeps its place.
  registerDefaultZanvoZodaHostProvider("A", replacement);
  expect(getDefaultZanvoZodaHost()).toBe(hostB);
  registerDefaultZanvoZodaHostProvider("B", null);
  expect(getDefaultZanvoZodaHost()).toBe(explicit);
  unregisterDefaultZanvoZodaHostProvider("B");
  expect(getDefaultZanvoZodaHost()).toBe(replacement);
});

test("explicit changes are told at once, provider changes once after the current work", async () => {
  const heard = vi.fn();
  const stop = subscribeDefaultZanvoZodaHostChanges(heard);
  const host = setTestHost();
  setDefaultZanvoZodaHost(host);
  expect(heard).toHaveBeenCalledTimes(2);
  clearDefaultZanvoZodaHost({ ...host });
  expect(heard).toHaveBeenCalledTimes(2);
  expect(getDefaultZanvoZodaHost()).toBe(host);

  for (const key of providers) registerDefaultZanvoZodaHostProvider(key, host);
  expect(heard).toHaveBeenCalledTimes(2);
  await Promise.resolve();
  expect(heard).toHaveBeenCalledTimes(3);
  registerDefaultZanvoZodaHostProvider("A", host);
  await Promise.resolve();
  expect(heard).toHaveBeenCalledTimes(3);

  stop();
  clearDefaultZanvoZodaHost();
  expect(heard).toHaveBeenCalledTimes(3);
});

test("the active account is that of the explicit host and names its storage keys", () => {
  expect(accountScopedStorageKey("theme")).toBeNull();
  const shown = setTestHost({ accountId: "shown" });
  setTestHost({ accountId: " acct.7 " });
  registerDefaultZanvoZodaHostProvider("A", shown);
  expect(activeAccountId()).toBe("acct.7");
  expect(accountScopedStorageKey(" theme ")).toBe("zanvo-zoda.account.acct%2E7.theme");
  expect(accountScopedStorageKey("theme", "a b/c")).toBe("zanvo-zoda.account.a%20b%2Fc.theme");
  expect(accountScopedStorageKey("theme", null)).toBeNull();
  expect(accountScopedStorageKey(" ", "a")).toBeNull();
});
