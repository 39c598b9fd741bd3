/** Configures and reads the center of actionable notifications. */
import { asArray } from "@zanvo/zoda/lib/records";
import type {
  InAppNotification,
  NotificationCenterSnapshot,
} from "../../delivery/inAppNotifications";
import { dedupeNotifications } from "../items/itemLists";
import type { ActionableNotification } from "../items/itemTypes";
import type { ActionableNotificationTransport } from "../transport/transportTypes";
import {
  type ActionableNotificationCenterSnapshot,
  center,
  emptyState,
  normalized,
  publish,
  snapshots,
} from "./centerState";
import {
  type ActionableNotificationFilter,
  composeDrawer,
  hasVisibleSource,
  itemFromHistory,
  unshadowedHistory,
} from "./drawerItems";

export interface ActionableNotificationCenterOptions {
  readonly now?: () => number;
  readonly currentApplicationId?: string;
  /** Null removes the transport; absent leaves it. */
  readonly transport?: ActionableNotificationTransport | null;
}

/** A listener's failure reaches the caller of the operation that published. */
export const subscribeActionableNotificationCenter = snapshots.subscribe;
export const getActionableNotificationCenterSnapshot = snapshots.getSnapshot;

/**
 * Each call publishes once, even when no option is given. A falsy clock or an empty application id
 * leaves the value already set.
 */
export function configureActionableNotificationCenter({
  now,
  currentApplicationId,
  transport,
}: ActionableNotificationCenterOptions = {}): void {
  if (now) center.now = now;
  if (currentApplicationId) center.currentApplicationId = currentApplicationId;
  if (transport !== undefined) replaceTransport(transport);
  publish();
}

/**
 * Raising the generation turns `isCurrent` false for operations that are still waiting on the
 * earlier transport, so their late results are dropped. Stored items and queued answers stay in
 * place here, unlike in a reset.
 */
function replaceTransport(transport: ActionableNotificationTransport | null): void {
  center.transport = transport;
  center.generation += 1;
  center.coverage = [];
  // An overtaken refresh returns without ending itself, so the flag would stay true unless it were
  // cleared here.
  center.refreshing = false;
  // With items still in store the earlier status stands until the next refresh; "loading" is for
  // an empty center.
  if (!transport) center.loadStatus = "unavailable";
  else if (center.items.length === 0) center.loadStatus = "loading";
}

/** Forgets everything of the account, queued answers included. Listeners stay subscribed. */
export function resetActionableNotificationCenter(): void {
  // The fields are overwritten in place because the other modules hold a reference to this same
  // object. The generation goes on from its last value instead of restarting, otherwise an
  // operation begun before the reset could still take itself for current.
  Object.assign(center, emptyState(center.generation + 1));
  publish();
}

export function setActionableNotificationFilter(filter: ActionableNotificationFilter): void {
  // The filter is rebuilt from its known fields, so extra properties are not stored and a kind
  // other than "app" becomes "all".
  center.filter =
    filter.kind === "app" ? { kind: "app", applicationId: filter.applicationId } : { kind: "all" };
  publish();
}

export function hydrateActionableNotifications(
  records: readonly unknown[],
  { replace = true } = {},
): void {
  const items = asArray(records).map(normalized);
  center.items = replace ? items : dedupeNotifications([...center.items, ...items]);
  // This needs the new items in place, since the queue is compared with what the center now holds.
  center.replayQueue.dropResolved(center.items);
  center.loadStatus = "ready";
  center.coverage = [];
  publish();
}

export function toActionableFromLocal(entry: InAppNotification): ActionableNotification {
  return itemFromHistory(entry, center.currentApplicationId);
}

export function composeNotificationDrawerItems(
  history: readonly InAppNotification[] = [],
  items = center.items,
  filter = center.filter,
  now = center.now(),
): ActionableNotification[] {
  return composeDrawer(asArray(history), asArray(items), {
    filter,
    now,
    currentApplicationId: center.currentApplicationId,
  });
}

/** A notification that both centers know counts once. */
export function combinedNotificationUnreadCount(
  inApp: NotificationCenterSnapshot,
  actionable: ActionableNotificationCenterSnapshot,
): number {
  if (inApp.unreadCount === 0) return actionable.unreadCount;
  // Pass `allItems` as the snapshot holds it: the ids of hidden sources are looked up by that very
  // array, and a copy would lose them. With 2 unread actionable items and 3 unread visible history
  // entries, one of which shares its id with an actionable item, the result is 2 + 2 = 4.
  const local = unshadowedHistory(
    inApp.history,
    actionable.allItems,
    actionable.currentApplicationId,
  );
  return actionable.unreadCount + local.filter((entry) => !entry.readAt).length;
}

/**
 * Gives each source id once, in sorted order. Empty ids are dropped, and so are sources that the
 * drawer would not show.
 */
export function listActionableApplicationFilters(items = center.items): string[] {
  return [
    ...new Set(
      asArray(items)
        .filter(hasVisibleSource)
        .map((item) => item.sourceApplicationId),
    ),
  ]
    .filter(Boolean)
    .sort();
}
