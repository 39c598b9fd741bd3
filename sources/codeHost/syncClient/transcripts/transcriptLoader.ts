/*
 * Decides when a session's transcript is read and which load state the store shows, and leaves
 * fetching, decrypting and writing rows to TranscriptPass. A request is answered from the store,
 * joins the running load or starts one, whose outcome then leads to a load state, a follow-up or a
 * retry. Running loads, follow-ups and sessions waiting for encryption are kept in the shared
 * TranscriptCache. Deferred loads start again through flushPendingMessageLoads, which does nothing
 * until the account's encryption is there.
 */
import { delay } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import type { SessionMessagesLoadState } from "@zanvo/zoda/records/storeSnapshot";
import type { SyncClientCore } from "../clientCore";
import type { ReadContext } from "../readContext";
import type { SessionNotifications } from "../realtime/sessionNotifications";
import type { TurnReceipts } from "../receipts/turnReceipts";
import { logStandaloneSyncDebug } from "../syncDebug";
import { type RunningLoad, type TranscriptCache, transcriptSubject } from "./transcriptCache";
import { TranscriptPass } from "./transcriptPass";
import { beginForegroundTranscriptLoad } from "./transcriptPriority";
import type { TurnLiveness } from "./turnLiveness";

/**
 * Milliseconds from the end of a load to its follow-up. If a load ends at 0, forced calls at 300
 * and 700 share one promise, and one reload starts at 800.
 */
export const FORCE_FOLLOW_UP_GAP_MS = 800;
const UNREADABLE =
  "Unavailable on this device. Reconnect this account or recover the session key to read its messages.";

/** "deferred" waits for the account's encryption. */
type LoadOutcome = "loaded" | "deferred" | "cancelled";

/** Schedules transcript loads: one at a time per session, and one follow-up for all that asked meanwhile. */
export class TranscriptLoader {
  private readonly pass: TranscriptPass;

  constructor(
    private readonly core: SyncClientCore,
    private readonly cache: TranscriptCache,
    liveness: TurnLiveness,
    receipts: TurnReceipts,
    notifications: SessionNotifications,
  ) {
    this.pass = new TranscriptPass(core, cache, liveness, receipts, notifications);
  }

  /** Without `force`, a loaded transcript is served from the cache. */
  async loadMessages(sessionId: string, { force = false } = {}): Promise<void> {
    const { core, cache } = this;
    const context = core.captureReadContext();
    core.resetForReadOwner(context);
    logStandaloneSyncDebug("messages load started", {
      sessionId,
      force,
      isLoaded: cache.isLoaded(sessionId),
      loadState: this.statusOf(sessionId) ?? "missing",
      hasKey: core.sessionKey(sessionId) !== null,
    });
    if (!force && cache.isInStore(sessionId)) {
      cache.touchTranscriptCache(sessionId);
      logStandaloneSyncDebug("messages load outcome", { sessionId, outcome: "loaded-cache" });
      return;
    }
    const followUp = cache.followUps.get(sessionId);
    if (force && followUp) return followUp;
    // No await lies between this lookup and the registration in startLoad, so two calls in a row
    // cannot both start a load for the session.
    const running = cache.loadingMessages.get(sessionId);
    if (running) return this.join(running, force);

    await this.startLoad(sessionId, context).settled;
    // finishLoad registers a follow-up before `settled` resolves, so it is found here. Without
    // one, this awaits undefined.
    await cache.followUps.get(sessionId);
  }

  /** Forces a load that nobody awaits. The store shows its failure, so it is only traced. */
  reloadInBackground(sessionId: string, failureTrace: string): void {
    this.loadMessages(sessionId, { force: true }).catch((error: unknown) => {
      logStandaloneSyncDebug(failureTrace, { sessionId, error: messageOf(error) });
    });
  }

  /** Starts the loads that were waiting for a key. */
  flushPendingMessageLoads(): void {
    const { core, cache } = this;
    if (!core.encryption) return;
    // Copied and emptied first, so an id that is added again from here on waits for the next
    // flush.
    const targets = new Set(cache.pendingMessageLoads);
    cache.pendingMessageLoads.clear();
    for (const [id, { loadState }] of core.state.sessionMessages) {
      const isWaiting = loadState.status === "unreadable" || loadState.status === "loading";
      if (isWaiting && core.sessionKey(id)) targets.add(id);
    }
    // With a and b pending and c unreadable in the store, and keys for a and c, both of these
    // reload. b turns unreadable if it still shows "loading", and otherwise keeps its state.
    for (const id of targets) {
      if (core.sessionKey(id)) this.reloadInBackground(id, "pending message load failed");
      else if (this.statusOf(id) === "loading") this.markUnreadable(id);
    }
  }

  markUnreadable(sessionId: string): void {
    this.setLoadState(sessionId, "unreadable", UNREADABLE);
  }

  private async join(running: RunningLoad, force: boolean): Promise<void> {
    // `invalidated` is read before the wait, so it tells whether the load was already useless when
    // this caller joined. A forced caller waits for the running load alone, and its follow-up runs
    // later.
    const { sessionId, invalidated } = running;
    const queueFollowUp = force || invalidated;
    logStandaloneSyncDebug("messages load coalesced", { sessionId, force, queueFollowUp });
    if (queueFollowUp) running.pendingForceReload = true;
    await running.settled;
    if (force || !invalidated) return;
    // The running load wrote nothing, and this caller expects a transcript.
    await this.cache.followUps.get(sessionId);
    await this.cache.loadingMessages.get(sessionId)?.settled;
  }

  private startLoad(sessionId: string, context: ReadContext): RunningLoad {
    const shown = this.core.state.sessionMessages.get(sessionId);
    // Only a first load holds secondary requests back. A transcript already on screen can refresh
    // beside them.
    const isShown = shown?.isLoaded;
    // Hermes calls what `finally` is given without a check, so it must always be a function.
    const endForegroundLoad = isShown ? () => undefined : beginForegroundTranscriptLoad();
    // The callbacks in `settled` refer to `load` itself. That works because they run in a later
    // microtask, when the constant is assigned and the load is in the map.
    const load: RunningLoad = {
      sessionId,
      context,
      startedAt: this.core.flagNews.now(),
      endForegroundLoad,
      invalidated: false,
      pendingForceReload: false,
      // The load is registered before it writes, because a store listener may ask for it again.
      settled: Promise.resolve()
        .then(() => this.runLoadMessages(load))
        .then(
          (outcome) => this.finishLoad(load, outcome),
          (error: unknown) => this.failLoad(load, error),
        )
        .finally(endForegroundLoad),
    };
    this.cache.loadingMessages.set(sessionId, load);
    // A refresh carries an earlier error text along until the outcome replaces it.
    if (isShown) this.setLoadState(sessionId, "refreshing", shown.loadState.error);
    else this.setLoadState(sessionId, "loading");
    return load;
  }

  private async runLoadMessages(load: RunningLoad): Promise<LoadOutcome> {
    const { core, cache } = this;
    const { sessionId } = load;
    if (cache.messageHydrationCancelReason(load)) return "cancelled";
    if (!core.encryption) {
      logStandaloneSyncDebug("messages deferred: account crypto not ready yet", { sessionId });
      cache.pendingMessageLoads.add(sessionId);
      // The state stays "loading" after a deferral, which is also how flushPendingMessageLoads
      // recognizes the session once its key is there.
      this.setLoadState(sessionId, "loading");
      return "deferred";
    }
    cache.pendingMessageLoads.delete(sessionId);
    const key = core.sessionKey(sessionId);
    if (key) return this.pass.run(load, key);
    logStandaloneSyncDebug("messages skipped: no session key", { sessionId });
    // A missing key counts as "loaded", so no retry is scheduled: asking again would not bring the
    // key. The "unreadable" state lets a later flush pick the session up.
    this.markUnreadable(sessionId);
    return "loaded";
  }

  private finishLoad(load: RunningLoad, outcome: LoadOutcome): void {
    const { core, cache } = this;
    const { sessionId } = load;
    logStandaloneSyncDebug("messages load outcome", { sessionId, outcome });
    // Unregistering comes first in the condition, so the load leaves the map even when its context
    // is outdated. Nothing more is written then.
    if (!this.unregister(load) || !core.isCurrentReadContext(load.context)) return;
    if (load.pendingForceReload) this.scheduleFollowUp(load);
    if (outcome === "loaded") {
      core.readRetries.forget(transcriptSubject(sessionId));
      cache.refreshUndelivered(sessionId);
    }
    // A cancelled first load brought no rows, and without this its "loading" would stay.
    if (outcome === "cancelled" && this.statusOf(sessionId) === "loading") {
      this.setLoadState(sessionId, "idle");
    }
    cache.touchTranscriptCache(sessionId);
  }

  /** The failure of a cancelled load is dropped, unless somebody has asked for the transcript again. */
  private failLoad(load: RunningLoad, error: unknown): void {
    const { sessionId } = load;
    const reason = this.cache.messageHydrationCancelReason(load);
    // A load invalidated by a new hydration generation normally fails unheard. With a forced
    // reload pending, its error is reported like that of a live load.
    const isAwaited = reason === "hydration-generation-changed" && load.pendingForceReload;
    if (reason && !isAwaited) {
      this.finishLoad(load, "cancelled");
      return;
    }
    logStandaloneSyncDebug("messages load outcome", { sessionId, outcome: "error" });
    this.unregister(load);
    this.retryReload(load, error);
    this.setLoadState(sessionId, "error", messageOf(error));
    // Rejects `settled`, so the caller that started the load and those that joined it get the
    // error.
    throw error;
  }

  /** Who looks at a session whose first load failed sees the error instead, and may try again. */
  private retryReload({ sessionId, context }: RunningLoad, error: unknown): void {
    const { core, cache } = this;
    // Asked once when the retry is scheduled and again when it fires, because the session may have
    // become visible in between.
    const isLeftToUser = (): boolean =>
      cache.visibleTranscriptSessions.has(sessionId) &&
      !core.state.sessionMessages.get(sessionId)?.isLoaded;
    if (!core.isCurrentReadContext(context) || isLeftToUser()) return;
    core.readRetries.schedule(transcriptSubject(sessionId), error, async () => {
      if (!isLeftToUser()) await this.loadMessages(sessionId, { force: true });
    });
  }

  /** False when the client was stopped during the load. */
  private unregister(load: RunningLoad): boolean {
    const { loadingMessages } = this.cache;
    // Compares identity before deleting, so a late finish cannot remove a newer load of the same
    // session.
    return loadingMessages.get(load.sessionId) === load && loadingMessages.delete(load.sessionId);
  }

  private scheduleFollowUp({ sessionId, context }: RunningLoad): void {
    const { followUps } = this.cache;
    const followUp: Promise<void> = delay(FORCE_FOLLOW_UP_GAP_MS).then(async () => {
      if (followUps.get(sessionId) !== followUp) return;
      // Must precede the reload. Otherwise the forced loadMessages would find this very promise
      // and return it, and the follow-up would wait for itself forever.
      followUps.delete(sessionId);
      if (this.core.isCurrentReadContext(context)) {
        await this.loadMessages(sessionId, { force: true });
      }
    });
    followUps.set(sessionId, followUp);
  }

  private statusOf(sessionId: string): SessionMessagesLoadState["status"] | undefined {
    return this.core.state.sessionMessages.get(sessionId)?.loadState.status;
  }

  private setLoadState(
    sessionId: string,
    status: SessionMessagesLoadState["status"],
    error: string | null = null,
  ): void {
    // `error` defaults to null, so a change of status without one clears the previous error text.
    this.core.state.setSessionMessagesLoadState(sessionId, { status, error });
  }
}
