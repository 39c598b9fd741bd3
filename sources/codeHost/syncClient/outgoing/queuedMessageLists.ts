/*
 * Keeps one list of queued messages per session in memory and tells that session's subscribers
 * when it changes. Each change updates the map first and emits afterwards, because the emitted
 * list is read back through `get`. A missing entry means that the queue is not known, which
 * differs from a stored empty list.
 */
import { createListeners, type Listeners } from "@zanvo/zoda/lib/store";
import type { QueuedMessage, QueuedMessagesListener } from "@zanvo/zoda/records/outgoingMessage";

/** The last known queue of each session, and the listeners that follow it. They outlive a reset. */
export class QueuedMessageLists {
  private readonly queuedMessages = new Map<string, readonly QueuedMessage[]>();
  private readonly queuedMessageListeners = new Map<string, Listeners<[QueuedMessage[]]>>();

  /** A copy; empty when the queue was never read. */
  get(sessionId: string): QueuedMessage[] {
    return [...(this.queuedMessages.get(sessionId) ?? [])];
  }

  set(sessionId: string, messages: readonly QueuedMessage[]): void {
    this.queuedMessages.set(sessionId, messages);
    this.emitQueuedMessages(sessionId);
  }

  isKnown(sessionId: string): boolean {
    return this.queuedMessages.has(sessionId);
  }

  /**
   * For an unknown queue the length is undefined, so the result is false.
   */
  isKnownEmpty(sessionId: string): boolean {
    return this.queuedMessages.get(sessionId)?.length === 0;
  }

  watchedSessions(): string[] {
    return [...this.queuedMessageListeners.keys()];
  }

  subscribe(sessionId: string, listener: QueuedMessagesListener): () => void {
    const all = this.queuedMessageListeners;
    const listeners = all.get(sessionId) ?? createListeners();
    all.set(sessionId, listeners);
    const unsubscribe = listeners.subscribe(listener);
    // The listener hears the current list at once, before `subscribe` has returned.
    listener(this.get(sessionId));
    return () => {
      unsubscribe();
      // Dropping the entry with its last listener keeps `watchedSessions` limited to sessions that
      // someone follows.
      if (all.get(sessionId)?.size === 0) all.delete(sessionId);
    };
  }

  forget(sessionId: string): void {
    if (this.queuedMessages.delete(sessionId)) this.emitQueuedMessages(sessionId);
  }

  clear(): void {
    this.queuedMessages.clear();
    // `watchedSessions` returns a copy of the keys, so a listener may unsubscribe during the loop.
    for (const sessionId of this.watchedSessions()) this.emitQueuedMessages(sessionId);
  }

  private emitQueuedMessages(sessionId: string): void {
    this.queuedMessageListeners.get(sessionId)?.emit(this.get(sessionId));
  }
}
