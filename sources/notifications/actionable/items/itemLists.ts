/** Filters, dedupes, groups and merges lists of notifications. */
import { asArray, definedFields } from "@zanvo/zoda/lib/records";
import { isNonEmptyText } from "@zanvo/zoda/workflow/jsonValues";
import { type ActionableNotification, isTerminal } from "./itemTypes";
import { sanitizeNotificationAction } from "./sanitizers";

type Items = readonly ActionableNotification[];

export interface NotificationGroup {
  readonly groupKey: string;
  /** Newest first. */
  readonly members: Items;
  readonly latest: ActionableNotification;
}

export function filterNotificationsByApplication(
  items: Items = [],
  applicationId?: string | null,
): ActionableNotification[] {
  // An empty or missing application id means no filter, and every item passes.
  return asArray(items).filter(
    (item) => !applicationId || item.sourceApplicationId === applicationId,
  );
}

/**
 * The first usable source wins: correlation, then kind and id of the resource together, then the
 * item's own id. The prefixes keep equal values of different sources apart, as in "corr:7" and
 * "id:7".
 */
export function notificationGroupKey({
  id,
  correlationId,
  resourceKind,
  resourceId,
}: Partial<Record<"id" | "correlationId" | "resourceKind" | "resourceId", unknown>>): string {
  if (isNonEmptyText(correlationId)) return `corr:${correlationId}`;
  if (isNonEmptyText(resourceKind) && isNonEmptyText(resourceId))
    return `res:${resourceKind}:${resourceId}`;
  return `id:${isNonEmptyText(id) ? id : "unknown"}`;
}

/** Of the items with one producer's key the newest wins, in the place of the oldest. */
export function dedupeNotifications(items: Items = []): ActionableNotification[] {
  // An item without an idempotency key is matched by its id alone.
  const keyOf = ({
    id,
    accountId = "",
    sourceApplicationId = "",
    idempotencyKey,
  }: ActionableNotification) =>
    idempotencyKey ? `${accountId}::${sourceApplicationId}::${idempotencyKey}` : `id:${id}`;
  // A Map keeps the place of a key's first entry but the value of its last. Key "k" at times 1 and
  // 3 with another item at 2 gives the "k" item of time 3 first, then the other. The spread keeps
  // the caller's list unsorted.
  return [
    ...new Map([...asArray(items)].sort(oldestFirst).map((item) => [keyOf(item), item])).values(),
  ];
}

export function groupNotifications(items: Items = []): NotificationGroup[] {
  const groups = new Map<string, ActionableNotification[]>();
  // The group key is computed anew, so one that came with the item has no influence on the
  // grouping.
  for (const item of dedupeNotifications(items).map(withOwnGroupKey)) {
    groups.set(item.groupKey, [...(groups.get(item.groupKey) ?? []), item]);
  }
  return [...groups].flatMap(([groupKey, members]) => {
    // Swapped arguments put the newest first.
    const [latest] = members.sort((a, b) => oldestFirst(b, a));
    return latest ? [{ groupKey, members, latest }] : [];
  });
}

/** A terminal state is final: the server's replaces the local copy, a local one is never undone. */
export function reconcileLocalWithRemote(
  local: ActionableNotification | undefined,
  remote: ActionableNotification,
): ActionableNotification {
  if (!local) return withOwnGroupKey(remote);
  if (isTerminal(remote)) {
    return {
      ...local,
      ...withOwnGroupKey(remote),
      resolvedChoiceId: remote.resolvedChoiceId ?? local.resolvedChoiceId ?? null,
      actions: asArray(remote.actions ?? local.actions).map(sanitizeNotificationAction),
    };
  }
  // The remote record only fills in fields that the local one lacks.
  if (isTerminal(local)) return { ...remote, ...withOwnGroupKey(local) };
  // With both sides open the local fields win, but a remote "read" is taken over. A local "read"
  // therefore survives a remote "unread". The later of the two times counts: 5 and 8 give 8.
  return {
    ...remote,
    ...local,
    ...(remote.state === "read" &&
      definedFields({ state: remote.state, readAt: local.readAt ?? remote.readAt })),
    occurredAt: Math.max(timeOf(local), timeOf(remote)),
    groupKey: notificationGroupKey(local.correlationId ? local : remote),
  };
}

/** A listing adds and updates. It removes only the local-only items. */
export function applyRemoteNotificationSnapshot(
  localItems: Items = [],
  remoteItems: Items = [],
): ActionableNotification[] {
  const [local, remote] = [asArray(localItems), asArray(remoteItems)];
  const localById = new Map(local.map((item) => [item.id, item]));
  const listed = new Set(remote.map(({ id }) => id));
  // Listed items come first, in the server's order, followed by the local ones it did not mention.
  return [
    ...remote.map((item) => reconcileLocalWithRemote(localById.get(item.id), item)),
    ...local.filter((item) => !listed.has(item.id) && !item.localOnly),
  ];
}

function withOwnGroupKey(item: ActionableNotification): ActionableNotification {
  return { ...item, groupKey: notificationGroupKey(item) };
}

/**
 * A missing time counts as 0, which makes the item the oldest.
 */
export function timeOf({ occurredAt = 0 }: ActionableNotification): number {
  return occurredAt;
}

function oldestFirst(a: ActionableNotification, b: ActionableNotification): number {
  return timeOf(a) - timeOf(b) || a.id.localeCompare(b.id);
}
