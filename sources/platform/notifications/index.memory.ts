/*
 * Simulates the phone's notification service in memory. Tests set the permission, push token and
 * launch tap on one shared state object, which the service reads at each call; what the client
 * presents, registers or dismisses is recorded there for tests to inspect.
 */
import type {
  ArrivingContent,
  CategoryButton,
  ChannelSettings,
  ForegroundBehavior,
  NotificationContent,
  NotificationService,
  NotificationTap,
} from "./notificationTypes";

type Presented = NotificationContent & { readonly identifier: string; readonly channelId: string };

interface MemoryNotifications {
  permission: "granted" | "denied" | "undetermined";
  pushToken: string | null;
  launchTap: NotificationTap | null;
  /** What the shade shows now, by identifier. */
  readonly shown: Map<string, Presented>;
  /** Everything that was ever presented. */
  readonly presented: Presented[];
  readonly channels: Map<string, ChannelSettings>;
  readonly categories: Map<string, readonly CategoryButton[]>;
  readonly tapListeners: ((tap: NotificationTap) => void)[];
  foregroundHandler?: (content: ArrivingContent) => ForegroundBehavior;
}

/** The phone's side of the service. Tests set its inputs and read what was shown. */
export const memoryNotifications: MemoryNotifications = { ...initialState(), tapListeners: [] };

/** Keeps the listeners, because the client installs them once per process. */
export function resetMemoryNotifications(): void {
  // The initial state has no `foregroundHandler`, so an installed one survives too. The maps and
  // the list are replaced, so a reference taken before a reset goes stale.
  Object.assign(memoryNotifications, initialState());
}

const service: NotificationService = {
  async getPermission() {
    const status = memoryNotifications.permission;
    // Only an undetermined permission can still be asked for.
    return { granted: status === "granted", status, canAskAgain: status === "undetermined" };
  },
  requestPermission() {
    // Asking grants an undetermined permission, while a denied one stays denied.
    if (memoryNotifications.permission === "undetermined")
      memoryNotifications.permission = "granted";
    return service.getPermission();
  },
  setForegroundHandler(handler) {
    memoryNotifications.foregroundHandler = handler;
  },
  setChannel: async (id, settings) => memoryNotifications.channels.set(id, settings),
  setCategory: async (id, buttons) => memoryNotifications.categories.set(id, buttons),
  async present(identifier, content, channelId) {
    const presented = { ...content, identifier, channelId };
    // Presenting an identifier twice adds two entries here but leaves one in `shown`, the newer.
    // Dismissing touches only `shown`.
    memoryNotifications.presented.push(presented);
    memoryNotifications.shown.set(identifier, presented);
  },
  dismiss: async (identifier) => memoryNotifications.shown.delete(identifier),
  dismissAll: async () => memoryNotifications.shown.clear(),
  cancelScheduled: async () => undefined,
  onTap(listener) {
    // Tests simulate a tap by calling these listeners themselves.
    memoryNotifications.tapListeners.push(listener);
  },
  launchTap: async () => memoryNotifications.launchTap,
  pushToken: async () => memoryNotifications.pushToken,
};

export async function loadNotificationService(): Promise<NotificationService> {
  return service;
}

/**
 * Builds new maps and a new list on each call, so nothing recorded before a reset carries over.
 */
function initialState(): Omit<MemoryNotifications, "tapListeners"> {
  return {
    permission: "granted",
    pushToken: null,
    launchTap: null,
    shown: new Map(),
    presented: [],
    channels: new Map(),
    categories: new Map(),
  };
}
