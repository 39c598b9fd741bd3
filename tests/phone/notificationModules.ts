/** The native modules behind the notification shade: the system's service and the app's two live modules. */
import type { ZanvoLiveSnapshot } from "@zanvo/zoda/notifications/live/liveTypes";
import type { Realm } from "./realm";

export interface ShownNotification {
  readonly title: string;
  readonly body: string | undefined;
  readonly channelId: string | undefined;
}

/** What the user sees and does outside the app. */
export interface Shade {
  notifications(): ShownNotification[];
  /** The ongoing summary notification, or null while there is none. */
  summary(): ZanvoLiveSnapshot | null;
  /** What the widgets and the tile show. */
  surfaces(): ZanvoLiveSnapshot | null;
  /** Presses Approve on the summary. Throws while it offers none. */
  approve(): void;
}

/** The library requires these when it loads, but the app never calls them. */
const UNUSED_MODULES = [
  "ExpoBackgroundNotificationTasksModule",
  "ExpoBadgeModule",
  "ExpoNotificationChannelGroupManager",
  "ExpoNotificationsHandlerModule",
];

/**
 * The two halves work on the same local state: the app writes it through `modules`, while a test
 * reads it and acts on it through `shade`. Each call makes that state afresh, so a phone started
 * later begins without notifications, channels or permission.
 */
export function createNotificationModules({ object, error }: Realm): {
  readonly shade: Shade;
  readonly modules: Readonly<Record<string, object>>;
} {
  const channels = new Set<string>();
  const shown = new Map<string, ShownNotification>();
  const pendingActions: object[] = [];
  const actionListeners = new Set<() => void>();
  let summary: ZanvoLiveSnapshot | null = null;
  let surfaces: ZanvoLiveSnapshot | null = null;
  // Only `requestPermissionsAsync` changes this, and it always grants. It gates the live summary
  // alone; `scheduleNotificationAsync` does not look at it.
  let granted = false;
  const permission = () =>
    object({ granted, status: granted ? "granted" : "undetermined", canAskAgain: true });

  const modules = {
    ...Object.fromEntries(UNUSED_MODULES.map((name) => [name, {}])),
    ExpoNotificationPermissionsModule: {
      getPermissionsAsync: async () => permission(),
      async requestPermissionsAsync() {
        granted = true;
        return permission();
      },
    },
    ExpoNotificationChannelManager: {
      setNotificationChannelAsync: async (id: string) => void channels.add(id),
    },
    ExpoNotificationCategoriesModule: { setNotificationCategoryAsync: async () => undefined },
    ExpoNotificationScheduler: {
      // Nothing is delayed: a notification counts as shown as soon as it is scheduled. Scheduling
      // the same identifier again replaces the earlier entry.
      async scheduleNotificationAsync(
        identifier: string,
        { title, body }: ShownNotification,
        trigger: { channelId?: string } | null,
      ) {
        // A null trigger, or one that names no channel, skips the check below. A named channel
        // must have been registered through `setNotificationChannelAsync` first, or the returned
        // promise rejects with an error of the app's own realm.
        const channelId = trigger?.channelId;
        if (channelId && !channels.has(channelId)) throw error(`No channel is "${channelId}".`);
        shown.set(identifier, { title, body, channelId });
        return identifier;
      },
      cancelScheduledNotificationAsync: async () => undefined,
    },
    ExpoNotificationPresenter: {
      dismissNotificationAsync: async (identifier: string) => void shown.delete(identifier),
      dismissAllNotificationsAsync: async () => shown.clear(),
    },
    ExpoNotificationsEmitter: { getLastNotificationResponse: () => null },
    ExpoPushTokenManager: { getDevicePushTokenAsync: async () => "push-token-of-this-phone" },
    NotificationsServerRegistrationModule: { getRegistrationInfoAsync: async () => null },
    ZanvoLiveNotification: {
      async show(json: string) {
        // Without permission the previous summary stays as it was and the app gets false.
        if (granted) summary = JSON.parse(json);
        return granted;
      },
      async cancel() {
        summary = null;
      },
      // `splice(0)` empties the queue while returning its contents, so each action is handed over
      // once. After one Approve, the first call gives an array of one action and the next gives
      // "[]".
      drainPendingActions: async () => JSON.stringify(pendingActions.splice(0)),
      addListener(_event: string, listener: () => void) {
        actionListeners.add(listener);
        return { remove: () => void actionListeners.delete(listener) };
      },
    },
    ZanvoLiveSurfaces: {
      async setSnapshot(json: string) {
        surfaces = JSON.parse(json);
      },
    },
  };

  const shade: Shade = {
    notifications: () => [...shown.values()],
    summary: () => summary,
    surfaces: () => surfaces,
    approve() {
      // A missing summary, a missing approval and an empty fingerprint all end here.
      if (!summary?.approval?.fingerprint) throw new Error("The summary offers no Approve.");
      const { sessionId, requestId, fingerprint } = summary.approval;
      // The action is queued before the listeners run, because they get no payload and have to
      // fetch it with `drainPendingActions`. The summary itself stays until the app calls `show`
      // or `cancel`.
      pendingActions.push({ type: "approve", sessionId, requestId, fingerprint, at: Date.now() });
      for (const listener of actionListeners) listener();
    },
  };
  return { shade, modules };
}
