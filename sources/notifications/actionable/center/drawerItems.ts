/** Folds the server's notifications and the in-app history into one list without duplicates. */
import { isInteger } from "@zanvo/zoda/workflow/jsonValues";
import {
  type InAppNotification,
  isNotificationProducerVisible,
} from "../../delivery/inAppNotifications";
import { filterNotificationsByApplication, timeOf } from "../items/itemLists";
import { normalizeItem } from "../items/itemReader";
import { type ActionableNotification, isTerminal } from "../items/itemTypes";

type Items = readonly ActionableNotification[];

export type ActionableNotificationFilter =
  { readonly kind: "all" } | { readonly kind: "app"; readonly applicationId?: string };

export interface DrawerView {
  readonly filter: ActionableNotificationFilter;
  readonly now: number;
  readonly currentApplicationId: string;
}

const SOURCE_NAMES: ReadonlyMap<string, string> = new Map([
  ["app.zanvo-code", "Zanvo Zoda"],
  ["app.zanvo-workflow-runtime", "Zanvo Flow"],
  ["app.zanvo-workflow-designer", "Zanvo Flow"],
  ["app.zanvo-pi", "Zanvo PI"],
]);

/** For a list made by `visibleItems`: the ids left out of it, which hide their history entries too. */
const hiddenIds = new WeakMap<Items, readonly string[]>();

export function notificationSourceName(
  item: Pick<ActionableNotification, "sourceApplicationId" | "sourceLabel">,
): string | null {
  // The fixed name wins over a label that the item brings along. An id outside the table falls
  // back to that label, and to null when there is none.
  return SOURCE_NAMES.get(item.sourceApplicationId) ?? item.sourceLabel ?? null;
}

export function hasVisibleSource(item: ActionableNotification): boolean {
  return isNotificationProducerVisible(item.sourceApplicationId);
}

/** No timer runs for `expiresAt`: an item is shown as expired whenever it is next looked at. */
export function withTimeExpiry(item: ActionableNotification, now: number): ActionableNotification {
  // The bound is inclusive: with `expiresAt` 1000 an item is due at 1000 and still open at 999. An
  // item in a terminal state keeps that state, and the stored object is never changed, as a copy
  // carries "expired".
  const isDue = isInteger(item.expiresAt) && item.expiresAt <= now;
  return isDue && !isTerminal(item) ? { ...item, state: "expired" } : item;
}

export function visibleItems(stored: Items, now: number): Items {
  const visible = stored.filter(hasVisibleSource).map((item) => withTimeExpiry(item, now));
  // The entry belongs to this exact array. A filtered or copied list has none, so callers must
  // hand on the returned list itself. Being weak, the map does not keep old lists alive.
  hiddenIds.set(
    visible,
    stored.filter((item) => !hasVisibleSource(item)).map(({ id }) => id),
  );
  return visible;
}

export function localSourceOf({ origin }: InAppNotification): string | undefined {
  // `||` lets an empty `appId` fall through to the extension id. When both are empty the result is
  // undefined, which callers can replace by the current application.
  return origin?.appId || origin?.extensionId || undefined;
}

export function itemFromHistory(
  entry: InAppNotification,
  currentApplicationId: string,
): ActionableNotification {
  const { id, title, body, category, deepLink, readAt } = entry;
  // The record is shaped like a server notification so that the same normalizer handles both. A
  // category "build" gives the group "cat:build"; without a category the entry's own id makes a
  // group of its own.
  const record = {
    id,
    title,
    body,
    category,
    deepLink,
    readAt,
    accountId: entry.scope.accountId,
    severity: entry.kind,
    sourceApplicationId: localSourceOf(entry),
    sourceLabel: entry.origin?.label ?? entry.origin?.kind,
    state: readAt ? "read" : "unread",
    occurredAt: entry.createdAt,
    localOnly: true,
    groupKey: category ? `cat:${category}` : `id:${id}`,
  };
  return normalizeItem(record, currentApplicationId);
}

/** The history entries of visible sources that none of the items stands for. */
export function unshadowedHistory(
  history: readonly InAppNotification[],
  items: Items,
  currentApplicationId: string,
): InAppNotification[] {
  // Hidden ids count as known too, otherwise an item left out for its source would come back
  // through its history entry.
  const known = new Set([...items.map(({ id }) => id), ...(hiddenIds.get(items) ?? [])]);
  return history.filter(
    (entry) =>
      !known.has(entry.id) &&
      isNotificationProducerVisible(localSourceOf(entry) ?? currentApplicationId),
  );
}

/** Newest first. */
export function composeDrawer(
  history: readonly InAppNotification[],
  items: Items,
  { filter, now, currentApplicationId }: DrawerView,
): ActionableNotification[] {
  // Expiry plays no part here, so expired items stay in the drawer; dismissed ones do not.
  const isShown = (item: ActionableNotification) =>
    hasVisibleSource(item) && item.state !== "dismissed";
  const remote = filterNotificationsByApplication(
    items.filter(isShown),
    filter.kind === "app" ? filter.applicationId : null,
  );
  // Two kinds of items suppress a history entry with the same id: those listed, and those
  // dismissed or from a hidden source. An item that is missing merely because of the application
  // filter does not. With the filter on A, a history entry of A still shows although the stored
  // item with its id belongs to B.
  const shadows = new Set(
    [...remote, ...items.filter((item) => !isShown(item))].map(({ id }) => id),
  );
  // This matters for a list from `visibleItems`, which no longer contains the hidden items. When
  // the raw stored items are passed, the step above has already caught them.
  for (const id of hiddenIds.get(items) ?? []) shadows.add(id);

  // Entries are converted before they are filtered, because the source is judged on the normalized
  // item.
  const local = history
    .filter(({ id }) => !shadows.has(id))
    .map((entry) => itemFromHistory(entry, currentApplicationId))
    .filter(
      (item) =>
        hasVisibleSource(item) &&
        (filter.kind === "all" || item.sourceApplicationId === filter.applicationId),
    );
  // Equal times are ordered by id, so the list does not jump between two calls. The sort works on
  // a new array and leaves the inputs as they were.
  return [...remote.map((item) => withTimeExpiry(item, now)), ...local].sort(
    (a, b) => timeOf(b) - timeOf(a) || a.id.localeCompare(b.id),
  );
}
