/** The signed-in account's notification switches. A provider registered by the app stores them. */
import { activeAccountId } from "@zanvo/zoda/host/defaultHost";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { asRecord, isOneOf, isRecord, lookUp } from "@zanvo/zoda/lib/records";
import { createListeners } from "@zanvo/zoda/lib/store";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { normalizeZanvoLivePrivacy } from "../live/livePrivacy";
import type { ZanvoLivePrivacy } from "../live/liveTypes";
import {
  NATIVE_MODES,
  type NotificationNativeMode,
  type NotificationOrigin,
  type NotificationTargetScope,
  TARGET_SCOPES,
} from "./notificationRequest";
import type { ConfigurableTier, NotificationTier } from "./notificationTiers";

export const NOTIFICATION_POLICY_STORAGE_KEY = "zanvo-code:notification-policy:v1";
export const BROWSER_NOTIFICATION_NOTICE_DISMISSED_KEY =
  "zanvo-code:browser-notification-notice-dismissed:v1";

/**
 * The type and the runtime check both derive from this list, so a new target needs adding only
 * here.
 */
const DELIVERY_TARGETS = ["activeDevice", "desktopsFirst", "allDevices"] as const;
export type NotificationDeliveryTarget = (typeof DELIVERY_TARGETS)[number];

export interface TierNotificationPolicy {
  readonly enabled: boolean;
  readonly native: boolean;
}

/**
 * The switches for one origin, after its own entry has been laid over the general policy.
 */
export interface OriginNotificationPolicy {
  readonly enabled: boolean;
  readonly inApp: boolean;
  readonly native: NotificationNativeMode;
  readonly targetScope: NotificationTargetScope;
  readonly allowCritical: boolean;
}

/**
 * Saved and loaded policies both pass through `normalizePolicy`, so readers find every field
 * filled.
 */
export interface NotificationPolicy {
  readonly enabled: boolean;
  readonly inApp: boolean;
  readonly native: NotificationNativeMode;
  readonly defaultTargetScope: NotificationTargetScope;
  /** Sent with each heartbeat, so that the server can choose among the account's devices. */
  readonly deliveryTarget: NotificationDeliveryTarget;
  readonly allowCritical: boolean;
  readonly liveActivity: boolean;
  readonly lockScreenPrivacy: ZanvoLivePrivacy;
  readonly tiers: Readonly<Record<ConfigurableTier, TierNotificationPolicy>>;
  /** By `notificationOriginKey`. A stored entry keeps only `enabled`. */
  readonly origins: Readonly<Record<string, Partial<OriginNotificationPolicy>>>;
}

/**
 * Both methods are optional. Without `load` a hydration resolves to false, and without `save` a
 * policy lives only in memory.
 */
export interface NotificationPolicyPersistence {
  load?(accountId: string): Promise<unknown>;
  save?(policy: NotificationPolicy, accountId: string): Promise<unknown>;
}

/**
 * Built while the module loads, so it must stay below `DELIVERY_TARGETS`, which the normalization
 * reads. Above it, the access would throw.
 */
export const DEFAULT_NOTIFICATION_POLICY: NotificationPolicy = normalizePolicy({});

const saves = createListeners<[]>();
/**
 * Counts saves by account. A hydration compares the count before and after its wait to notice a
 * save in between.
 */
const saveCounts = new Map<string, number>();
/**
 * Holds one account's policy at a time. It is not cleared on an account switch; the stored id just
 * stops matching.
 */
let cached: { readonly accountId: string; readonly policy: NotificationPolicy } | null = null;
let persistence: NotificationPolicyPersistence | null = null;

/**
 * Until a save or a hydration fills the cache for the active account, the defaults apply.
 */
export function loadNotificationPolicy(): NotificationPolicy {
  return cached?.accountId === activeAccountId() ? cached.policy : DEFAULT_NOTIFICATION_POLICY;
}

/** Missing and invalid fields get their defaults. Does nothing without an active account. */
export function saveNotificationPolicy(value: unknown): void {
  const accountId = activeAccountId();
  if (!accountId) return;
  const policy = normalizePolicy(value);
  // Replaces the whole policy rather than merging: saving `{ native: "always" }` resets the other
  // fields to their defaults. The cache is set before the listeners run, so they read the new
  // policy.
  cached = { accountId, policy };
  saveCounts.set(accountId, (saveCounts.get(accountId) ?? 0) + 1);
  saves.emit();
  // The provider gets the normalized policy, not the given value, and nothing here waits for it to
  // finish.
  quietly(() => persistence?.save?.(policy, accountId));
}

/** Resolves to false when nothing could be loaded or the account is no longer the active one. */
export async function hydrateNotificationPolicy(
  forAccountId: string | null = activeAccountId(),
): Promise<boolean> {
  const accountId = forAccountId?.trim();
  if (!accountId || !persistence?.load) return false;
  // Must be read before the wait, or a save made during the load would go unnoticed and be
  // overwritten.
  const savesBefore = saveCounts.get(accountId);
  let stored: unknown;
  try {
    stored = await persistence.load(accountId);
  } catch {
    return false;
  }
  // The account may have changed during the load. Caching now would push out the policy of the
  // account that is active.
  if (activeAccountId() !== accountId) return false;
  // A policy saved while we waited is newer than the loaded one.
  if (stored && saveCounts.get(accountId) === savesBefore) {
    cached = { accountId, policy: normalizePolicy(stored) };
  }
  // True also when the provider had nothing stored or a newer save was kept.
  return true;
}

export function registerNotificationPolicyPersistence(
  provider: NotificationPolicyPersistence | null,
): void {
  // Swapping the provider leaves the cached policy as it is; only a later hydration reads from the
  // new one.
  persistence = provider;
}

/** The listener runs after each save, but not after a hydration. */
export const subscribeNotificationPolicy: (listener: () => void) => () => void = saves.subscribe;

/**
 * An app "b" of extension "a" gets "extension:a:app:b", while the agent's key is just "agent".
 * Stored entries are found by these keys, so changing the format would orphan them.
 */
export function notificationOriginKey({ kind, extensionId, appId }: NotificationOrigin): string {
  const extension = `extension:${extensionId ?? "unknown"}`;
  if (kind === "extensionApp") return `${extension}:app:${appId ?? "unknown"}`;
  return kind === "extension" ? extension : kind;
}

/**
 * An entry can turn its origin off but cannot turn it on while the general switch is off. The
 * other fields fall back to the general policy when the entry lacks them.
 */
export function notificationPolicyForOrigin(
  policy: NotificationPolicy,
  origin: NotificationOrigin,
): OriginNotificationPolicy {
  const entry = lookUp(policy.origins, notificationOriginKey(origin)) ?? {};
  return {
    enabled: policy.enabled && entry.enabled !== false,
    inApp: entry.inApp ?? policy.inApp,
    native: entry.native ?? policy.native,
    targetScope: entry.targetScope ?? policy.defaultTargetScope,
    allowCritical: entry.allowCritical ?? policy.allowCritical,
  };
}

export function notificationTierPolicy(
  policy: NotificationPolicy,
  tier: NotificationTier,
): TierNotificationPolicy {
  // This tier has no entry in the policy. It stays enabled but never goes to the system's
  // notifications.
  if (tier === "ambient") return { enabled: true, native: false };
  return normalizeTier(lookUp(policy.tiers, tier));
}

/**
 * Gives null instead of a default, so that the caller chooses the fallback: "loud" becomes null
 * here and "backgroundOnly" in `normalizePolicy`.
 */
export function normalizeNativeMode(value: unknown): NotificationNativeMode | null {
  return isOneOf(NATIVE_MODES, value) ? value : null;
}

export function normalizeTargetScope(value: unknown): NotificationTargetScope | null {
  return isOneOf(TARGET_SCOPES, value) ? value : null;
}

/**
 * False where there is no page window at all.
 */
export function isBrowserSandboxHost(): boolean {
  const page = pageWindow();
  return page !== null && typeof Reflect.get(page, "__zanvoBrowserStore") === "function";
}

/**
 * "default" is the browser's state before the user has answered. Once permission is granted or
 * denied there is nothing left to ask, and with mode "never" the permission would not be used.
 */
export function shouldShowBrowserNotificationPermissionNotice(input: {
  readonly supported: boolean;
  readonly permission: string;
  readonly dismissed: boolean;
  readonly notificationsEnabled: boolean;
  readonly nativeMode: NotificationNativeMode;
}): boolean {
  return (
    input.supported &&
    input.permission === "default" &&
    !input.dismissed &&
    input.notificationsEnabled &&
    input.nativeMode !== "never"
  );
}

export function normalizeDeliveryTarget(value: unknown): NotificationDeliveryTarget | null {
  return isOneOf(DELIVERY_TARGETS, value) ? value : null;
}

/**
 * Accepts any value, since stored data may be incomplete or malformed. Switches that default to on
 * go off only for an exact `false`; `allowCritical` goes on only for an exact `true`.
 */
function normalizePolicy(value: unknown): NotificationPolicy {
  const stored = asRecord(value);
  const tiers = asRecord(stored.tiers);
  return {
    enabled: stored.enabled !== false,
    inApp: stored.inApp !== false,
    native: normalizeNativeMode(stored.native) ?? "backgroundOnly",
    defaultTargetScope: normalizeTargetScope(stored.defaultTargetScope) ?? "currentDevice",
    deliveryTarget: normalizeDeliveryTarget(stored.deliveryTarget) ?? "activeDevice",
    allowCritical: stored.allowCritical === true,
    liveActivity: stored.liveActivity !== false,
    lockScreenPrivacy: normalizeZanvoLivePrivacy(stored.lockScreenPrivacy),
    tiers: {
      needsYou: normalizeTier(tiers.needsYou),
      finished: normalizeTier(tiers.finished),
      failed: normalizeTier(tiers.failed),
      // A policy without this tier keeps treating updates like finished work.
      updates: normalizeTier(tiers.updates === undefined ? tiers.finished : tiers.updates),
    },
    origins: Object.fromEntries(
      Object.entries(asRecord(stored.origins)).flatMap(([key, entry]) => {
        // An entry that is not a record, such as "off", is dropped. A record without a boolean
        // `enabled` stays as an empty entry, which changes nothing for its origin.
        if (!isRecord(entry)) return [];
        return [[key, typeof entry.enabled === "boolean" ? { enabled: entry.enabled } : {}]];
      }),
    ),
  };
}

/**
 * A missing or malformed tier has both switches on.
 */
function normalizeTier(value: unknown): TierNotificationPolicy {
  const { enabled, native } = asRecord(value);
  return { enabled: enabled !== false, native: native !== false };
}
