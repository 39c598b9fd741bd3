/** Marks notifications read and removes them, keeping the in-app history in step. */
import {
  getNotificationCenterScope,
  markAllNotificationsRead,
  markNotificationRead,
  removeNotificationFromHistory,
} from "../../delivery/inAppNotifications";
import type { ActionableNotification } from "../items/itemTypes";
import { isOfflineFailure } from "../transport/failures";
import {
  captureTransport,
  center,
  normalized,
  publish,
  storedItem,
  storeItem,
} from "./centerState";
import { visibleItems } from "./drawerItems";

/** Offline, the item is marked read on this client only. Any other failure rejects. */
export async function markActionableNotificationRead(id: string): Promise<void> {
  const scope = getNotificationCenterScope();
  const { transport, isCurrent } = captureTransport();
  const stillUnread = () => {
    const item = isCurrent() ? storedItem(id) : undefined;
    return item?.state === "unread" ? item : undefined;
  };
  if (!stillUnread()) return;
  const readAt = center.now();

  let acknowledged: ActionableNotification | undefined;
  try {
    if (transport?.ack) acknowledged = await transport.ack(id);
  } catch (error) {
    if (!stillUnread()) return;
    if (!isOfflineFailure(error)) throw error;
    center.offline = true;
  }

  const item = stillUnread();
  if (!item) return;
  storeItem(
    acknowledged?.id === id
      ? normalized({ ...acknowledged, readAt })
      : { ...item, state: "read", readAt },
  );
  if (getNotificationCenterScope() === scope) markNotificationRead(id, { remember: true });
  publish();
}

/** Marks locally first; the server's responses and failures change nothing. */
export async function markAllActionableNotificationsRead(): Promise<void> {
  const { transport } = center;
  const readAt = center.now();
  const unread = visibleItems(center.items, readAt).filter(({ state }) => state === "unread");
  const ids = new Set(unread.map(({ id }) => id));
  markAllNotificationsRead();
  if (ids.size === 0) return;

  center.items = center.items.map((item) =>
    ids.has(item.id) ? { ...item, state: "read", readAt } : item,
  );
  publish();
  await Promise.allSettled([...ids].map(async (id) => transport?.ack?.(id)));
}

/** The item stays stored as "dismissed", so that a later listing does not bring it back. */
export async function removeActionableNotification(id: string): Promise<void> {
  const scope = getNotificationCenterScope();
  const { transport, isCurrent } = captureTransport();
  const state = storedItem(id)?.state;
  if (!state || state === "dismissed") return;
  if (!transport?.dismiss) throw new Error("Notification removal is unavailable.");

  await transport.dismiss(id);
  const item = storedItem(id);
  if (!isCurrent() || !item) return;
  storeItem({ ...item, state: "dismissed" });
  if (getNotificationCenterScope() === scope) removeNotificationFromHistory(id);
  publish();
}

/** Drops the consumer's items together with their queued and recorded answers. */
export function removeConsumerItems(consumerId: string): void {
  if (!consumerId) return;
  const ids = new Set(
    center.items.filter((item) => item.consumerId === consumerId).map(({ id }) => id),
  );
  center.items = center.items.filter((item) => item.consumerId !== consumerId);
  for (const id of ids) center.replayQueue.drop(id);
  for (const [key, { notification }] of center.settledAnswers) {
    if (notification && ids.has(notification.id)) center.settledAnswers.delete(key);
  }
  publish();
}
