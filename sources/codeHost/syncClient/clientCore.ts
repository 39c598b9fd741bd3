import { delay } from "@zanvo/zoda/lib/abort";
import type { Session, SessionRow } from "@zanvo/zoda/records/session";
import type { StreamingTextEntry, ZanvoZodaStoreSnapshot } from "@zanvo/zoda/records/storeSnapshot";
import type { Encryption, SessionEncryption } from "./encryptionTypes";
import { NewsOrder } from "./newsOrder";
import {
  nothingSentError,
  type ReadContext,
  sameReadContext,
  WriteOutcomeUnknownError,
} from "./readContext";
import { ReadRetries } from "./readRetries";
import { DeletedSessions } from "./sessions/deletedSessions";
import type { SyncClientDeps } from "./syncClientTypes";

const KEY_RETRIES = 10;
const KEY_RETRY_STEP_MS = 50;

export type JsonRequests = Pick<SyncClientDeps, "fetchJson">;

/** An operation that callers with the same read context share. */
interface InFlight<Result> {
  readonly context: ReadContext;
  readonly result: Promise<Result>;
}

/**
 * What all components of the sync client share: the dependencies, the account's encryption, and the
 * guards that keep one account's data and requests away from the next.
 */
export class SyncClientCore {
  readonly deletedSessions = new DeletedSessions();
  /** Keeps older news from overwriting the sessions' archived flags and attention marks. */
  readonly flagNews = new NewsOrder();
  readonly readRetries = new ReadRetries(() => this.captureReadContext());
  startInFlight: InFlight<boolean> | null = null;
  private owned: { readonly encryption: Encryption; readonly owner: ReadContext } | null = null;
  private encryptionInitInFlight: InFlight<Encryption | null> | null = null;
  private resets = 0;

  constructor(
    readonly deps: SyncClientDeps,
    private readonly stop: () => void,
  ) {}

  /** The store's current snapshot. Never keep it across a wait or a write. */
  get state(): ZanvoZodaStoreSnapshot {
    return this.deps.store.getSnapshot();
  }

  /** Null as soon as the account it was made for is no longer the current one. */
  get encryption(): Encryption | null {
    return this.owned && this.isCurrentReadContext(this.owned.owner) ? this.owned.encryption : null;
  }

  session(sessionId: string): Session | undefined {
    return this.state.sessions.get(sessionId);
  }

  sessionKey(sessionId: string): SessionEncryption | null {
    // Not every encryption can forget a session.
    if (this.isDeleted(sessionId)) return null;
    return this.encryption?.getSessionEncryption(sessionId) ?? null;
  }

  /** Late events about such a session are dropped instead of being looked up. */
  isDeleted(sessionId: string): boolean {
    return this.deletedSessions.has(sessionId) && !this.session(sessionId);
  }

  /** Returns a test that fails once the session was deleted or the account has changed. */
  watchSession(sessionId: string): () => boolean {
    const { encryption } = this;
    const wasDeleted = this.deletedSessions.watch();
    return () => this.encryption === encryption && !wasDeleted(sessionId);
  }

  captureReadContext(): ReadContext {
    const scope = this.deps.readCurrentOwnerScope?.();
    return { epoch: this.state.accountEpoch, ownerScope: scope ? { ...scope } : null };
  }

  isCurrentReadContext(context: ReadContext): boolean {
    return sameReadContext(context, this.captureReadContext());
  }

  isCurrentAccountEpoch(epoch: number): boolean {
    return this.state.accountEpoch === epoch;
  }

  /** For use before a write. Compares the whole context: the epoch alone misses a new server or host. */
  assertCurrentAccountEpoch(context: ReadContext): void {
    if (!this.isCurrentReadContext(context)) throw nothingSentError();
  }

  /**
   * Reads that are refused once the account has changed, so that none reaches the next server. Most
   * follow an event, so none may be served by a cache or by an identical read that began earlier.
   */
  readsFor(context: ReadContext): JsonRequests {
    return {
      fetchJson: async (path, init) => {
        this.assertCurrentAccountEpoch(context);
        return this.deps.fetchJson(path, { ...init, cache: "no-store" });
      },
    };
  }

  read(context: ReadContext, path: string): Promise<unknown> {
    return this.readsFor(context).fetchJson(path, { method: "GET" });
  }

  async write(context: ReadContext, path: string, init: RequestInit): Promise<unknown> {
    this.assertCurrentAccountEpoch(context);
    return this.afterWrite(context, this.deps.fetchJson(path, init));
  }

  /** Awaits a step that follows a write. An account change overrides its result and its failure. */
  afterWrite<Result>(context: ReadContext, step: Promise<Result>): Promise<Result> {
    return step.finally(() => this.assertOutcomeKnown(context));
  }

  /** For use after a write has left the device, right before its result is applied. */
  assertOutcomeKnown(context: ReadContext): void {
    if (!this.isCurrentReadContext(context)) throw new WriteOutcomeUnknownError();
  }

  /** Stops the client when its state belongs to another account, server or host. */
  resetForReadOwner(context: ReadContext): void {
    const owner =
      this.owned?.owner ?? this.encryptionInitInFlight?.context ?? this.startInFlight?.context;
    if (owner && !sameReadContext(owner, context)) this.stop();
  }

  /** Patches sessions that the store holds. The store's defaults would revive a deleted one. */
  applySessionUpdates(patches: readonly SessionRow[], context = this.captureReadContext()): void {
    const held = patches.filter(({ id }) => this.session(id));
    this.applySessionRows(held, context);
  }

  /** Merges rows into the store and adds the sessions it lacks. */
  applySessionRows(rows: readonly SessionRow[], context: ReadContext): void {
    if (rows.length === 0 || !this.isCurrentReadContext(context)) return;
    if (this.owned && !sameReadContext(this.owned.owner, context)) return;
    if (context.ownerScope) this.state.applyScopedSessions(rows, context.ownerScope);
    else this.state.applySessions(rows);
  }

  /** The newest text, even if the store has yet to publish it. */
  streamingText(sessionId: string): StreamingTextEntry | undefined {
    const { state } = this;
    return state.newestStreamingText?.(sessionId) ?? state.streamingText.get(sessionId);
  }

  /** Clearing always publishes a snapshot, so it is skipped when there is no text. */
  clearStreamingText(sessionId: string): void {
    if (this.state.streamingText.has(sessionId)) this.state.applyStreamingText(sessionId, null);
  }

  /** Null when the key does not arrive in time or the account changes meanwhile. */
  async ensureSessionEncryption(context: ReadContext): Promise<Encryption | null> {
    if (!this.isCurrentReadContext(context)) return null;
    const { encryption, encryptionInitInFlight: running } = this;
    if (encryption) return encryption;
    if (running && sameReadContext(running.context, context)) return running.result;

    const creation = { context, result: this.createEncryption(context) };
    this.encryptionInitInFlight = creation;
    try {
      return await creation.result;
    } finally {
      if (this.encryptionInitInFlight === creation) this.encryptionInitInFlight = null;
    }
  }

  /** Also orphans a running start, which gives up when it finds its encryption gone. */
  resetEncryption(): void {
    this.readRetries.clear();
    this.resets += 1;
    this.owned = null;
    this.encryptionInitInFlight = null;
    this.startInFlight = null;
  }

  reportError(message: string, error: unknown): void {
    this.deps.onError?.(message, error);
  }

  /** Starts work that nobody awaits, and reports its failure unless the account has changed. */
  runInBackground(failureMessage: string, work: () => unknown): void {
    const context = this.captureReadContext();
    const run = async (): Promise<unknown> => work();
    run().catch((error: unknown) => {
      if (this.isCurrentReadContext(context)) this.reportError(failureMessage, error);
    });
  }

  private async createEncryption(context: ReadContext): Promise<Encryption | null> {
    const { resets } = this;
    const isWanted = (): boolean => resets === this.resets && this.isCurrentReadContext(context);

    let key = await this.deps.getAccountContentKey();
    for (let retry = 1; !key && retry <= KEY_RETRIES; retry += 1) {
      await delay(KEY_RETRY_STEP_MS * retry);
      if (!isWanted()) return null;
      key = await this.deps.getAccountContentKey();
    }
    if (!key || !isWanted()) return null;

    const encryption = await this.deps.crypto.create(key);
    if (!isWanted()) return null;
    this.owned = { encryption, owner: context };
    return encryption;
  }
}
