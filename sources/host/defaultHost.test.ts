/*
 * Checks which host counts as the default, when listeners hear of a change, and how the active
 * account forms storage keys. `setTestHost` installs an explicit host and so notifies at once,
 * while registered providers take precedence over it and notify in a microtask. The state outlives
 * a test, so the providers and the explicit host are removed after each one.
 */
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

test("the last registered provider supplies the default host, overriding the explicit one", () => {
  expect(getOptionalDefaultZanvoZodaHost()).toBeNull();
  expect(getDefaultZanvoZodaHost).toThrow("No default ZanvoZodaHost configured.");

  // Each call replaces the explicit host, so the fourth one remains.
  const [hostA, hostB, replacement, explicit] = [0, 1, 2, 3].map(() => setTestHost());
  registerDefaultZanvoZodaHostProvider("A", hostA);
  registerDefaultZanvoZodaHostProvider("B", hostB);
  expect(getDefaultZanvoZodaHost()).toBe(hostB);
  // Registering a key again keeps its position.
  registerDefaultZanvoZodaHostProvider("A", replacement);
  expect(getDefaultZanvoZodaHost()).toBe(hostB);
  // "B" keeps its last place with a null host, so the lookup falls back to the explicit host and
  // not to provider "A". Only unregistering "B" uncovers "A".
  registerDefaultZanvoZodaHostProvider("B", null);
  expect(getDefaultZanvoZodaHost()).toBe(explicit);
  unregisterDefaultZanvoZodaHostProvider("B");
  expect(getDefaultZanvoZodaHost()).toBe(replacement);
});

test("explicit changes notify at once, provider changes are batched into one notification", async () => {
  const onChange = vi.fn();
  const stop = subscribeDefaultZanvoZodaHostChanges(onChange);
  const host = setTestHost();
  setDefaultZanvoZodaHost(host);
  expect(onChange).toHaveBeenCalledTimes(2);
  // Hosts are compared by identity, so an equal copy clears nothing and notifies nobody.
  clearDefaultZanvoZodaHost({ ...host });
  expect(onChange).toHaveBeenCalledTimes(2);
  expect(getDefaultZanvoZodaHost()).toBe(host);

  // Three registrations in a row queue a single microtask, raising the count from 2 to 3.
  for (const key of providers) registerDefaultZanvoZodaHostProvider(key, host);
  expect(onChange).toHaveBeenCalledTimes(2);
  await Promise.resolve();
  expect(onChange).toHaveBeenCalledTimes(3);
  // The same key with the same host is no change, so nothing is queued.
  registerDefaultZanvoZodaHostProvider("A", host);
  await Promise.resolve();
  expect(onChange).toHaveBeenCalledTimes(3);

  stop();
  clearDefaultZanvoZodaHost();
  expect(onChange).toHaveBeenCalledTimes(3);
});

test("a listener subscribed twice is called once, and its error reaches the caller", () => {
  const onChange = vi.fn();
  subscribeDefaultZanvoZodaHostChanges(onChange);
  const stop = subscribeDefaultZanvoZodaHostChanges(onChange);
  setTestHost();
  expect(onChange).toHaveBeenCalledTimes(1);
  onChange.mockImplementationOnce(() => {
    throw new Error("broken");
  });
  expect(() => setTestHost()).toThrow("broken");
  stop();
  setTestHost();
  // One normal call and the one that threw; the single `stop` removed the listener despite its two
  // subscriptions.
  expect(onChange).toHaveBeenCalledTimes(2);
});

test("the active account comes from the explicit host and scopes the storage keys", () => {
  expect(accountScopedStorageKey("theme")).toBeNull();
  const shown = setTestHost({ accountId: "shown" });
  setTestHost({ accountId: " acct.7 " });
  // The provider becomes the default host, yet the account still comes from the explicit one.
  registerDefaultZanvoZodaHostProvider("A", shown);
  expect(activeAccountId()).toBe("acct.7");
  // The dot separates the parts of a key, so a dot within the account id is escaped.
  expect(accountScopedStorageKey(" theme ")).toBe("zanvo-zoda.account.acct%2E7.theme");
  expect(accountScopedStorageKey("theme", "a b/c")).toBe("zanvo-zoda.account.a%20b%2Fc.theme");
  expect(accountScopedStorageKey("theme", null)).toBeNull();
  // An explicit undefined does not fall back to the active account, unlike leaving the argument
  // out.
  expect(accountScopedStorageKey("theme", undefined)).toBeNull();
  expect(accountScopedStorageKey(" ", "a")).toBeNull();
});
