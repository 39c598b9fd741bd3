/*
 * Checks how a policy is normalized, cached for one account and loaded from a provider, and how
 * categories map to tiers. Each test opens a fresh account first, so a policy cached by an earlier
 * test no longer applies.
 */
import { deferred } from "@zanvo/zoda/testing/deferred";
import { beforeEach, expect, test, vi } from "vitest";
import { openFreshAccount } from "../testing/freshNotifications";
import {
  DEFAULT_NOTIFICATION_POLICY,
  hydrateNotificationPolicy,
  loadNotificationPolicy,
  notificationPolicyForOrigin,
  registerNotificationPolicyPersistence,
  saveNotificationPolicy,
} from "./notificationPolicy";
import { notificationTierForCategory } from "./notificationTiers";

beforeEach(async () => {
  await openFreshAccount();
});

test("a saved policy is normalized field by field and belongs to its account", async () => {
  const save = vi.fn(async () => undefined);
  registerNotificationPolicyPersistence({ save });
  // Only an exact `false` turns `enabled` off, so 0 leaves it on. "loud" becomes the default mode,
  // and "yes" does not allow critical notifications.
  saveNotificationPolicy({
    enabled: 0,
    native: "loud",
    allowCritical: "yes",
    tiers: { finished: { native: false } },
    origins: { "extension:a": { enabled: false, native: "always" }, agent: "off" },
  });
  // The input has no `updates` tier, so that tier takes the values of `finished`.
  const quiet = { enabled: true, native: false };
  const policy = loadNotificationPolicy();
  expect(policy).toEqual({
    ...DEFAULT_NOTIFICATION_POLICY,
    tiers: { ...DEFAULT_NOTIFICATION_POLICY.tiers, finished: quiet, updates: quiet },
    origins: { "extension:a": { enabled: false } },
  });
  expect(save).toHaveBeenCalledWith(policy, expect.any(String));
  expect(notificationPolicyForOrigin(policy, { kind: "extension", extensionId: "a" }).enabled).toBe(
    false,
  );
  expect(notificationPolicyForOrigin(policy, { kind: "constructor" }).enabled).toBe(true);

  await openFreshAccount();
  // `toBe` proves that the default object itself is returned, not a copy of the other account's
  // policy.
  expect(loadNotificationPolicy()).toBe(DEFAULT_NOTIFICATION_POLICY);
});

test.each([
  ["nothing", async () => undefined, true, "never"],
  ["a save", async () => saveNotificationPolicy({ native: "always" }), true, "always"],
  ["an account switch", () => openFreshAccount(), false, "backgroundOnly"],
])("hydration with %s during the load", async (_name, meanwhile, result, native) => {
  const stored = deferred<unknown>();
  registerNotificationPolicyPersistence({ load: () => stored.promise });
  // Hydration is already waiting for the provider when `meanwhile` runs. A save in that time wins
  // over the loaded "never", and an account switch discards the load.
  const hydration = hydrateNotificationPolicy();
  await meanwhile();
  stored.resolve({ native: "never" });
  expect(await hydration).toBe(result);
  expect(loadNotificationPolicy().native).toBe(native);
});

// The leading space is ignored, and a word that is also an inherited object property falls into
// the "finished" tier like an unknown category.
test.each([
  [" execution.blocked", "needsYou"],
  ["execution.completed", "finished"],
  ["execution.eta", "updates"],
  ["workflow.failed", "failed"],
  ["upload.progress", "ambient"],
  ["constructor", "finished"],
])("%j is in tier %s", (category, tier) => {
  expect(notificationTierForCategory(category)).toBe(tier);
});
