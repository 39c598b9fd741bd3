/** Which notifications a center lists, and what it says about their sources. */
import {
  type ActionableNotification,
  type ActionableNotificationCenterSnapshot,
  composeNotificationDrawerItems,
} from "../actionable/actionableCenter";
import type { InAppNotification } from "../delivery/inAppNotifications";
import { displaySeverity, notificationNeedsYou, waitsForUser } from "./rowText";
import { isWorkflowRun } from "./targetRoutes";

/**
 * Counts only updates that are no longer unread. With 11 read updates and 3 unread ones, the
 * oldest read one goes and 13 rows stay.
 */
const MAX_READ_UPDATES = 10;

/** "important" is what needs the user or reports a warning or an error. */
export type NotificationAttention = "all" | "updates" | "needs-you" | "important";

export interface NotificationSelection {
  readonly attention?: NotificationAttention;
  /** Only what is unread or needs the user. */
  readonly unreadOnly?: boolean;
  /**
   * Left out, slice(0, undefined) keeps the whole list; 0 leaves no rows but those that
   * waitingFirst puts on top.
   */
  readonly limit?: number;
  /** Lists what waits for the user on top, and does not count it towards the limit. */
  readonly waitingFirst?: boolean;
  /** Replaces the filter that the user chose with the chips. */
  readonly applicationFilter?: {
    readonly kind: "apps";
    readonly applicationIds: readonly string[];
  };
  readonly hideRunResults?: boolean;
}

export function selectNotifications(
  history: readonly InAppNotification[],
  center: ActionableNotificationCenterSnapshot,
  selection: NotificationSelection,
): ActionableNotification[] {
  const { attention = "all", unreadOnly, limit, applicationFilter, hideRunResults } = selection;
  // With an applicationFilter the center is asked for "all", since otherwise the chips' filter
  // would narrow the list first and both would apply.
  const items = composeNotificationDrawerItems(
    history,
    center.allItems,
    applicationFilter ? { kind: "all" } : center.filter,
  )
    .filter(
      (item) =>
        !applicationFilter || applicationFilter.applicationIds.includes(item.sourceApplicationId),
    )
    .filter((item) => !(hideRunResults && isWorkflowRun(item)))
    .filter((item) => !unreadOnly || item.state === "unread" || notificationNeedsYou(item))
    .filter((item) => hasAttention(item, attention));
  // Old updates go before the limit is applied, so they take no places from rows that can be
  // shown.
  const selected = attention === "updates" ? withoutOldUpdates(items) : items;
  if (!selection.waitingFirst) return selected.slice(0, limit);
  const others = selected.filter((item) => !waitsForUser(item));
  // With limit 2, three waiting items and five others give five rows: all three waiting ones, then
  // two others. Both parts keep their order.
  return [...selected.filter(waitsForUser), ...others.slice(0, limit)];
}

export function isSourceAvailable(
  item: ActionableNotification,
  { offline, loadStatus, coverage }: ActionableNotificationCenterSnapshot,
): boolean {
  if (item.localOnly) return true;
  if (offline) return false;
  // Outside a partial listing one status speaks for all server items, so "loading" and "error"
  // both make them unavailable.
  if (loadStatus !== "partial") return loadStatus === "ready";
  // An item whose consumer has no coverage entry counts as unavailable.
  return coverage.some(
    ({ consumerId, status }) => consumerId === item.consumerId && status === "ready",
  );
}

/**
 * Denied access is checked before offline, so it wins when both hold. Null means there is nothing
 * to report.
 */
export function sourceStatusText(
  { offline, loadStatus }: ActionableNotificationCenterSnapshot,
  hasItems: boolean,
): string | null {
  if (loadStatus === "denied") return "Access to account notifications was denied.";
  if (offline) return "Connection unavailable. Responses will be rechecked after reconnection.";
  switch (loadStatus) {
    case "partial":
      return "Some notification sources are unavailable. Available and saved items are shown.";
    case "error":
      return hasItems
        ? "Notifications could not be refreshed. Saved items are shown."
        : "Account notifications are unavailable.";
    case "unavailable":
      return "Account notifications are not available here.";
    default:
      return null;
  }
}

function hasAttention(item: ActionableNotification, attention: NotificationAttention): boolean {
  switch (attention) {
    case "all":
      return true;
    case "updates":
      return !notificationNeedsYou(item);
    case "needs-you":
      return notificationNeedsYou(item);
    // Stands for "important". It goes by the displayed severity, which need not be the item's own.
    default:
      return notificationNeedsYou(item) || ["warning", "error"].includes(displaySeverity(item));
  }
}

function withoutOldUpdates(items: readonly ActionableNotification[]): ActionableNotification[] {
  const seenAt = (item: ActionableNotification) => item.readAt ?? item.occurredAt;
  // filter returns a new array, so this sort leaves the order of items alone; it only decides
  // which ones are old.
  const read = items
    .filter(({ state }) => state !== "unread")
    .sort((a, b) => seenAt(b) - seenAt(a));
  // The set holds the objects themselves, so the items must not be copied between here and the
  // filter below.
  const old = new Set(read.slice(MAX_READ_UPDATES));
  return items.filter((item) => !old.has(item));
}
