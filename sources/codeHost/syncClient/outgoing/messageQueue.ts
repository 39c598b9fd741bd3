/*
 * Reads, changes and sends the queued user messages of a session, and keeps a decrypted list of
 * them for listeners. A read is dated by when it leaves and a change by when it is accepted;
 * `listNews` uses these times to keep an older read from overwriting newer news. Adding, deleting
 * and sending now call `beginChange` just before the request and apply its result after the server
 * has accepted, while an edit reaches the cache through a fresh read. Each operation captures a
 * read context first, so that a change of account during a wait is noticed before the cache is
 * written.
 */
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { asRecord, recordOrNull, textOf } from "@zanvo/zoda/lib/records";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import type {
  QueuedMessage,
  QueuedMessagesListener,
  QueuedMessageUpdateOptions,
  UserMessageOptions,
} from "@zanvo/zoda/records/outgoingMessage";
import type { Session } from "@zanvo/zoda/records/session";
import { allowsMore } from "@zanvo/zoda/zodaSessions/models/modeTables";
import type { SyncClientCore } from "../clientCore";
import type { SessionEncryption } from "../encryptionTypes";
import { NewsOrder } from "../newsOrder";
import type { ReadContext } from "../readContext";
import { logStandaloneSyncDebug } from "../syncDebug";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import { jsonRequest, makeLocalId } from "../wireValues";
import { showAcceptedMessage } from "./acceptedMessage";
import { QueuedMessageLists } from "./queuedMessageLists";
import { byPlaceInQueue, decryptQueue, decryptQueuedMessage } from "./queuedMessageRows";
import { activeOutboundModel, buildUserMessageRecord } from "./userMessageRecord";

/**
 * A finished read stays in the map: `beginChange` compares the object itself to learn whether a
 * read has started since. `isRunning` tells whether another caller may still join it.
 */
interface QueueRead {
  readonly result: Promise<QueuedMessage[]>;
  isRunning: boolean;
}

/**
 * Gets the cached list as it is when the write is accepted, not as it was when the request left.
 */
type QueueChange = (messages: QueuedMessage[]) => QueuedMessage[];

/** The client side of the server's durable queue of user messages. */
export class MessageQueue {
  private readonly lists = new QueuedMessageLists();
  /**
   * One clock serves all sessions, but the newest accepted time is kept per session.
   */
  private readonly listNews = new NewsOrder();
  /** The newest read of each session. */
  private readonly queuedMessageReads = new Map<string, QueueRead>();

  constructor(
    private readonly core: SyncClientCore,
    private readonly loader: TranscriptLoader,
  ) {}

  /** Calls the listener at once with the cached list. It reads nothing from the server. */
  subscribeQueuedMessages(sessionId: string, listener: QueuedMessagesListener): () => void {
    return this.lists.subscribe(sessionId, listener);
  }

  watchedSessions(): string[] {
    return this.lists.watchedSessions();
  }

  isKnownEmpty(sessionId: string): boolean {
    return this.lists.isKnownEmpty(sessionId);
  }

  /**
   * Until the key is open, `listQueuedMessages` answers from the cache and sends nothing.
   */
  isQueuedMessagesReadable(sessionId: string): boolean {
    return this.core.sessionKey(sessionId) !== null;
  }

  /** Without `fresh`, a running read is shared. A failed one is repeated while somebody watches the queue. */
  async listQueuedMessages(sessionId: string, { fresh = false } = {}): Promise<QueuedMessage[]> {
    this.core.resetForReadOwner(this.core.captureReadContext());
    if (!this.core.session(sessionId)) return [];
    const key = this.core.sessionKey(sessionId);
    if (!key) return this.lists.get(sessionId);
    const newest = this.queuedMessageReads.get(sessionId);
    // A caller that has just written needs `fresh`, since a running read may have left before the
    // write and miss it.
    const read = !fresh && newest?.isRunning ? newest : this.startRead(sessionId, key);
    // The repeat goes through `reloadQueue`, not through this method, so it ends once the last
    // listener has left.
    const messages = await this.core.readRetries.run(
      `queue ${sessionId}`,
      () => read.result,
      () => this.reloadQueue(sessionId),
    );
    // Callers that share a read share its array too; a copy keeps one from changing another's
    // list.
    return [...messages];
  }

  /** Reads a queue that somebody watches. */
  async reloadQueue(sessionId: string): Promise<void> {
    // Checked at each call because a repeat may come long after the listener has gone.
    if (!this.watchedSessions().includes(sessionId)) return;
    await this.listQueuedMessages(sessionId, { fresh: true });
  }

  /** A screen asks for its queue once, perhaps before the session's key is open. */
  readUnreadQueues(): void {
    for (const sessionId of this.watchedSessions()) {
      // A list counts as known once it was cached, so frequent calls do not read the same queue
      // again.
      if (!this.lists.isKnown(sessionId)) this.reloadInBackground(sessionId);
    }
  }

  /** For use when events may have been missed. */
  reloadAllQueues(): void {
    for (const sessionId of this.watchedSessions()) this.reloadInBackground(sessionId);
  }

  async queueMessage(
    sessionId: string,
    text: string,
    options: UserMessageOptions = {},
  ): Promise<QueuedMessage> {
    const context = this.core.captureReadContext();
    const { session, key } = this.requireSession(sessionId);
    // A blank local id counts as none. A caller that repeats a failed request passes the same id
    // again.
    const localId = options.localId?.trim() || makeLocalId();
    const content = await key.encryptRawRecord(buildUserMessageRecord(session, text, options));

    // Begun after the encryption, so that only reads which overlap the request itself count as
    // overlapping.
    const commit = this.beginChange(sessionId, context);
    const request = jsonRequest("POST", { localId, content });
    const { message } = asRecord(await this.core.write(context, queuePath(sessionId), request));
    if (!message) throw new Error("Invalid queued-message response.");
    const queued = await this.core.afterWrite(context, decryptQueuedMessage(key, message));
    if (!queued) throw new Error("Queued message could not be decrypted.");
    // A read during the request may have brought this entry already, hence the removal before it
    // is added. Sorting puts it where the server's position says, not simply last.
    commit((messages) => [...without(queued.id)(messages), queued].sort(byPlaceInQueue));
    return queued;
  }

  async updateQueuedMessage(
    sessionId: string,
    queuedMessageId: string,
    text: string,
    options: QueuedMessageUpdateOptions,
  ): Promise<QueuedMessage> {
    const { core } = this;
    const context = core.captureReadContext();
    const { session, key } = this.requireSession(sessionId);
    const { version, position } = options;
    const content = await key.encryptRawRecord(buildUserMessageRecord(session, text, options));

    // Position 0 and a missing position are both left out of the JSON body; position 2 is sent as
    // 2.
    const request = jsonRequest("PATCH", { content, version, position: position || undefined });
    const response = await core.write(context, entryPath(sessionId, queuedMessageId), request);
    if (!asRecord(response).message) throw new Error("Invalid queued-message update response.");
    // The response is only checked for a message; the entry returned comes from this read, which
    // also refreshes the listeners' list with the new version.
    const reread = this.listQueuedMessages(sessionId, { fresh: true });
    const updated = (await core.afterWrite(context, reread)).find(
      ({ id }) => id === queuedMessageId,
    );
    if (!updated) throw new Error("Updated queued message disappeared during reconciliation.");
    return updated;
  }

  /** Each waiting message carries a mode of its own, and would loosen a stricter one that was chosen since. */
  async tightenQueuedMessages(sessionId: string, mode: string): Promise<void> {
    const tighten = async (): Promise<void> => {
      const messages = await this.listQueuedMessages(sessionId, { fresh: true });
      // A message without a mode is compared as if it had the new one. The changes use the
      // versions just read and start together, without waiting for each other.
      const changes = messages
        .filter(({ meta }) => allowsMore(textOf(meta, "permissionMode") ?? mode, mode))
        .map(({ id, text, meta, version }) =>
          this.updateQueuedMessage(sessionId, id, text, {
            version,
            meta: { ...meta, permissionMode: mode },
          }),
        );
      // Waits for all changes, so one refusal does not keep the others from being tightened.
      const outcomes = await Promise.allSettled(changes);
      // A refusal is repeated too: the message may have been sent, but also changed on another device.
      if (outcomes.some(({ status }) => status === "rejected"))
        throw new Error("A queued message kept its permission mode.");
    };
    // Repeats the whole method, not the failed requests: the versions may be outdated, and
    // messages already tightened or sent drop out of the new read.
    const repeat = (): Promise<void> => this.tightenQueuedMessages(sessionId, mode);
    await this.core.readRetries.run(`queued modes ${sessionId}`, tighten, repeat);
  }

  async deleteQueuedMessage(
    sessionId: string,
    queuedMessageId: string,
    version: number,
  ): Promise<void> {
    const context = this.core.captureReadContext();
    const commit = this.beginChange(sessionId, context);
    const path = `${entryPath(sessionId, queuedMessageId)}?version=${encodeURIComponent(version)}`;
    await this.core.write(context, path, { method: "DELETE" });
    // Reached only when the server accepted; a refusal leaves the cached list as it was.
    commit(without(queuedMessageId));
  }

  async sendQueuedMessageNow(sessionId: string, queuedMessageId: string): Promise<void> {
    const { core } = this;
    const context = core.captureReadContext();
    const session = core.session(sessionId);
    // Session and entry are taken before the request. The commit below removes the entry from the
    // cache, and the shown message needs the session as it was when the request left.
    const queued = this.lists.get(sessionId).find(({ id }) => id === queuedMessageId);
    const commit = this.beginChange(sessionId, context);
    const path = `${entryPath(sessionId, queuedMessageId)}/send-now`;
    const response = await core.write(context, path, jsonRequest("POST", {}));
    commit(without(queuedMessageId));

    // The session may have been deleted while the request ran; neither a message nor a transcript
    // may be brought back for it.
    if (!core.session(sessionId)) return;
    // An entry that was never listed has no known text here, so it appears only with the reload
    // below.
    if (queued && session) {
      const posted = recordOrNull(asRecord(response).message);
      const localId = queued.localId ?? makeLocalId();
      const accepted = { ...queued, localId, posted, now: Date.now() };
      showAcceptedMessage(core, session, accepted, activeOutboundModel(queued.meta.model, session));
    }
    this.loader.reloadInBackground(sessionId, "queued message reconciliation failed");
  }

  /**
   * A read still running is not stopped; its result is dropped because the cache is written only
   * for a session that the core still has.
   */
  forgetSession(sessionId: string): void {
    this.queuedMessageReads.delete(sessionId);
    this.lists.forget(sessionId);
  }

  reset(): void {
    this.queuedMessageReads.clear();
    this.lists.clear();
  }

  private requireSession(sessionId: string): { session: Session; key: SessionEncryption } {
    const session = this.core.session(sessionId);
    const key = this.core.sessionKey(sessionId);
    if (!session || !key) throw new Error(`Session ${sessionId} is not ready for queued messages.`);
    return { session, key };
  }

  private startRead(sessionId: string, key: SessionEncryption): QueueRead {
    const context = this.core.captureReadContext();
    // Taken before the request leaves. Dated by its arrival, a slow read would seem newer than a
    // change accepted meanwhile.
    const startedAt = this.listNews.now();
    const read: QueueRead = {
      isRunning: true,
      result: this.core
        .read(context, queuePath(sessionId))
        .then((response) => decryptQueue(key, asRecord(response).messages))
        .finally(() => {
          // Runs after a failure too, so that nobody joins a failed read.
          read.isRunning = false;
        })
        .then((messages) => {
          this.core.assertCurrentAccountEpoch(context);
          // A read that is refused here still gives its own messages to its caller; only the cache
          // and the listeners are spared the older list.
          if (this.listNews.accept(sessionId, startedAt))
            this.cacheQueuedMessages(sessionId, messages);
          return this.core.session(sessionId) ? messages : [];
        }),
    };
    this.queuedMessageReads.set(sessionId, read);
    return read;
  }

  /**
   * Call it before a write; the result applies the accepted change to the cached list. When a read
   * overlapped the write, neither is known to be the newer one, so the queue is read once more.
   */
  private beginChange(sessionId: string, context: ReadContext): (change: QueueChange) => void {
    // Both checks are needed: the first finds a read already running, the second one that started
    // during the write, even if it has ended since. With read A finished before the write and read
    // B in the map at the commit, the objects differ and the queue is read again.
    const readBefore = this.queuedMessageReads.get(sessionId);
    const wasReading = readBefore?.isRunning;
    return (change) => {
      this.core.assertOutcomeKnown(context);
      const overlapped = wasReading || this.queuedMessageReads.get(sessionId) !== readBefore;
      // Takes the current time, which is later than that of any read already started, so none of
      // those can overwrite the change.
      this.listNews.accept(sessionId);
      this.cacheQueuedMessages(sessionId, change(this.lists.get(sessionId)));
      if (overlapped) this.reloadInBackground(sessionId);
    };
  }

  private reloadInBackground(sessionId: string): void {
    this.reloadQueue(sessionId).catch((error: unknown) => {
      logStandaloneSyncDebug("queue read failed", { sessionId, error: messageOf(error) });
    });
  }

  private cacheQueuedMessages(sessionId: string, messages: readonly QueuedMessage[]): void {
    // Late results for a deleted session must not create its list anew.
    if (this.core.session(sessionId)) this.lists.set(sessionId, messages);
  }
}

function without(queuedMessageId: string): QueueChange {
  return (messages) => messages.filter(({ id }) => id !== queuedMessageId);
}

function queuePath(sessionId: string): string {
  return `/v3/sessions/${pathSegment(sessionId)}/queued-messages`;
}

function entryPath(sessionId: string, queuedMessageId: string): string {
  return `${queuePath(sessionId)}/${pathSegment(queuedMessageId)}`;
}
