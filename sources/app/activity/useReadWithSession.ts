import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { firstString } from "@zanvo/zoda/lib/records";
import {
  type InAppNotification,
  markNotificationsRead,
  subscribeNotificationCenter,
} from "@zanvo/zoda/notifications/delivery/inAppNotifications";
import {
  isZanvoAppForeground,
  onZanvoAppForegroundChange,
} from "@zanvo/zoda/notifications/delivery/nativeNotifications";
import { structuredQuestionFromMessage } from "@zanvo/zoda/projection/turns/structuredQuestion";
import { readTranscript } from "@zanvo/zoda/projection/turns/transcriptReader";
import type { ZanvoZodaStoreState } from "@zanvo/zoda/records/storeSnapshot";
import {
  getSessionReadMarkers,
  subscribeSessionReadState,
} from "@zanvo/zoda/sessionMarks/readMarkers";
import { useEffect, useLayoutEffect, useRef } from "react";

/**
 * A session's notifications are read with the session. This happens before the next paint, so the
 * unread count does not flash when a transcript brings its old notifications back.
 */
export function useReadWithSession(sessionOnScreen: string | null): void {
  const { store } = useZanvoZodaHost();
  useLayoutEffect(() => {
    const markRead = (): void => {
      const markers = getSessionReadMarkers();
      const watched = isZanvoAppForeground() ? sessionOnScreen : null;
      markNotificationsRead((entry) => {
        const sessionId = sessionOf(entry);
        const isSeen = sessionId === watched || entry.createdAt <= (markers[sessionId] ?? 0);
        return sessionId !== "" && isSeen && !stillWaits(store.getSnapshot(), entry);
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
  useReadOnceSettled();
}

/** A request may be answered on another device, whose answer reaches this one only with the session. */
function useReadOnceSettled(): void {
  const waitingIds = useZanvoZodaStorage(({ sessions }) =>
    [...sessions.values()].filter(({ attention }) => attention === "awaiting").map(({ id }) => id),
  );
  const previousIds = useRef(waitingIds);
  useEffect(() => {
    const settledIds = previousIds.current.filter((id) => !waitingIds.includes(id));
    previousIds.current = waitingIds;
    if (settledIds.length === 0) return;
    markNotificationsRead(
      (entry) => requestOf(entry) !== undefined && settledIds.includes(sessionOf(entry)),
    );
  }, [waitingIds]);
}

/** A request that the transcript does not show yet counts as waiting while its session does. */
function stillWaits(
  { sessions, sessionMessages }: ZanvoZodaStoreState,
  entry: InAppNotification,
): boolean {
  const requestId = requestOf(entry);
  if (requestId === undefined) return false;
  const sessionId = sessionOf(entry);
  const transcript = readTranscript(sessionMessages.get(sessionId)?.messages ?? []);
  const question = transcript.invocations
    .map(structuredQuestionFromMessage)
    .find((each) => each?.requestId === requestId);
  if (question) return question.state === "pending";
  if (transcript.gates.some(({ first }) => first.tool.id === requestId))
    return transcript.pendingGates().some(({ id }) => id === requestId);
  return sessions.get(sessionId)?.attention === "awaiting";
}

/** Empty for a notification that belongs to no session. */
function sessionOf({ data }: InAppNotification): string {
  return firstString(data?.sessionId) ?? "";
}

function requestOf({ data }: InAppNotification): string | undefined {
  return firstString(data?.requestId);
}
