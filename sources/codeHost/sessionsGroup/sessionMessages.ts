/** Sending, queueing and forking. Whatever encrypts or sends a message first waits for pending settings. */
import type { SessionMessageOperations } from "@zanvo/zoda/host/hostGroups";
import type { SessionRecordOperations } from "@zanvo/zoda/host/hostTypes";
import { applySessionUpdates, type HostContext, prepareAsOwner } from "../hostContext";
import { localRecordId } from "../localId";
import type { StandaloneSyncClient } from "../syncClient/syncClientTypes";
import { unsupportedZodaTurnMetadata } from "../zodaTurnMetadata";

type MessageOperations = SessionMessageOperations & SessionRecordOperations;
type WaitForWrites = (sessionId: string) => Promise<void>;

export function createSessionMessages(
  context: HostContext,
  waitForWrites: WaitForWrites,
): MessageOperations {
  return context.syncClient
    ? encryptedMessages(context.syncClient, (sessionId) =>
        prepareAsOwner(context, () => waitForWrites(sessionId)),
      )
    : messagesWithoutSync(context, waitForWrites);
}

function encryptedMessages(
  client: StandaloneSyncClient,
  waitForWrites: WaitForWrites,
): MessageOperations {
  return {
    async forkConversation(sessionId, options) {
      await waitForWrites(sessionId);
      return client.forkConversation(sessionId, options);
    },
    async sendMessage(sessionId, text, options) {
      await waitForWrites(sessionId);
      await client.sendMessage(sessionId, text, options);
    },
    listQueuedMessages: (...args) => client.listQueuedMessages(...args),
    isQueuedMessagesReadable: (sessionId) => client.isQueuedMessagesReadable(sessionId),
    subscribeQueuedMessages: (...args) => client.subscribeQueuedMessages(...args),
    async queueMessage(sessionId, text, options) {
      await waitForWrites(sessionId);
      return client.queueMessage(sessionId, text, options);
    },
    async updateQueuedMessage(sessionId, queuedMessageId, text, options) {
      await waitForWrites(sessionId);
      return client.updateQueuedMessage(sessionId, queuedMessageId, text, options);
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

function messagesWithoutSync(
  context: HostContext,
  waitForWrites: WaitForWrites,
): MessageOperations {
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
      throw error;
    },
    listQueuedMessages: async () => [],
    isQueuedMessagesReadable: () => true,
    subscribeQueuedMessages(_sessionId, listener) {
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
  appendSessionMessage(sessionId, {
    id: localRecordId("standalone-message"),
    seq: null,
    createdAt: now + 1,
    kind: "agent-text",
    text: "Standalone Zanvo Zoda host is wired, but no agent runtime is connected yet.",
  });
}
