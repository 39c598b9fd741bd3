/** Refreshes, session visibility, sending and the message queue of the default host. */
import {
  getDefaultZanvoZodaHost,
  getOptionalDefaultZanvoZodaHost,
} from "@zanvo/zoda/host/defaultHost";
import type {
  QueuedMessage,
  QueuedMessageUpdateOptions,
  UserMessageOptions,
} from "@zanvo/zoda/records/outgoingMessage";
import { hostSessions, unsupported } from "./hostSupport";

/**
 * Completes the "does not support" message for the queue operations that change something.
 */
const QUEUES = "durable message queues";

/**
 * The methods look the host up anew on each call, so this object stays usable across account
 * switches, and they do not use this, so they can be passed on detached. Where the host lacks an
 * operation, refreshes and visibility calls do nothing, queue reads give a neutral value, and
 * sending or changing the queue throws.
 */
export const sync = {
  encryption: {
    /** Null while the host does not hold the session's key. */
    getSessionEncryption(sessionId: string): { readonly sessionId: string } | null {
      // The object is new on each call and carries just the id, so callers should test it for null
      // and not compare it by identity.
      return hostSessions().hasSessionEncryption?.(sessionId) ? { sessionId } : null;
    },
  },

  async refreshMachines(): Promise<void> {
    // A host without machines, or without a refresh for them, resolves quietly. Having no default
    // host at all still rejects.
    await getDefaultZanvoZodaHost().machines?.refreshMachines?.();
  },
  async refreshWorkspaces(): Promise<void> {
    await getDefaultZanvoZodaHost().workspaces?.refreshWorkspaces?.();
  },
  async refreshSessions(): Promise<void> {
    await hostSessions().refreshSessions?.();
  },
  async refreshSession(sessionId: string): Promise<void> {
    await hostSessions().refreshSession?.(sessionId);
  },

  onSessionVisible(sessionId: string, viewId?: string): void {
    // This needs a default host, unlike onSessionHidden below.
    hostSessions().onSessionVisible?.(sessionId, viewId);
  },
  /** Screens unmount after sign-out has removed the host, so a missing host is no error here. */
  onSessionHidden(sessionId: string, viewId?: string): void {
    getOptionalDefaultZanvoZodaHost()?.sessions?.onSessionHidden?.(sessionId, viewId);
  },

  async sendMessage(sessionId: string, text: string, options?: UserMessageOptions): Promise<void> {
    const sessions = hostSessions();
    // Throwing matters here: if the call were skipped quietly, the caller would take the message
    // as sent.
    if (!sessions.sendMessage) throw unsupported("sending messages");
    await sessions.sendMessage(sessionId, text, options);
  },

  async listQueuedMessages(sessionId: string): Promise<QueuedMessage[]> {
    return (await hostSessions().listQueuedMessages?.(sessionId)) ?? [];
  },
  isQueuedMessagesReadable(sessionId: string): boolean {
    // True matches the empty list that listQueuedMessages gives for the same host: a queue that
    // can be read and holds nothing.
    return hostSessions().isQueuedMessagesReadable?.(sessionId) ?? true;
  },
  subscribeQueuedMessages(
    sessionId: string,
    listener: (messages: QueuedMessage[]) => void,
  ): () => void {
    const sessions = hostSessions();
    if (sessions.subscribeQueuedMessages)
      return sessions.subscribeQueuedMessages(sessionId, listener);
    // The listener runs before the unsubscribe function is returned, so it must not rely on that
    // function during this first call. No later call follows, which is why unsubscribing has
    // nothing to do.
    listener([]);
    return () => undefined;
  },
  async queueMessage(
    sessionId: string,
    text: string,
    options?: UserMessageOptions,
  ): Promise<QueuedMessage> {
    const sessions = hostSessions();
    // The caller expects a stored QueuedMessage back, and there is no neutral value for that, so
    // the operation throws.
    if (!sessions.queueMessage) throw unsupported(QUEUES);
    return sessions.queueMessage(sessionId, text, options);
  },
  async updateQueuedMessage(
    sessionId: string,
    queuedMessageId: string,
    text: string,
    options: QueuedMessageUpdateOptions,
  ): Promise<QueuedMessage> {
    const sessions = hostSessions();
    if (!sessions.updateQueuedMessage) throw unsupported(QUEUES);
    return sessions.updateQueuedMessage(sessionId, queuedMessageId, text, options);
  },
  async deleteQueuedMessage(
    sessionId: string,
    queuedMessageId: string,
    version: number,
  ): Promise<void> {
    // The version goes to the host unchanged; nothing here compares it with the queue.
    const sessions = hostSessions();
    if (!sessions.deleteQueuedMessage) throw unsupported(QUEUES);
    await sessions.deleteQueuedMessage(sessionId, queuedMessageId, version);
  },
  async sendQueuedMessageNow(sessionId: string, queuedMessageId: string): Promise<void> {
    const sessions = hostSessions();
    if (!sessions.sendQueuedMessageNow) throw unsupported(QUEUES);
    await sessions.sendQueuedMessageNow(sessionId, queuedMessageId);
  },
};
