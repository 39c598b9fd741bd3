import type { DecryptedSessionMessage } from "./sessionMessages";

const MAX_ENTRIES = 1000;

/**
 * Caches the decrypted values of an account's sessions, so that reopening a list decrypts nothing.
 */
export class EncryptionCache {
  private readonly agentStates = new RecentValues<unknown>();
  private readonly metadata = new RecentValues<unknown>();
  private readonly messages = new RecentValues<DecryptedSessionMessage>();

  getCachedAgentState(sessionId: string, version: number): unknown {
    return this.agentStates.get(entryKey(sessionId, version));
  }

  setCachedAgentState(sessionId: string, version: number, value: unknown): void {
    this.agentStates.set(entryKey(sessionId, version), value);
  }

  getCachedMetadata(sessionId: string, version: number): unknown {
    return this.metadata.get(entryKey(sessionId, version));
  }

  setCachedMetadata(sessionId: string, version: number, value: unknown): void {
    this.metadata.set(entryKey(sessionId, version), value);
  }

  /** `SessionEncryption` passes ids that also name the session and its key. */
  getCachedMessage(messageId: string): DecryptedSessionMessage | null {
    return this.messages.get(messageId);
  }

  setCachedMessage(messageId: string, value: DecryptedSessionMessage): void {
    this.messages.set(messageId, value);
  }

  clearMessages(idPrefix: string): void {
    this.messages.deleteWithPrefix(idPrefix);
  }

  /** Cached messages stay. */
  clearSessionCache(sessionId: string): void {
    for (const values of [this.agentStates, this.metadata]) {
      values.deleteWithPrefix(entryKey(sessionId, ""));
    }
  }

  clearAll(): void {
    for (const values of [this.agentStates, this.metadata, this.messages]) values.clear();
  }

  getStats(): { agentStates: number; metadata: number; messages: number; totalEntries: number } {
    const agentStates = this.agentStates.size;
    const metadata = this.metadata.size;
    const messages = this.messages.size;
    return { agentStates, metadata, messages, totalEntries: agentStates + metadata + messages };
  }
}

/**
 * The server chooses all ids. The quoting keeps an id with a colon from meaning another session's
 * entry.
 */
function entryKey(sessionId: string, version: number | ""): string {
  return `${JSON.stringify(sessionId)}:${version}`;
}

/**
 * An LRU cache. A `Map` iterates in insertion order, so its first key is the least recently used.
 */
class RecentValues<Value> {
  private readonly values = new Map<string, Value>();

  get size(): number {
    return this.values.size;
  }

  get(key: string): Value | null {
    const value = this.values.get(key);
    if (value === undefined) return null;
    this.set(key, value);
    return value;
  }

  set(key: string, value: Value): void {
    this.values.delete(key);
    this.values.set(key, value);
    if (this.values.size <= MAX_ENTRIES) return;
    for (const oldest of this.values.keys()) {
      this.values.delete(oldest);
      return;
    }
  }

  deleteWithPrefix(prefix: string): void {
    for (const key of this.values.keys()) if (key.startsWith(prefix)) this.values.delete(key);
  }

  clear(): void {
    this.values.clear();
  }
}
