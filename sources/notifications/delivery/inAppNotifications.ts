/** The toasts and the notification history of the current account. */
import { isProductAvailable } from "@zanvo/zoda/desktop/productPolicy";
import { trimmedOrNull, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { type AccountEpoch, sameAccountEpoch } from "@zanvo/zoda/records/ownerScope";
import { persistExtensionUpdateNoticeDismissal } from "./extensionUpdateNotices";
import { loadHistoryMarkers } from "./historyMarkers";
import {
  type NotificationKind,
  type NotificationOrigin,
  notificationId,
} from "./notificationRequest";
import { toastDurationOf } from "./toastDuration";

const MAX_TOASTS = 5;
const MAX_READ_ENTRIES = 100;

export type NotificationScope = AccountEpoch;

export interface InAppNotification {
  /**
   * Unique within each list: recording an id again replaces the earlier entry.
   */
  readonly id: string;
  readonly title: string;
  readonly body?: string;
  readonly kind: NotificationKind;
  readonly origin?: NotificationOrigin;
  readonly deepLink?: string;
  readonly category?: string;
  readonly data?: UnknownRecord;
  /** Only toasts carry it. */
  readonly action?: UnknownRecord;
  readonly createdAt: number;
  /**
   * Absent while unread. A value of 0 counts as unread too, since the code tests for truthiness.
   */
  readonly readAt?: number;
  readonly scope: NotificationScope;
}

export type InAppNotificationInput = Partial<InAppNotification> &
  Pick<InAppNotification, "title" | "kind">;

export interface NotificationCenterSnapshot {
  /** The toasts, oldest first. */
  readonly notifications: readonly InAppNotification[];
  /** In the order recorded. */
  readonly history: readonly InAppNotification[];
  /**
   * Recounted from `history` at each change of the lists; toasts do not count.
   */
  readonly unreadCount: number;
  readonly scope: NotificationScope;
}

type Lists = Pick<NotificationCenterSnapshot, "notifications" | "history">;

const center = createStore(emptySnapshot({ accountId: null, runtimeEpoch: 0 }));
/**
 * Filtering builds a new object, so the result is kept per raw snapshot. Subscribers that compare
 * by identity would otherwise see a change at each read.
 */
const visibleSnapshots = new WeakMap<NotificationCenterSnapshot, NotificationCenterSnapshot>();
/**
 * Belongs to the account of the current scope and is replaced when the account changes.
 */
let markers = loadHistoryMarkers(null);

/** The same object until the scope changes. */
export function getNotificationCenterScope(): NotificationScope {
  return center.getSnapshot().scope;
}

export function isCurrentNotificationScope(scope: NotificationScope): boolean {
  return sameAccountEpoch(scope, getNotificationCenterScope());
}

/** A different scope empties the toasts and the history. */
export function setNotificationCenterScope(value: Partial<NotificationScope> | null): void {
  const scope = normalizeScope(value);
  // Scopes are compared by value, so setting an equal one keeps the lists and the scope object.
  if (isCurrentNotificationScope(scope)) return;
  // A new epoch alone keeps the markers. They are replaced before `center.set`, so that a listener
  // that records at once already meets those of the new account.
  if (scope.accountId !== getNotificationCenterScope().accountId) {
    markers = loadHistoryMarkers(scope.accountId);
  }
  center.set(emptySnapshot(scope));
}

/** Leaves out the producers that this build does not offer. The same object until a change. */
export function getNotificationCenterSnapshot(): NotificationCenterSnapshot {
  const raw = center.getSnapshot();
  // Visibility is therefore worked out once per raw snapshot, and the result holds until the
  // center changes again.
  const visible = visibleSnapshots.get(raw) ?? withoutHiddenProducers(raw);
  visibleSnapshots.set(raw, visible);
  return visible;
}

export const subscribeNotificationCenter: (listener: () => void) => () => void = center.subscribe;

export function useNotificationCenterSnapshot(): NotificationCenterSnapshot {
  return useStore({ getSnapshot: getNotificationCenterSnapshot, subscribe: center.subscribe });
}

/** An item of another scope, or one that the user removed earlier, is silently refused. */
export function recordNotification(input: InAppNotificationInput): string {
  const item = buildItem(input, true);
  if (isCurrentNotificationScope(item.scope) && !markers.isRemoved(item.id)) {
    install({ history: mergeIntoHistory(item) });
  }
  // Returned even when the item was refused, so an id does not prove that anything was recorded.
  return item.id;
}

export function pushInAppNotification(
  input: InAppNotificationInput,
  options: { readonly recordHistory?: boolean; readonly ignoreHistoryMarkers?: boolean } = {},
): string {
  // With `ignoreHistoryMarkers`, an earlier removal does not refuse the item, and an earlier
  // reading does not make it arrive read.
  const markersApply = !options.ignoreHistoryMarkers;
  const item = buildItem(input, markersApply);
  if (isCurrentNotificationScope(item.scope) && !(markersApply && markers.isRemoved(item.id))) {
    // Both lists go in with one update, so listeners do not see the toast before its history
    // entry.
    install({
      notifications: mergeIntoToasts(item),
      ...(options.recordHistory !== false && { history: mergeIntoHistory(item) }),
    });
  }
  return item.id;
}

/**
 * Takes away only the toast; the history entry keeps its read state.
 */
export function dismissInAppNotification(id: string): void {
  const { notifications } = center.getSnapshot();
  const remaining = without(notifications, id);
  if (remaining.length < notifications.length) install({ notifications: remaining });
}

/** With `remember`, the notification also arrives read when it is recorded again. */
export function markNotificationRead(
  id: string,
  { remember = false }: { readonly remember?: boolean } = {},
): void {
  markRead((entry) => entry.id === id, remember);
}

export function markAllNotificationsRead(): void {
  markRead(() => true, true);
}

export function markNotificationsRead(matches: (entry: InAppNotification) => boolean): void {
  markRead(matches, false);
}

/** The same id is refused from now on. */
export function removeNotificationFromHistory(id: string): void {
  const { history, notifications } = center.getSnapshot();
  const entry = history.find((each) => each.id === id);
  // An id that exists only as a toast also ends here: no marker is set and the toast stays.
  if (!entry) return;
  markers.markRemoved(id, Date.now());
  reportDismissed([entry]);
  install({ history: without(history, id), notifications: without(notifications, id) });
}

/** Sets no markers, so a cleared notification shows again when it is recorded again. */
export function clearNotificationHistory(
  matches: (entry: InAppNotification) => boolean = () => true,
): void {
  const { history } = center.getSnapshot();
  const cleared = history.filter(matches);
  if (cleared.length === 0) return;
  reportDismissed(cleared);
  // Only the history shrinks; toasts of the cleared entries stay on display.
  install({ history: history.filter((entry) => !cleared.includes(entry)) });
}

export function isNotificationProducerVisible(producerId: string | null | undefined): boolean {
  return producerId !== "app.zanvo-shift" || isProductAvailable("shift");
}

function markRead(matches: (entry: InAppNotification) => boolean, remember: boolean): void {
  const { history } = center.getSnapshot();
  // Holds the entry objects themselves, so the `map` below can recognize them by identity. Entries
  // already read are left out and keep their first time.
  const unread = new Set(history.filter((entry) => !entry.readAt && matches(entry)));
  if (unread.size === 0) return;
  const readAt = Date.now();
  if (remember)
    markers.markRead(
      [...unread].map(({ id }) => id),
      readAt,
    );
  reportDismissed(unread);
  install({ history: history.map((entry) => (unread.has(entry) ? { ...entry, readAt } : entry)) });
}

function reportDismissed(entries: Iterable<InAppNotification>): void {
  for (const { category, data } of entries) persistExtensionUpdateNoticeDismissal(category, data);
}

function buildItem(input: InAppNotificationInput, markersApply: boolean): InAppNotification {
  const { title, body, kind, origin, deepLink, category, data, action } = input;
  // A blank id gets a new one, so that unnamed notifications do not replace one another.
  const id = trimmedOrNull(input.id) ?? notificationId("inapp");
  // A time given by the caller wins over the remembered one.
  const readAt = input.readAt || (markersApply ? markers.readAt(id) : undefined);
  return {
    id,
    title,
    ...(body && { body }),
    kind,
    ...(origin && { origin }),
    ...(deepLink && { deepLink }),
    ...(category && { category }),
    ...(data && { data }),
    ...(action && { action }),
    createdAt: input.createdAt ?? Date.now(),
    ...(readAt && { readAt }),
    scope: normalizeScope(input.scope ?? getNotificationCenterScope()),
  };
}

/**
 * Trims read entries only. With 101 of them read at times 1 to 101, the sort puts the newest
 * first, so the one read at 1 falls behind the first 100 and goes. The sort works on the filtered
 * copy, which leaves the history in its recorded order.
 */
function mergeIntoHistory({ action: _action, ...item }: InAppNotification): InAppNotification[] {
  const entries = replaceAtEnd(center.getSnapshot().history, item);
  const excess = new Set(
    entries
      .filter(({ readAt }) => readAt)
      .sort((a, b) => (b.readAt ?? 0) - (a.readAt ?? 0) || b.createdAt - a.createdAt)
      .slice(MAX_READ_ENTRIES),
  );
  return entries.filter((entry) => !excess.has(entry));
}

/** What fades by itself gives way first, so that good news pushes out nothing that waits for the user. */
function mergeIntoToasts(item: InAppNotification): InAppNotification[] {
  const { notifications } = center.getSnapshot();
  // A hidden toast would take one of the five places without being seen. An earlier toast with the
  // same id goes as well.
  if (!isVisible(item)) return without(notifications, item.id);
  const toasts = replaceAtEnd(notifications, item);
  if (toasts.length <= MAX_TOASTS) return toasts;
  // Each push adds at most one toast, so dropping one restores the limit. When five toasts wait
  // for the user, a new one that fades is itself the first match and does not appear.
  const dropped = toasts.find((toast) => toastDurationOf(toast) !== null) ?? toasts[0];
  return toasts.filter((toast) => toast !== dropped);
}

/** A repeated execution update is the same news, so it keeps its time and its read state. */
function replaceAtEnd(list: readonly InAppNotification[], item: InAppNotification) {
  // Take "execution.checkpoint", created at 1, read, and recorded again with time 2: the new
  // content replaces the old, but `createdAt` stays 1 and the entry stays read. In either case the
  // item moves to the end of the list.
  const earlier = item.category?.startsWith("execution.") && list.find(({ id }) => id === item.id);
  const kept = earlier && {
    createdAt: earlier.createdAt,
    ...(earlier.readAt && { readAt: earlier.readAt }),
  };
  return [...without(list, item.id), { ...item, ...kept }];
}

/**
 * Builds a new array even when nothing matches, so callers compare lengths to detect a change.
 */
function without(list: readonly InAppNotification[], id: string): InAppNotification[] {
  return list.filter((item) => item.id !== id);
}

function install(lists: Partial<Lists>): void {
  center.update((current) => withLists(current, lists));
}

function withLists(
  snapshot: NotificationCenterSnapshot,
  lists: Partial<Lists>,
): NotificationCenterSnapshot {
  // The unread count must come from the merged history, since `lists` may contain toasts alone.
  const next = { ...snapshot, ...lists };
  return { ...next, unreadCount: next.history.filter(({ readAt }) => !readAt).length };
}

function withoutHiddenProducers(raw: NotificationCenterSnapshot): NotificationCenterSnapshot {
  // Returning `raw` itself keeps its identity. Otherwise `withLists` recounts, so hidden entries
  // do not add to the unread count.
  if (raw.history.every(isVisible) && raw.notifications.every(isVisible)) return raw;
  return withLists(raw, {
    history: raw.history.filter(isVisible),
    notifications: raw.notifications.filter(isVisible),
  });
}

function isVisible({ origin }: InAppNotification): boolean {
  // An `appId` decides even when there is also an `extensionId`. An item with neither is visible.
  return isNotificationProducerVisible(origin?.appId ?? origin?.extensionId);
}

function emptySnapshot(scope: NotificationScope): NotificationCenterSnapshot {
  return { notifications: [], history: [], unreadCount: 0, scope };
}

function normalizeScope(scope: Partial<NotificationScope> | null): NotificationScope {
  // A missing epoch becomes 0, and below so do -3 and 1.5, so that such scopes compare as equal.
  const epoch = scope?.runtimeEpoch ?? 0;
  return {
    accountId: trimmedOrNull(scope?.accountId),
    runtimeEpoch: Number.isSafeInteger(epoch) ? Math.max(0, epoch) : 0,
  };
}
