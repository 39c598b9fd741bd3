/** The center's one state per process, shared by the operations in this folder, and its snapshot. */
import { createStore } from "@zanvo/zoda/lib/store";
import { normalizeItem } from "../items/itemReader";
import {
  type ActionableNotification,
  DEFAULT_APPLICATION_ID,
  type NotificationActionResult,
} from "../items/itemTypes";
import {
  createNotificationActionReplayQueue,
  type NotificationActionReplayQueue,
} from "../items/replayQueue";
import type {
  ActionableNotificationTransport,
  NotificationSourceCoverage,
} from "../transport/transportTypes";
import { type ActionableNotificationFilter, composeDrawer, visibleItems } from "./drawerItems";

export type NotificationLoadStatus =
  "unavailable" | "loading" | "ready" | "partial" | "denied" | "error";

export interface ActionableNotificationCenterSnapshot {
  /** The drawer list of the stored items, under the filter. */
  readonly items: readonly ActionableNotification[];
  /** Every stored item of a visible source, dismissed ones included. */
  readonly allItems: readonly ActionableNotification[];
  readonly filter: ActionableNotificationFilter;
  readonly unreadCount: number;
  readonly currentApplicationId: string;
  readonly offline: boolean;
  readonly loadStatus: NotificationLoadStatus;
  readonly refreshing: boolean;
  readonly coverage: readonly NotificationSourceCoverage[];
  /** Rises whenever the transport is replaced; state kept per notification is then void. */
  readonly generation: number;
}

interface CenterState {
  items: readonly ActionableNotification[];
  transport: ActionableNotificationTransport | null;
  generation: number;
  /** Only the refresh that holds the latest ticket applies its outcome. */
  refreshTicket: number;
  currentApplicationId: string;
  filter: ActionableNotificationFilter;
  offline: boolean;
  loadStatus: NotificationLoadStatus;
  refreshing: boolean;
  coverage: readonly NotificationSourceCoverage[];
  now: () => number;
  /** By idempotency key. */
  settledAnswers: Map<string, NotificationActionResult>;
  replayQueue: NotificationActionReplayQueue;
}

export function emptyState(generation: number): CenterState {
  return {
    items: [],
    transport: null,
    generation,
    refreshTicket: 0,
    currentApplicationId: DEFAULT_APPLICATION_ID,
    filter: { kind: "all" },
    offline: false,
    loadStatus: "unavailable",
    refreshing: false,
    coverage: [],
    now: () => Date.now(),
    settledAnswers: new Map(),
    replayQueue: createNotificationActionReplayQueue(),
  };
}

export const center = emptyState(0);

export const snapshots = createStore(buildSnapshot(), { throwListenerFailures: true });

export function publish(): void {
  snapshots.set(buildSnapshot());
}

/** Call before the first await: `isCurrent` turns false once the account session was replaced. */
export function captureTransport() {
  const { transport, generation } = center;
  return { transport, isCurrent: () => center.generation === generation };
}

export function normalized(record: unknown): ActionableNotification {
  return normalizeItem(record, center.currentApplicationId);
}

export function storedItem(id: string | null): ActionableNotification | undefined {
  return center.items.find((item) => item.id === id);
}

/** Replaces the stored item with the same id, or appends. */
export function storeItem(item: ActionableNotification): void {
  center.items = storedItem(item.id)
    ? center.items.map((stored) => (stored.id === item.id ? item : stored))
    : [...center.items, item];
}

function buildSnapshot(): ActionableNotificationCenterSnapshot {
  const { filter, currentApplicationId, offline, loadStatus, refreshing, coverage, generation } =
    center;
  const now = center.now();
  const allItems = visibleItems(center.items, now);
  return {
    items: composeDrawer([], allItems, { filter, now, currentApplicationId }),
    allItems,
    filter,
    unreadCount: allItems.filter(({ state }) => state === "unread").length,
    currentApplicationId,
    offline,
    loadStatus,
    refreshing,
    coverage,
    generation,
  };
}
