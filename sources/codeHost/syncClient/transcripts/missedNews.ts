import { buildStoreMessages } from "@zanvo/zoda/projection/messages/storeMessages";
import type { SyncClientCore } from "../clientCore";
import type { SessionNotifications } from "../realtime/sessionNotifications";
import { fetchMessagesAfter } from "./messagePages";

/**
 * Tells what a session's agent has reported while no event could reach this client. It reads only the
 * new rows: a loaded transcript would be read again with each later row, though nobody looks at it.
 */
export function readMissedNews(
  core: SyncClientCore,
  notifications: SessionNotifications,
  sessionId: string,
): Promise<void> {
  return core.readRetries.run(
    `news ${sessionId}`,
    () => readNewRows(core, notifications, sessionId),
    () => readMissedNews(core, notifications, sessionId),
  );
}

async function readNewRows(
  core: SyncClientCore,
  notifications: SessionNotifications,
  sessionId: string,
): Promise<void> {
  const key = core.sessionKey(sessionId);
  const historyEnd = notifications.historyEnd(core.session(sessionId));
  if (!key || historyEnd === Number.POSITIVE_INFINITY) return;
  const isCurrent = core.watchSession(sessionId);
  const requests = core.readsFor(core.captureReadContext());
  const rows = await fetchMessagesAfter(requests, sessionId, historyEnd);
  const built = buildStoreMessages(await key.decryptMessages(rows));
  if (!isCurrent()) return;
  notifications.handleTranscriptNotifications(sessionId, built, historyEnd);
  notifications.noteRead(sessionId, rows.at(-1)?.seq ?? historyEnd);
}
