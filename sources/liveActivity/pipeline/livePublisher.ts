/** Delivers live snapshots to the phone's widgets and summary notification, throttled and in order. */
import { currentAccountKey } from "@zanvo/zoda/host/readOwnerScope";
import { createSerialQueue } from "@zanvo/zoda/lib/concurrency";
import { createLog } from "@zanvo/zoda/lib/log";
import {
  serializeZanvoLiveNotification,
  serializeZanvoLiveSnapshot,
  zanvoLiveFingerprint,
} from "@zanvo/zoda/notifications/live/livePrivacy";
import {
  buildZanvoLiveSnapshot,
  zanvoLiveHasWork,
} from "@zanvo/zoda/notifications/live/liveSnapshot";
import {
  setZanvoLiveSummaryActive,
  setZanvoLiveSummaryTaskIds,
} from "@zanvo/zoda/notifications/live/liveSummaryState";
import type { ZanvoLiveSnapshot } from "@zanvo/zoda/notifications/live/liveTypes";
import { zanvoLiveApprovalController } from "./liveApprovalController";
import { configureZanvoLive, liveDependencies } from "./liveDependencies";
import { resetQuickAskForTests } from "./liveQuickAsk";

/** The native module uses these two; no call passes them. */
export const ZANVO_LIVE_NOTIFICATION_ID = "zanvo-live-summary";
export const ZANVO_LIVE_CHANNEL_ID = "zanvo-live-status";

const PUBLISH_INTERVAL_MS = 1200;

const log = createLog("live summary");

interface OwnedSnapshot {
  readonly snapshot: ZanvoLiveSnapshot;
  readonly owner: string;
}

let latest: OwnedSnapshot | null = null;
let everPublished = false;
/** Names what was last handed to delivery, so that a repeat costs nothing. */
let lastKey: string | null = null;
let lastDeliveryAt = 0;
let trailingTimer: ReturnType<typeof setTimeout> | null = null;
let inOrder = createSerialQueue();

/** The snapshot must have gone through the approval controller's `prepare`. */
export function publishZanvoLiveSnapshot(snapshot: ZanvoLiveSnapshot): void {
  everPublished = true;
  latest = { snapshot, owner: currentAccountKey() };
  publishLatest();
}

export function republishZanvoLive(): void {
  lastKey = null;
  publishLatest();
}

/** Withdraws the notification. The widgets keep what they were given. */
export function cancelZanvoLive(): void {
  zanvoLiveApprovalController.clear();
  stopTimer();
  lastKey = null;
  void inOrder(cancelNative);
}

/** For lock and sign-out: also takes the account's names off the widgets and the tile. */
export function eraseZanvoLive(): void {
  cancelZanvoLive();
  latest = null;
  const empty = buildZanvoLiveSnapshot({ now: liveDependencies.now(), sessions: [] });
  void inOrder(() => updateSurfaces(empty));
}

/** Cancels a summary that an earlier process left behind. Returns whether it did. */
export function reconcileZanvoLiveAtStartup({ signedIn }: { readonly signedIn: boolean }): boolean {
  if (signedIn || everPublished) return false;
  cancelZanvoLive();
  return true;
}

/** Settles once every delivery and cancellation queued so far has finished. */
export function flushZanvoLive(): Promise<void> {
  return inOrder(() => undefined);
}

export function resetZanvoLiveForTests(): void {
  zanvoLiveApprovalController.clear();
  stopTimer();
  latest = null;
  everPublished = false;
  lastKey = null;
  lastDeliveryAt = 0;
  inOrder = createSerialQueue();
  configureZanvoLive({});
  resetQuickAskForTests();
  recordShown(null);
}

function publishLatest(): void {
  if (latest && !isOfCurrentAccount(latest)) latest = null;
  const next = latest;
  if (!next) return;
  const eligibility = liveDependencies.isEligible() ? "on" : "off";
  const key = `${eligibility}|${next.owner}|${zanvoLiveFingerprint(next.snapshot)}`;
  if (key === lastKey) {
    stopTimer();
    return;
  }

  const now = liveDependencies.now();
  const elapsed = now - lastDeliveryAt;
  // A negative value means that the clock was set back.
  if (zanvoLiveHasWork(next.snapshot) && elapsed >= 0 && elapsed < PUBLISH_INTERVAL_MS) {
    trailingTimer ??= setTimeout(() => {
      trailingTimer = null;
      publishLatest();
    }, PUBLISH_INTERVAL_MS - elapsed);
    return;
  }

  stopTimer();
  lastKey = key;
  lastDeliveryAt = now;
  inOrder(() => deliver(next)).catch((error) => {
    log.warn("The summary could not be delivered.", error);
    if (lastKey === key) lastKey = null;
  });
}

async function deliver(owned: OwnedSnapshot): Promise<void> {
  if (!isOfCurrentAccount(owned)) return cancelNative();
  const forSurfaces = zanvoLiveApprovalController.forDelivery(owned.snapshot);
  await updateSurfaces(forSurfaces);

  // The approval may have been answered or replaced while we waited.
  const snapshot = zanvoLiveApprovalController.forDelivery(forSurfaces);
  const native = liveDependencies.native();
  const wanted =
    isOfCurrentAccount(owned) && liveDependencies.isEligible() && zanvoLiveHasWork(snapshot);
  if (!native || !wanted) return cancelNative();

  const show = async () => native.show(serializeZanvoLiveNotification(snapshot));
  const shown = (await show().catch(() => false)) !== false;
  recordShown(shown ? snapshot : null);
  if (!shown) lastKey = null;
}

async function updateSurfaces(snapshot: ZanvoLiveSnapshot): Promise<void> {
  await liveDependencies.setSnapshot(serializeZanvoLiveSnapshot(snapshot)).catch(() => undefined);
}

async function cancelNative(): Promise<void> {
  recordShown(null);
  try {
    await liveDependencies.native()?.cancel();
  } catch (error) {
    log.warn("The summary could not be withdrawn.", error);
  }
}

function recordShown(snapshot: ZanvoLiveSnapshot | null): void {
  setZanvoLiveSummaryActive(snapshot !== null);
  setZanvoLiveSummaryTaskIds(snapshot?.tasks.map(({ id }) => id) ?? []);
}

function isOfCurrentAccount({ owner }: OwnedSnapshot): boolean {
  return owner === currentAccountKey();
}

function stopTimer(): void {
  if (trailingTimer !== null) clearTimeout(trailingTimer);
  trailingTimer = null;
}
