/**
 * Shows and withdraws each session's ongoing notification. The quiet progress form and the loud
 * alert share one identifier, so all native calls of a session run in order.
 */
import { dropOldest } from "@zanvo/zoda/lib/collections";
import { createKeyedQueue } from "@zanvo/zoda/lib/concurrency";
import { quietly } from "@zanvo/zoda/lib/quietly";
import type { StreamingTextEntry } from "@zanvo/zoda/records/storeSnapshot";
import type { NativeDeliveryResult } from "../delivery/native/nativeBackend";
import {
  deliverNativeNotification,
  dismissNativeNotification,
  isZanvoAppForeground,
} from "../delivery/nativeNotifications";
import {
  DEFAULT_NOTIFICATION_TITLE,
  type ZanvoNotificationRequest,
} from "../delivery/notificationRequest";
import {
  buildLiveSessionNotificationRequest,
  isLiveSessionNativeEligible,
  liveSessionNotificationId,
} from "./liveSessionRequest";
import { isZanvoLiveSummaryActive } from "./liveSummaryState";

const UPDATE_INTERVAL_MS = 1200;
const MAX_TRACKED_SESSIONS = 200;

type Shown =
  | { readonly form: "progress"; readonly at: number; readonly key: string }
  | {
      readonly form: "alert";
      /** Names what the alert asks the user about. */
      readonly subject: string;
      /** The alerts of the session's open requests by subject, oldest first. */
      readonly unanswered: Map<string, ZanvoNotificationRequest>;
    };

/** By notification identifier, least recently shown first. */
const shown = new Map<string, Shown>();
const inOrder = createKeyedQueue<string>();

/** An update inside the interval is dropped, not deferred: a later one carries the newer text. */
export function updateLiveSessionNotification(
  sessionId: string,
  entry: Pick<StreamingTextEntry, "text" | "thinking"> | null | undefined,
  deepLink?: string | null,
): void {
  const id = liveSessionNotificationId(sessionId);
  if (!id) return;
  const last = shown.get(id);
  // Streaming must not take away an alert that the user has not seen or answered yet.
  if (last?.form === "alert" && (last.unanswered.size > 0 || !isZanvoAppForeground())) return;

  const request =
    entry?.thinking &&
    isLiveSessionNativeEligible() &&
    !isZanvoLiveSummaryActive() &&
    buildLiveSessionNotificationRequest({
      sessionId,
      state: "running",
      preview: entry.text,
      deepLink,
    });
  if (!request) {
    quietly(() => withdraw(id));
    return;
  }
  const at = Date.now();
  const key = `${request.body}|${request.deepLink ?? ""}`;
  if (last?.form === "progress") {
    const tooSoon = at >= last.at && at - last.at < UPDATE_INTERVAL_MS;
    if (tooSoon || key === last.key) return;
  }
  quietly(() => show(id, request, { form: "progress", at, key }));
}

/**
 * Presents the request in place of the session's ongoing notification. An alert that `awaitsAnswer`
 * is remembered until it is dismissed, so that it can return when a later one has gone.
 */
export function showLiveSessionAlert(
  sessionId: string,
  request: ZanvoNotificationRequest,
  { subject, awaitsAnswer }: { readonly subject: string; readonly awaitsAnswer: boolean },
): Promise<NativeDeliveryResult> {
  const id = liveSessionNotificationId(sessionId);
  if (!id) return deliverNativeNotification(request);
  const alert = { ...request, id };
  const last = shown.get(id);
  const unanswered = new Map(last?.form === "alert" ? last.unanswered : []);
  if (awaitsAnswer) unanswered.set(subject, alert);
  return show(id, alert, { form: "alert", subject, unanswered });
}

/** The session keeps an alert as long as another of its requests waits for the user. */
export async function dismissLiveSessionAlert(sessionId: string, subject: string): Promise<void> {
  const id = liveSessionNotificationId(sessionId);
  if (!id) return;
  const last = shown.get(id);
  // An untracked alert may be left over from an earlier process.
  if (!last) return withdraw(id);
  if (last.form !== "alert") return;
  last.unanswered.delete(subject);
  if (last.subject !== subject) return;

  const next = [...last.unanswered].at(-1);
  if (!next) return withdraw(id);
  const [nextSubject, alert] = next;
  // This alert has sounded once already.
  const silentAlert = { ...alert, native: { ...alert.native, silent: true } };
  await show(id, silentAlert, { ...last, subject: nextSubject });
}

export function clearLiveSessionNotification(sessionId: string): void {
  const id = liveSessionNotificationId(sessionId);
  if (id) quietly(() => withdraw(id));
}

/** Ongoing notifications cannot be swiped away, so they must go when their account closes. */
export async function clearAllLiveSessionNotifications(): Promise<void> {
  await Promise.all([...shown.keys()].map(withdraw));
}

async function show(
  id: string,
  request: ZanvoNotificationRequest,
  state: Shown,
): Promise<NativeDeliveryResult> {
  shown.delete(id);
  shown.set(id, state);
  dropOldest(shown, MAX_TRACKED_SESSIONS);
  const result = await inOrder(id, () => deliverNativeNotification(request));
  if (!result.delivered && shown.get(id) === state) shown.delete(id);
  return result;
}

function withdraw(id: string): Promise<void> {
  shown.delete(id);
  const request = { title: DEFAULT_NOTIFICATION_TITLE, id, collapseId: id };
  return inOrder(id, () => dismissNativeNotification(request));
}
