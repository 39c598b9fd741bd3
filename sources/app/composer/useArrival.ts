/*
 * Watches the store's transcript and the host's queue for one local id, each in an effect of its
 * own. The callback can therefore run more than once for the same message and has to bear that. A
 * null id turns both watches off.
 */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { useEffect, useEffectEvent } from "react";

/** Calls back once the message stands in the session's transcript or in its queue. */
export function useArrival(sessionId: string, localId: string | null, onArrival: () => void): void {
  const { sessions } = useZanvoZodaHost();
  // Callers may pass a new function with each rendering: the latest one is called, without
  // subscribing to the queue again.
  const arrive = useEffectEvent(onArrival);
  const isInTranscript = useZanvoZodaStorage(({ sessionMessages }) => {
    const messages = localId === null ? [] : (sessionMessages.get(sessionId)?.messages ?? []);
    // A copy that is still pending does not count as arrived.
    return messages.some((message) => message.localId === localId && !message.pendingSend);
  });
  useEffect(() => {
    if (isInTranscript) arrive();
  }, [isInTranscript]);
  useEffect(() => {
    if (localId === null) return;
    return sessions.subscribeQueuedMessages(sessionId, (queue) => {
      if (queue.some((message) => message.localId === localId)) arrive();
    });
  }, [sessions, sessionId, localId]);
}
