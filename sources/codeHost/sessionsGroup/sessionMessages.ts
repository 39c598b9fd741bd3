/** Sending, queueing and forking. Whatever encrypts or sends a message first waits for pending settings. */
import type { SessionMessageOperations } from "@zanvo/zoda/host/hostGroups";
import type { SessionRecordOperations } from "@zanvo/zoda/host/hostTypes";
import { asRecord, textOf } from "@zanvo/zoda/lib/records";
import type { UserMessageOptions } from "@zanvo/zoda/records/outgoingMessage";
import { allowsMore, stricterOf } from "@zanvo/zoda/zodaSessions/models/modeTables";
import { applySessionUpdates, type HostContext, prepareAsOwner } from "../hostContext";
import { localRecordId } from "../localId";
import { sessionGoneError } from "../syncClient/outgoing/outgoingMessages";
import { resolveMessageModeMeta } from "../syncClient/outgoing/userMessageRecord";
import type { StandaloneSyncClient } from "../syncClient/syncClientTypes";
import { isDecrypted } from "../syncClient/transcripts/transcriptResults";
import { unsupportedZodaTurnMetadata } from "../zodaTurnMetadata";

type MessageOperations = SessionMessageOperations & SessionRecordOperations;
type WaitForWrites = (sessionId: string) => Promise<void>;

/**
 * The choice is made once, when the operations are created: with a sync client messages are
 * encrypted and sent, without one most operations refuse.
 */
export function createSessionMessages(
  context: HostContext,
  waitForWrites: WaitForWrites,
): MessageOperations {
  return context.syncClient
    ? encryptedMessages(context, context.syncClient, waitForWrites)
    : messagesWithoutSync(context, waitForWrites);
}

function encryptedMessages(
  context: HostContext,
  client: StandaloneSyncClient,
  waitForPendingWrites: WaitForWrites,
): MessageOperations {
  // Waiting can outlast the account, so the wait is bound to its owner and rejects after a change,
  // before anything is sent.
  const waitForWrites: WaitForWrites = (sessionId) =>
    prepareAsOwner(context, () => waitForPendingWrites(sessionId));

  /** Null until the session's row has been read: the bootstrap lists it without its settings. */
  function storedMode(sessionId: string): string | null {
    const session = context.store.getSnapshot().sessions.get(sessionId);
    // Without a readable row and a key the mode is unknown, which callers must not take for a
    // permissive or a strict one.
    if (!session || !isDecrypted(session) || !client.hasKey(sessionId)) return null;
    return resolveMessageModeMeta(session).permissionMode;
  }

  /** Reads the session again. Another device can have deleted it, and no event need have told us. */
  async function reread(sessionId: string): Promise<void> {
    const isHeld = (): boolean => context.store.getSnapshot().sessions.has(sessionId);
    // Only a session that was here before the read and is gone after it counts as deleted. One
    // that was never held passes, and the client's own call decides about it.
    const wasHeld = isHeld();
    await prepareAsOwner(context, () => client.refreshSession(sessionId));
    if (wasHeld && !isHeld()) throw sessionGoneError();
  }

  /**
   * A message names the permission mode that its screen showed, and the agent adopts it. A stricter one
   * that another device has chosen since then stays.
   */
  async function prepareMessage<Options extends UserMessageOptions>(
    sessionId: string,
    options: Options,
  ): Promise<Options> {
    // A mode change made here must land first, or the comparison below would use the old mode.
    await waitForWrites(sessionId);
    const shown = textOf(asRecord(options.meta), "permissionMode");
    const before = storedMode(sessionId);
    // The extra read is spent where a stale mode could do harm: when the stored mode is unknown,
    // or when the message would allow more than ask. If no mode was shown, the stored one is
    // tested instead.
    if (!before || allowsMore(shown ?? before, "ask")) {
      await reread(sessionId);
      // The mode may have been changed here meanwhile.
      await waitForWrites(sessionId);
    }
    // Read again, because both the reread and the second wait can have changed the mode since the
    // first look.
    const stored = storedMode(sessionId);
    // With one side missing there is nothing to compare, so the options go out as they came.
    if (!shown || !stored) return options;
    // Builds new objects, so the caller's options keep the mode that was shown while the other
    // meta fields are carried over.
    return { ...options, meta: { ...options.meta, permissionMode: stricterOf(shown, stored) } };
  }

  return {
    // A fork takes no mode from a screen, so waiting for the pending settings is enough.
    async forkConversation(sessionId, options) {
      await waitForWrites(sessionId);
      return client.forkConversation(sessionId, options);
    },
    async sendMessage(sessionId, text, options = {}) {
      // The argument is awaited before the call, so a deleted session or a changed owner rejects
      // here and the client never sees the text.
      await client.sendMessage(sessionId, text, await prepareMessage(sessionId, options));
    },
    listQueuedMessages: (...args) => client.listQueuedMessages(...args),
    isQueuedMessagesReadable: (sessionId) => client.isQueuedMessagesReadable(sessionId),
    subscribeQueuedMessages: (...args) => client.subscribeQueuedMessages(...args),
    async queueMessage(sessionId, text, options = {}) {
      return client.queueMessage(sessionId, text, await prepareMessage(sessionId, options));
    },
    async updateQueuedMessage(sessionId, queuedMessageId, text, options) {
      const prepared = await prepareMessage(sessionId, options);
      return client.updateQueuedMessage(sessionId, queuedMessageId, text, prepared);
    },
    deleteQueuedMessage: (...args) => client.deleteQueuedMessage(...args),
    async sendQueuedMessageNow(sessionId, queuedMessageId) {
      // A stricter permission mode reaches the queued messages last.
      await waitForWrites(sessionId);
      return client.sendQueuedMessageNow(sessionId, queuedMessageId);
    },
    hasSessionEncryption: (sessionId) => client.hasKey(sessionId),
    appendSeedRecords: (...args) => client.appendSeedRecords(...args),
    readZodaTurnMetadata: (...args) => client.readZodaTurnMetadata(...args),
  };
}

/**
 * Reading gives harmless empty answers, while operations that would need encryption or a durable
 * queue reject. Sending works just on a host without server persistence.
 */
function messagesWithoutSync(
  context: HostContext,
  waitForWrites: WaitForWrites,
): MessageOperations {
  // Returns a function that makes a fresh error per call and rejects, so callers get a promise and
  // no synchronous throw.
  const refuse = (message: string) => (): Promise<never> => Promise.reject(new Error(message));
  const refuseQueueing = refuse("Durable message queues require server persistence.");
  return {
    forkConversation: refuse("Forking requires the connected encrypted account."),
    async sendMessage(sessionId, text, options) {
      await waitForWrites(sessionId);
      if (!context.serverPersistence)
        return appendLocalExchange(context, sessionId, options?.displayText ?? text);
      const error = new Error("Sending messages requires standalone sync crypto.");
      context.reportError("Failed to send message.", error);
      // Reported and thrown as well: the user sees the error, and the caller learns that nothing
      // was sent.
      throw error;
    },
    listQueuedMessages: async () => [],
    isQueuedMessagesReadable: () => true,
    subscribeQueuedMessages(_sessionId, listener) {
      // The listener is called at once, before the subscription returns, so a subscriber does not
      // wait for a first list that would never come.
      listener([]);
      return () => undefined;
    },
    queueMessage: refuseQueueing,
    updateQueuedMessage: refuseQueueing,
    deleteQueuedMessage: refuseQueueing,
    sendQueuedMessageNow: refuseQueueing,
    hasSessionEncryption: () => false,
    appendSeedRecords: refuse("No sync client."),
    readZodaTurnMetadata: async () => unsupportedZodaTurnMetadata(),
  };
}

/**
 * Marks the session as active and adds the user's text with a fixed reply.
 */
function appendLocalExchange(context: HostContext, sessionId: string, text: string): void {
  const now = Date.now();
  applySessionUpdates(context, [
    {
      id: sessionId,
      active: true,
      lastMessageAt: now,
      activeAt: now,
      updatedAt: now,
      thinking: false,
    },
  ]);
  const { appendSessionMessage } = context.store.getSnapshot();
  appendSessionMessage(sessionId, {
    id: localRecordId("user-message"),
    seq: null,
    createdAt: now,
    kind: "user-text",
    text,
  });
  // Neither record has a seq, so the times carry the order: a message at 1000 gets its reply at
  // 1001, where equal times would leave it open.
  appendSessionMessage(sessionId, {
    id: localRecordId("standalone-message"),
    seq: null,
    createdAt: now + 1,
    kind: "agent-text",
    text: "Standalone Zanvo Zoda host is wired, but no agent runtime is connected yet.",
  });
}
