/** The sessions of one account. Nothing in this folder holds a key, so nothing here can read them. */

import { Refusal } from "../refusal";
import { MessageQueue } from "./messageQueue";
import {
  type Publish,
  type SessionCiphertexts,
  type SessionPlacement,
  StoredSession,
} from "./storedSession";

/**
 * The inherited key and metadata are those of the new fork, not of its source. In `messages`,
 * `sourceCiphertext` is only compared with the stored row, and `contentCiphertext` is what the
 * fork stores.
 */
export interface ForkRequest extends SessionCiphertexts {
  readonly operationId: string;
  readonly sourceMessageId: string;
  readonly sourceSeq: number;
  readonly expectedMetadataVersion: number;
  readonly messages: readonly {
    readonly sourceMessageId: string;
    readonly sourceCiphertext: string;
    readonly contentCiphertext: string;
  }[];
}

export class SessionStore {
  /**
   * A session and its queue are added and removed as one entry. The map keeps insertion order, so
   * lists run from the oldest session to the newest.
   */
  private readonly entries = new Map<string, { session: StoredSession; queue: MessageQueue }>();
  private readonly deletedIds = new Set<string>();
  /** The id of the fork that each source session and operation made. */
  private readonly forkIds = new Map<string, string>();

  constructor(private readonly publish: Publish) {}

  list(): StoredSession[] {
    return [...this.entries.values()].map(({ session }) => session);
  }

  get(id: string): StoredSession {
    return this.require(id).session;
  }

  /** Unlike a read, a write tells a deleted session from one that never existed. */
  getForWriting(id: string): StoredSession {
    // This check has to come first: the entry of a deleted session is gone, so `get` would answer
    // 404.
    if (this.deletedIds.has(id)) throw new Refusal(410, "session_gone");
    return this.get(id);
  }

  queueOf(id: string): MessageQueue {
    return this.require(id).queue;
  }

  create(placement: SessionPlacement, ciphertexts: SessionCiphertexts): StoredSession {
    return this.add(new StoredSession(placement, ciphertexts, this.publish));
  }

  delete(id: string): void {
    // `get` also refuses a second delete with 404, so the event goes out once per session.
    this.get(id).announce({ t: "delete-session", sid: id });
    this.entries.delete(id);
    this.deletedIds.add(id);
  }

  fork(sourceId: string, request: ForkRequest): { sessionId: string; created: boolean } {
    const source = this.getForWriting(sourceId);
    // The source id is part of the key, so two sessions may use the same operation id. The lookup
    // precedes `checkFork`, so a retry still gets its fork after the source's metadata has moved
    // on.
    const operation = `${sourceId}:${request.operationId}`;
    const earlier = this.forkIds.get(operation);
    if (earlier) return { sessionId: earlier, created: false };
    checkFork(source, request);

    const fork = new StoredSession(source.placement, request, this.publish);
    // Each pair maps a source message's id to the id of its copy. Copies are appended in request
    // order and so get the seqs 1, 2, 3 and so on, like their sources.
    const copies = request.messages.map(({ sourceMessageId, contentCiphertext }) => [
      sourceMessageId,
      fork.appendSilently(contentCiphertext).id,
    ]);
    // Set before `add` announces the fork, so a client that reacts at once reads a row with its
    // origin.
    fork.forkOrigin = {
      forkSourceSessionId: sourceId,
      copiedHistoryFence: request.sourceSeq,
      forkMessageIdMap: Object.fromEntries(copies),
    };
    this.forkIds.set(operation, fork.id);
    return { sessionId: this.add(fork).id, created: true };
  }

  toJSON(): object {
    return [...this.entries.values()].map(({ session, queue }) => ({
      ...session.toRow(),
      messages: session.messages,
      queue: [...queue.everQueued.values()],
    }));
  }

  private add(session: StoredSession): StoredSession {
    // The entry has to exist before the event goes out, or a listener that looks up the new id
    // would get 404.
    this.entries.set(session.id, { session, queue: new MessageQueue(session) });
    session.announce({ t: "new-session", sid: session.id });
    return session;
  }

  private require(id: string) {
    const entry = this.entries.get(id);
    if (!entry) throw new Refusal(404, "session_not_found");
    return entry;
  }
}

function checkFork(source: StoredSession, request: ForkRequest): void {
  if (request.expectedMetadataVersion !== source.metadataVersion) {
    throw new Refusal(409, "session_metadata_changed");
  }
  // The request must repeat the source's rows from the first one up to the fork point, unchanged
  // and in order. For `sourceSeq` 3 that means three messages, the third being `sourceMessageId`.
  // Rows after the third do not matter. An empty list fails, since it has no last message, and a
  // list longer than the source fails at the first missing row.
  const isWholePrefix =
    request.messages.length === request.sourceSeq &&
    request.messages.at(-1)?.sourceMessageId === request.sourceMessageId &&
    request.messages.every(({ sourceMessageId, sourceCiphertext }, index) => {
      const row = source.messages[index];
      return row?.id === sourceMessageId && row.content.c === sourceCiphertext;
    });
  if (!isWholePrefix) throw new Refusal(409, "fork_history_changed");
}
