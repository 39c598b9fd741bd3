import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { firstString, lookUp } from "@zanvo/zoda/lib/records";
import {
  clearNotificationHistory,
  type InAppNotification,
  markNotificationsRead,
  subscribeNotificationCenter,
} from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import {
  isZanvoAppForeground,
  onZanvoAppForegroundChange,
} from "@zanvo/zoda/notifications/delivery/nativeNotifications";
import { readTranscript } from "@zanvo/zoda/projection/turns/readTranscript";
import { structuredQuestionFromMessage } from "@zanvo/zoda/projection/turns/structuredQuestion";
import type { ZanvoZodaStoreState } from "@zanvo/zoda/records/storeSnapshot";
import {
  getSessionReadMarkers,
  subscribeSessionReadState,
} from "@zanvo/zoda/sessionMarks/readMarkers";
import { useLayoutEffect } from "react";
import { useLeavingSessions } from "./useLeavingSessions";

/**
 * A session's notifications are read with the session. This happens before the next paint, so the
 * unread count does not flash when a transcript brings its old notifications back.
 */
export function useReadWithSession(sessionOnScreen: string | null): void {
  const { store } = useZanvoZodaHost();
  useLayoutEffect(() => {
    const markRead = (): void => {
      const state = store.getSnapshot();
      const markers = getSessionReadMarkers();
      const watched = isZanvoAppForeground() ? sessionOnScreen : null;
      markNotificationsRead((entry) => {
        const sessionId = sessionOf(entry);
        const isWatched = sessionId === watched;
        if (!isWatched && entry.createdAt > (lookUp(markers, sessionId) ?? 0)) return false;
        // A request can arrive before its session says that it waits.
        const mayBeNew = !isWatched || state.sessions.get(sessionId)?.attention === "awaiting";
        return isSettled(state, entry) ?? !mayBeNew;
      });
    };
    markRead();
    const stops = [
      subscribeNotificationCenter(markRead),
      subscribeSessionReadState(markRead),
      onZanvoAppForegroundChange(markRead),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [store, sessionOnScreen]);
  useReadOnceOver();
}

/** Another device's answer, archiving or deletion reaches this one only with the session. */
function useReadOnceOver(): void {
  useLeavingSessions(
    ({ attention }) => attention === "awaiting",
    (ids) =>
      markNotificationsRead(
        (entry) => requestOf(entry) !== undefined && ids.includes(sessionOf(entry)),
      ),
  );
  useLeavingSessions(
    ({ archived }) => !archived,
    (ids) => markNotificationsRead((entry) => ids.includes(sessionOf(entry))),
  );
  // Those of a deleted session would lead nowhere.
  useLeavingSessions(
    () => true,
    (ids) => clearNotificationHistory((entry) => ids.includes(sessionOf(entry))),
  );
}

/** Whether an entry waits for no answer. Undefined for a request that is not in the transcript. */
function isSettled(
  { sessionMessages }: ZanvoZodaStoreState,
  entry: InAppNotification,
): boolean | undefined {
  const requestId = requestOf(entry);
  if (requestId === undefined) return true;
  const transcript = readTranscript(sessionMessages.get(sessionOf(entry))?.messages ?? []);
  const question = transcript.invocations
    .map(structuredQuestionFromMessage)
    .find((each) => each?.requestId === requestId);
  if (question) return question.state !== "pending";
  if (!transcript.gates.some(({ first }) => first.tool.id === requestId)) return undefined;
  return !transcript.pendingGates().some(({ id }) => id === requestId);
}

/** Empty for a notification that belongs to no session. */
function sessionOf({ data }: InAppNotification): string {
  return firstString(data?.sessionId) ?? "";
}

function requestOf({ data }: InAppNotification): string | undefined {
  return firstString(data?.requestId);
}
