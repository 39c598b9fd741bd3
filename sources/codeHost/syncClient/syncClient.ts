/** Composes the sync client from its components. Creating one sends nothing and starts no timer. */
import { SyncClientCore } from "./clientCore";
import { ConversationForks } from "./forks/conversationForks";
import { MessageQueue } from "./outgoing/messageQueue";
import { OutgoingMessages } from "./outgoing/outgoingMessages";
import { RepeatedSends } from "./outgoing/repeatedSends";
import { ActivityUpdates } from "./realtime/activityUpdates";
import { RealtimeSync } from "./realtime/realtimeSync";
import { SessionNotifications } from "./realtime/sessionNotifications";
import { CachedTurnMetadata } from "./receipts/cachedTurnMetadata";
import { TurnReceipts } from "./receipts/turnReceipts";
import { SessionInventory } from "./sessions/sessionInventory";
import { SessionPatches } from "./sessions/sessionPatches";
import type { StandaloneSyncClient, SyncClientDeps } from "./syncClientTypes";
import { TranscriptCache } from "./transcripts/transcriptCache";
import { TranscriptLoader } from "./transcripts/transcriptLoader";
import { TurnLiveness } from "./transcripts/turnLiveness";

/**
 * Components are built in dependency order: each constructor receives only instances declared
 * above it. `stop` and `forgetDeletedSession` are hoisted function declarations, so they can be
 * handed over early, but they read constants declared further down. Calling either before the last
 * constant is assigned would throw a ReferenceError.
 */
export function createStandaloneSyncClient(deps: SyncClientDeps): StandaloneSyncClient {
  const core = new SyncClientCore(deps, stop);
  const liveness = new TurnLiveness(core);
  const receipts = new TurnReceipts(core);
  const turnMetadata = new CachedTurnMetadata(core);
  const notifications = new SessionNotifications(core);
  const cache = new TranscriptCache(core, liveness, receipts);
  const loader = new TranscriptLoader(core, cache, liveness, receipts, notifications);
  const queue = new MessageQueue(core, loader);
  const outgoing = new OutgoingMessages(core, loader, forgetDeletedSession);
  const sends = new RepeatedSends(core, loader, queue, outgoing);
  // The arrow function puts off reading `realtime` until the inventory calls it. Passing the
  // method directly would read the constant before its declaration and throw.
  const sessions = new SessionInventory(core, cache, loader, liveness, queue, notifications, () =>
    realtime.ensureUpdateTransport(),
  );
  const patches = new SessionPatches(core, cache, loader, sessions);
  const forks = new ConversationForks(core, sessions);
  const activity = new ActivityUpdates(core, cache, loader, liveness);
  // The type is spelled out because this initializer uses `sessions`, whose own arguments refer
  // back to `realtime`.
  const realtime: RealtimeSync = new RealtimeSync({
    core,
    sessions,
    patches,
    cache,
    loader,
    liveness,
    queue,
    notifications,
    activity,
    forgetDeletedSession,
  });

  // The core and the caller share this one function, so a stop from either side resets the same
  // state. The transport goes first, so that it is stopped before the state behind it is emptied.
  function stop(): void {
    realtime.stopUpdateTransport();
    core.resetEncryption();
    core.deletedSessions.clear();
    core.flagNews.clear();
    sessions.reset();
    activity.reset();
    cache.reset();
    receipts.zodaTurnReceiptLookupAttempts.clear();
    liveness.reset();
    notifications.reset();
    queue.reset();
  }

  // The id is recorded before anything is released, so code that consults `deletedSessions` during
  // the later steps already finds it there. It stays recorded until `stop` clears the set.
  function forgetDeletedSession(sessionId: string): void {
    core.deletedSessions.add(sessionId);
    core.encryption?.forgetSession?.(sessionId);
    cache.releaseSession(sessionId);
    notifications.forgetSession(sessionId);
    // A second call for the same id finds no session in the store and skips this deletion.
    if (core.session(sessionId)) core.state.deleteSession(sessionId);
    queue.forgetSession(sessionId);
  }

  // The methods are bound because callers use them detached from their instances. `sendMessage`
  // and `queueMessage` go through `RepeatedSends`, while the other queue operations go straight to
  // the queue.
  return {
    start: sessions.start.bind(sessions),
    stop,
    refreshSession: sessions.refreshSession.bind(sessions),
    forgetDeletedSession,
    hasKey: (sessionId) => core.sessionKey(sessionId) !== null,
    pushSessionMetadata: patches.pushSessionMetadata.bind(patches),
    loadMessages: loader.loadMessages.bind(loader),
    markSessionVisible: cache.markSessionVisible.bind(cache),
    leaveSession: cache.leaveSession.bind(cache),
    releaseSession: cache.releaseSession.bind(cache),
    sendMessage: sends.sendMessage.bind(sends),
    appendSeedRecords: outgoing.appendSeedRecords.bind(outgoing),
    listQueuedMessages: queue.listQueuedMessages.bind(queue),
    isQueuedMessagesReadable: queue.isQueuedMessagesReadable.bind(queue),
    subscribeQueuedMessages: queue.subscribeQueuedMessages.bind(queue),
    queueMessage: sends.queueMessage.bind(sends),
    updateQueuedMessage: queue.updateQueuedMessage.bind(queue),
    tightenQueuedMessages: queue.tightenQueuedMessages.bind(queue),
    deleteQueuedMessage: queue.deleteQueuedMessage.bind(queue),
    sendQueuedMessageNow: queue.sendQueuedMessageNow.bind(queue),
    forkConversation: forks.forkConversation.bind(forks),
    readZodaTurnMetadata: turnMetadata.readZodaTurnMetadata.bind(turnMetadata),
  };
}
