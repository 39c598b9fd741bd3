/** The state of one notification row and the operations behind its buttons. */
import { useMinuteClock } from "@zanvo/zoda/lib/minuteClock";
import { useIsMounted } from "@zanvo/zoda/lib/useIsMounted";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { router } from "@zanvo/zoda/platform/router";
import { openCanonicalAppDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import { useEffect, useRef, useState } from "react";
import {
  type ActionableNotification,
  invokeActionableNotificationAction,
  markActionableNotificationRead,
  refreshActionableNotifications,
  removeActionableNotification,
  safeDeepLink,
} from "../actionable/actionableCenter";
import {
  markNotificationRead,
  removeNotificationFromHistory,
} from "../delivery/inAppNotifications";
import { holdsOnlyCopy, notificationNeedsYou, rowText, waitsForUser } from "./rowText";
import { isWorkflowRun, notificationOpenRoute, resolveNotificationRoute } from "./targetRoutes";
import { useNotificationTargetTitle } from "./targetTitle";

const SEND_FAILED = "Could not send this response. Try again.";
const QUEUED = "You are offline. This response is queued.";
const UPDATE_FAILED = "Could not update this notification. Try again.";
const DELETE_FAILED = "Could not delete this notification. Try again.";

export interface NotificationRowOptions {
  readonly item: ActionableNotification;
  /** False while the item's source cannot be reached: it can then only be opened. */
  readonly sourceAvailable: boolean;
  /** Called after the row opened its target. */
  readonly onOpen?: () => void;
  /** Returns true if it opened the route itself. */
  readonly onOpenLink?: (item: ActionableNotification, route: string) => unknown;
  /** The row offers to open only such routes. Without it, all of them. */
  readonly hasScreen?: (route: string) => boolean;
  /** Called in place of the removal of a request that still waits. */
  readonly confirmRemoval?: (remove: () => void) => void;
}

export type NotificationRowModel = ReturnType<typeof useNotificationRow>;

export function useNotificationRow(options: NotificationRowOptions) {
  const { item, sourceAvailable } = options;
  const latest = useLatest(options);
  const isMounted = useIsMounted();
  const [error, setError] = useState<string | null>(null);
  const [sendingActionId, send] = useOneAtATime<string>();
  const [change, runChange] = useOneAtATime<"reading" | "deleting">();

  const link = safeDeepLink(item.deepLink);
  const route = notificationOpenRoute(item, link);
  const needsYou = notificationNeedsYou(item);
  const canRespond = needsYou && sourceAvailable;
  const waits = waitsForUser(item);
  const canOpen = route !== null && (options.hasScreen?.(route) ?? true);
  const targetTitle = useNotificationTargetTitle(route, item);
  const text = rowText(item, targetTitle, canRespond, useMinuteClock());

  // Back online, a queued answer either goes through or is outdated and must be given again.
  useEffect(() => {
    if (sourceAvailable || !needsYou) setError((shown) => (shown === QUEUED ? null : shown));
  }, [sourceAvailable, needsYou]);

  async function attempt(operation: () => Promise<void>, failure: string): Promise<void> {
    setError(null);
    await operation().catch(() => setError(failure));
  }

  function answer(actionId: string): void {
    if (!canRespond) return;
    void send(actionId, () =>
      attempt(async () => {
        const result = await invokeActionableNotificationAction(item.id, actionId);
        if (result.ok) return;
        setError(result.queued ? QUEUED : SEND_FAILED);
        // The request may have been answered elsewhere, or have expired.
        if (!result.queued) await refreshActionableNotifications().catch(() => undefined);
      }, SEND_FAILED),
    );
  }

  function markRead(): void {
    if (latest.current.item.state !== "unread" || !latest.current.sourceAvailable) return;
    if (item.localOnly) markNotificationRead(item.id, { remember: true });
    else
      void runChange("reading", () =>
        attempt(() => markActionableNotificationRead(item.id), UPDATE_FAILED),
      );
  }

  function remove(): void {
    if (!sourceAvailable) return;
    if (item.localOnly) removeNotificationFromHistory(item.id);
    else
      void runChange("deleting", () =>
        attempt(() => removeActionableNotification(item.id), DELETE_FAILED),
      );
  }

  async function openNotification(): Promise<void> {
    const target =
      route && isWorkflowRun(item) ? await resolveNotificationRoute(item, link) : route;
    if (!target || !isMounted.current) return;
    markRead();
    const { onOpenLink, onOpen } = latest.current;
    const opened =
      onOpenLink?.(item, target) === true ||
      (await openCanonicalAppDeepLink(target, (path) => router.push(path)));
    if (opened) onOpen?.();
  }

  return {
    item,
    text,
    /** See `ControlPressable`. */
    aimedAt: JSON.stringify([item.id, item.title, item.body]),
    sourceAvailable,
    canRespond,
    canAnswer: canRespond && sendingActionId === null,
    isUnread: item.state === "unread",
    canOpen,
    waits,
    /** The row then shows all of the text, whatever its length. */
    isWhole: waits || holdsOnlyCopy(item, canOpen),
    // An answer given elsewhere can also be what refused this one.
    error: error === SEND_FAILED && !needsYou ? null : error,
    sendingActionId,
    change,
    answer,
    markRead,
    remove: () => {
      const { confirmRemoval } = latest.current;
      if (waits && confirmRemoval) confirmRemoval(remove);
      else remove();
    },
    openNotification,
  };
}

/** Names the running operation and ignores further ones, even those started before the next render. */
function useOneAtATime<Name>() {
  const [running, setRunning] = useState<Name | null>(null);
  const isBusy = useRef(false);
  async function run(name: Name, operation: () => Promise<void>): Promise<void> {
    if (isBusy.current) return;
    isBusy.current = true;
    setRunning(name);
    try {
      await operation();
    } finally {
      isBusy.current = false;
      setRunning(null);
    }
  }
  return [running, run] as const;
}
