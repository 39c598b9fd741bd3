/** The code host's three notification hooks: they decide what becomes of each event. */
import { lookUp, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { getSessionReadMarkers } from "@zanvo/zoda/sessionMarks/readMarkers";
import { deriveSessionActivityStatus } from "@zanvo/zoda/sessionMarks/sessionActivity";
import {
  isNeedsYouHeadsUpCategory,
  zanvoLiveActivityKindForCategory,
} from "../../live/liveCategories";
import {
  clearLiveSessionNotification,
  dismissLiveSessionAlert,
  showLiveSessionAlert,
} from "../../live/liveSessionNotifications";
import { recordZanvoLiveActivity } from "../../live/liveSources";
import { zanvoLiveSummaryKeepsOtherTasks } from "../../live/liveSummaryState";
import { toLiveId } from "../../live/liveText";
import { getNotificationCenterScope } from "../inAppNotifications";
import { deliverNativeNotification, isZanvoAppForeground } from "../nativeNotifications";
import {
  deliverZanvoNotification,
  dismissZanvoNotification,
  type NotificationDeliveryOptions,
} from "../notificationDelivery";
import { isExecutionCommunicationCategory } from "../notificationTiers";
import {
  isAgentWaitCommand,
  isBackgroundCommandNotificationId,
  readBackgroundCommand,
} from "./backgroundCommandNotices";
import {
  endsSessionWork,
  endsTurn,
  kindForCategory,
  mayBecomeSessionAlert,
} from "./categoryStyles";
import {
  accountNotificationToRequest,
  categoryOf,
  type NotificationEvent,
  ordinarySessionRequest,
  storedSession,
  titleOf,
  toSessionAlert,
  withSessionName,
} from "./eventRequests";

export interface ZodaSessionNotificationBridgeOptions
  extends Pick<NotificationDeliveryOptions, "extensionState" | "notificationScope"> {
  /** The session that the user has open. */
  readonly activeSessionId?: string | null;
  /** False also announces the events of the open session while the app is in front. */
  readonly suppressCurrentSessionForeground?: boolean;
}

const SESSION_ORIGIN = { kind: "agent", label: "Zanvo Zoda agents" };
const ACCOUNT_ORIGIN = { kind: "agent", label: "Zanvo account" };

const registeredOptions = new Set<ZodaSessionNotificationBridgeOptions>();

/** The latest registration that is still in place applies. */
export function registerZodaSessionNotificationBridge(
  options: ZodaSessionNotificationBridgeOptions,
): () => void {
  registeredOptions.add(options);
  return () => {
    registeredOptions.delete(options);
  };
}

export async function deliverSessionNotificationEvent(
  sessionId: string,
  event: NotificationEvent,
  overlay?: ZodaSessionNotificationBridgeOptions,
): Promise<void> {
  if (reportsAgentWait(event)) return;
  const request = ordinarySessionRequest(sessionId, event);
  const category = categoryOf(event);
  const live = !event.historyOnly;
  if (live && endsOngoingNotification(category, sessionId)) clearLiveSessionNotification(sessionId);

  const { activeSessionId, suppressCurrentSessionForeground, ...delivery } =
    currentOptions(overlay);
  const onScreen =
    suppressCurrentSessionForeground !== false &&
    request.native?.mode !== "always" &&
    activeSessionId?.trim() === sessionId &&
    isZanvoAppForeground();
  const worthKeeping =
    category === "agent.contact" || isExecutionCommunicationCategory(event.category);
  if (onScreen && live && !worthKeeping) return;

  // Work that has failed must not pass for work that goes on.
  const hasFailed = endsSessionWork(category) && kindForCategory(category) === "error";
  const demoted = !hasFailed && shouldDemoteToLiveActivity(category, sessionId);
  if (demoted && live) recordAsLiveActivity(sessionId, event);
  await deliverZanvoNotification(request, {
    ...delivery,
    origin: SESSION_ORIGIN,
    recordOnly: !live || onScreen || demoted,
    historyCreatedAt: live ? arrivalTime(sessionId) : event.createdAt,
    markRecordedRead: onScreen && live,
    // Only the shade shows the alert's form: in the app, the event's own title says more. All alerts of a
    // session share an id, under which one history entry would overwrite the other.
    presentNatively(allowed) {
      const named = withSessionName(sessionId, allowed);
      const alert = toSessionAlert(sessionId, named);
      if (!alert) return deliverNativeNotification(named);
      return showLiveSessionAlert(sessionId, alert, {
        subject: subjectOf(event),
        awaitsAnswer: trimmedOrNull(event.requestId) !== null,
      });
    },
  });
}

export async function deliverAccountNotificationEvent(
  event: NotificationEvent,
  overlay?: ZodaSessionNotificationBridgeOptions,
): Promise<void> {
  const { extensionState, notificationScope } = currentOptions(overlay);
  await deliverZanvoNotification(accountNotificationToRequest(event), {
    extensionState,
    notificationScope,
    origin: ACCOUNT_ORIGIN,
  });
}

/** The app's state may have changed since delivery, so this dismisses both forms of the event. */
export async function dismissSessionNotificationEvent(
  sessionId: string,
  event: NotificationEvent,
): Promise<void> {
  const mayBeAlert = mayBecomeSessionAlert(categoryOf(event));
  await Promise.all([
    dismissZanvoNotification(ordinarySessionRequest(sessionId, event)),
    mayBeAlert && dismissLiveSessionAlert(sessionId, subjectOf(event)),
  ]);
}

/** While the live summary shows other work, news goes into it instead of alerting. */
export function shouldDemoteToLiveActivity(
  category: string | null | undefined,
  sessionId: string,
): boolean {
  const name = category?.trim() ?? "";
  return !isNeedsYouHeadsUpCategory(name) && zanvoLiveSummaryKeepsOtherTasks(sessionId);
}

/** A turn ends together with its requests. Workflows, schedules and goals can end while one still waits. */
function endsOngoingNotification(category: string, sessionId: string): boolean {
  const isWaiting = deriveSessionActivityStatus(storedSession(sessionId) ?? {}) === "awaiting";
  return endsTurn(category) || (endsSessionWork(category) && !isWaiting);
}

function currentOptions(
  overlay?: ZodaSessionNotificationBridgeOptions,
): ZodaSessionNotificationBridgeOptions {
  const options = { ...[...registeredOptions].at(-1), ...overlay };
  // Without a captured scope, a delivery that outlasts an account switch would toast in the next account.
  return {
    ...options,
    notificationScope: options.notificationScope ?? getNotificationCenterScope(),
  };
}

/** The server's clock times what the user has read, and may be ahead. An event must still count as unread. */
function arrivalTime(sessionId: string): number {
  return Math.max(Date.now(), (lookUp(getSessionReadMarkers(), sessionId) ?? 0) + 1);
}

function reportsAgentWait({ id, category, body }: NotificationEvent): boolean {
  return (
    isBackgroundCommandNotificationId(id) &&
    isAgentWaitCommand(readBackgroundCommand(category, body).label)
  );
}

function subjectOf({ requestId, id, seq }: NotificationEvent): string {
  return trimmedOrNull(requestId) ?? (id || String(seq));
}

function recordAsLiveActivity(sessionId: string, event: NotificationEvent): void {
  const category = categoryOf(event);
  const kind = zanvoLiveActivityKindForCategory(category);
  if (!kind) return;
  const session = storedSession(sessionId);
  recordZanvoLiveActivity({
    id: toLiveId(`notice-${event.id || (event.seq ?? `${sessionId}-${category}`)}`),
    kind,
    // The summary tells of several sessions, and an event's title seldom says which one it is about.
    text: [trimmedOrNull(event.title) ?? "Update", titleOf(session)].filter(Boolean).join(" · "),
    at: Date.now(),
    workspaceId: session?.workspaceId ?? null,
    projectId: session?.projectId ?? null,
  });
}
