/** Maps the notification events of sessions and of the account to requests. */
import { getOptionalDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { asRecord, definedFields, isOneOf, trimmedOrNull } from "@zanvo/zoda/lib/records";
import { markdownToPlainPreviewText } from "@zanvo/zoda/projection/turns/previewText";
import type { Session } from "@zanvo/zoda/records/session";
import type { SessionNotification } from "@zanvo/zoda/records/sessionNotification";
import { forkNamedFirst } from "@zanvo/zoda/sessionMarks/sessionIdentity";
import { nativeAppDeepLinkFromPath } from "@zanvo/zoda/zoda/deepLinks";
import { isNeedsYouHeadsUpCategory } from "../../live/liveCategories";
import {
  buildLiveSessionNotificationRequest,
  isLiveSessionNativeEligible,
} from "../../live/liveSessionRequest";
import { cleanText } from "../../live/liveText";
import { normalizeNativeMode } from "../notificationPolicy";
import {
  DEFAULT_NOTIFICATION_TITLE,
  NOTIFICATION_KINDS,
  NOTIFICATION_SYSTEMS,
  NOTIFICATION_URGENCIES,
  type ZanvoNotificationRequest,
} from "../notificationRequest";
import {
  backgroundCommandToastDurationMs,
  isBackgroundCommandNotificationId,
  presentBackgroundCommandNotice,
  readBackgroundCommand,
} from "./backgroundCommandNotices";
import {
  asksForApproval,
  channelForCategory,
  isTimeSensitive,
  kindForCategory,
  mayBecomeSessionAlert,
} from "./categoryStyles";
import { buildZodaSessionNotificationDeepLink } from "./sessionLinks";

/**
 * Every field may be absent, so the functions below supply defaults for whatever they read.
 */
export type NotificationEvent = Partial<SessionNotification>;

export function sessionNotificationToRequest(
  sessionId: string,
  event: NotificationEvent,
): ZanvoNotificationRequest {
  // The ordinary request is built in any case, because the alert is made from its text and link
  // and keeps its remaining fields.
  const request = ordinarySessionRequest(sessionId, event);
  return toSessionAlert(sessionId, request) ?? request;
}

/**
 * In the background, a request that needs the user takes the form of the session's ongoing alert.
 * Null for any other.
 */
export function toSessionAlert(
  sessionId: string,
  request: ZanvoNotificationRequest,
): ZanvoNotificationRequest | null {
  const { category = "" } = request;
  // The checks run from cheap to costly and stop at the first that fails. The builder itself may
  // also yield nothing, and then the caller keeps the ordinary request.
  const alert =
    mayBecomeSessionAlert(category) &&
    isLiveSessionNativeEligible({ tier: "needsYou" }) &&
    buildLiveSessionNotificationRequest({
      sessionId,
      state: "awaiting",
      preview: request.body,
      deepLink: request.deepLink,
    });
  if (!alert) return null;
  const { id, title, body, collapseId, actions } = alert;
  // The alert replaces identity and text, while kind, urgency, link and target stay those of the
  // event. In data and native the alert's values win over the request's, but the category is
  // written last so that it remains the event's own.
  return {
    ...request,
    id,
    title,
    body,
    collapseId,
    actions,
    data: { ...request.data, ...alert.data, category },
    native: { ...request.native, ...alert.native, categoryId: category },
  };
}

/**
 * Builds the form that does not depend on whether the app is in front. A background command's text
 * is then replaced by a notice about its outcome.
 */
export function ordinarySessionRequest(
  sessionId: string,
  event: NotificationEvent,
): ZanvoNotificationRequest {
  const category = categoryOf(event);
  // With seq 7, a "session.completed" of session "abc" gets the collapse id
  // "session:session.completed:abc:7". Without a seq the clock takes its place, so events at
  // different milliseconds do not collapse into each other.
  const request = eventRequest(event, {
    collapseId: `session:${category}:${sessionId}:${event.seq ?? Date.now()}`,
    threadId: `zoda-session:${sessionId}`,
    deepLink: buildZodaSessionNotificationDeepLink({
      sessionId,
      focus: asksForApproval(category) ? "approval" : "latest",
      requestId: trimmed(event.requestId),
      workflowRunId: trimmed(event.workflowRunId),
    }),
  });
  // withdraw in readNotifications.ts reads sessionId from an entry's data to tell a session's
  // notification from others.
  const data = { sessionId, ...request.data };
  if (!isBackgroundCommandNotificationId(event.id)) return { ...request, data };

  const sessionTitle = titleOf(storedSession(sessionId));
  // Reads the event's raw body and not request.body: the outcome is recognised by its exact last
  // line, which the markdown conversion could have altered.
  const outcome = readBackgroundCommand(category, event.body);
  const { title, body } = presentBackgroundCommandNotice({ sessionTitle, outcome });
  const toastDurationMs = backgroundCommandToastDurationMs(outcome.failed);
  // A failed outcome overrides even a kind that the event states, so "success" with "Exit code: 1"
  // becomes "error".
  const kind = outcome.failed ? "error" : request.kind;
  // The notice's body is the session's title. If the session has none, body is undefined and
  // overwrites the command text, which therefore does not remain in the request.
  return definedFields({ ...request, title, body, kind, data: { ...data, toastDurationMs } });
}

/** The system shows the name of the session that the request is about, unless its text is that name. */
export function withSessionName(
  sessionId: string,
  request: ZanvoNotificationRequest,
): ZanvoNotificationRequest {
  // The notice for a background command already carries the session's title as its body, so a
  // subtitle would repeat it.
  if (isBackgroundCommandNotificationId(request.id)) return request;
  // A title that is empty after cleaning becomes undefined, which leaves the request without a
  // subtitle instead of with a blank one.
  const subtitle = cleanText(titleOf(storedSession(sessionId)) ?? "", "") || undefined;
  return { ...request, native: definedFields({ ...request.native, subtitle }) };
}

/**
 * Here the event's own link is used, but only in the form that nativeAppDeepLinkFromPath returns;
 * if it returns null, the request has no link. The collapse id takes the event's id, then its seq,
 * then the clock. An empty id is passed over, while a seq of 0 counts.
 */
export function accountNotificationToRequest(event: NotificationEvent): ZanvoNotificationRequest {
  const category = categoryOf(event);
  return eventRequest(event, {
    collapseId: `account:${category}:${event.id || (event.seq ?? Date.now())}`,
    threadId: `zoda-account:${category}`,
    deepLink: nativeAppDeepLinkFromPath(event.deepLink) ?? undefined,
  });
}

/**
 * An event without a category counts as a contact by the agent, so it too can become the session's
 * alert in the background.
 */
export function categoryOf(event: NotificationEvent): string {
  return trimmed(event.category) ?? "agent.contact";
}

/**
 * Undefined if there is no host, no store or no such session; titleOf accepts that and gives
 * undefined in turn.
 */
export function storedSession(sessionId: string): Session | undefined {
  return getOptionalDefaultZanvoZodaHost()?.store?.getSnapshot().sessions.get(sessionId);
}

export function titleOf(session: Session | undefined): string | undefined {
  const { title, summary } = session?.metadata ?? {};
  // A blank title falls back to the text of the summary, which asRecord lets us read whatever
  // shape the metadata holds.
  const stored = trimmed(title) ?? trimmed(asRecord(summary).text);
  return stored && forkNamedFirst(stored);
}

/** The event's own collapse id and thread id win over those of `source`; its link does not. */
function eventRequest(
  event: NotificationEvent,
  source: { readonly collapseId: string; readonly threadId: string; readonly deepLink?: string },
): ZanvoNotificationRequest {
  const { kind, urgency } = event;
  const { deepLink } = source;
  const category = categoryOf(event);
  const collapseId = trimmed(event.collapseId) ?? source.collapseId;
  const threadId = trimmed(event.threadId) ?? source.threadId;
  const channel = channelForCategory(category);
  // Depends on the category alone. An event can state its own urgency, but that does not change
  // the interruption level.
  const level = isTimeSensitive(category) ? "timeSensitive" : undefined;
  // A missing targetOs gives an empty set. Duplicates and unknown names drop out, so ["ios",
  // "watch", "ios"] leaves ["ios"], and if nothing is left the request names no target.
  const os = [...new Set(event.targetOs)].filter((name) => isOneOf(NOTIFICATION_SYSTEMS, name));
  // A kind or urgency outside the known values is ignored in favour of what the category implies.
  // Link, collapse id and thread id appear in data as well as at the top, so they have to come
  // from the same variables to agree.
  return definedFields<ZanvoNotificationRequest>({
    id: event.id || undefined,
    category,
    title: trimmed(event.title) ?? DEFAULT_NOTIFICATION_TITLE,
    body: trimmed(isNeedsYouHeadsUpCategory(category) ? event.body : plainReport(event.body)),
    kind: isOneOf(NOTIFICATION_KINDS, kind) ? kind : kindForCategory(category),
    urgency: isOneOf(NOTIFICATION_URGENCIES, urgency) ? urgency : (level ?? "normal"),
    deepLink,
    collapseId,
    threadId,
    data: definedFields({
      category,
      deepLink,
      collapseId,
      threadId,
      requestId: trimmed(event.requestId),
      workflowRunId: trimmed(event.workflowRunId),
      executionCommunication: event.executionCommunication,
    }),
    native: definedFields({
      mode: normalizeNativeMode(event.nativeMode) ?? undefined,
      channel,
      threadId,
      collapseId,
      categoryId: category,
      sound: channel.sound,
      interruptionLevel: level,
    }),
    target: os.length > 0 ? { scope: "currentDevice", os } : undefined,
  });
}

/** Agents write their reports in markdown, of which a toast would show little more than "## Changes". */
function plainReport(body: string | undefined): string {
  return markdownToPlainPreviewText(body ?? "", { isNotice: true });
}

function trimmed(value: unknown): string | undefined {
  return trimmedOrNull(value) ?? undefined;
}
