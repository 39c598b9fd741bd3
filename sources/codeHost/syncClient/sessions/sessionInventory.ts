/*
 * Reads sessions from the server in three ways and writes them to the store: the whole list on
 * start, one session on refresh, and the unknown part of the list after an announcement without an
 * id. Each way captures the read context first and checks it again after waiting, so that a read
 * for one account does not write into another. Rows are decrypted, rid of outdated ones, merged
 * and stored, in that order. Transcripts are reconciled only after that, because this step looks
 * up sessions and keys in the core. It collects the message loads that are due in the shared
 * cache, and the caller flushes them at the end.
 */
import { sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { delay } from "@zanvo/zoda/lib/abort";
import { quietly } from "@zanvo/zoda/lib/quietly";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { reconcileAuthoritativeSessionActivity } from "@zanvo/zoda/projection/turns/turnState";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import type { ResourceLoadRequest } from "@zanvo/zoda/records/storeSnapshot";
import type { SyncClientCore } from "../clientCore";
import type { MessageQueue } from "../outgoing/messageQueue";
import { type ReadContext, sameReadContext } from "../readContext";
import type { SessionNotifications } from "../realtime/sessionNotifications";
import { readMissedNews } from "../transcripts/missedNews";
import type { TranscriptCache } from "../transcripts/transcriptCache";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import { TranscriptResults } from "../transcripts/transcriptResults";
import type { TurnLiveness } from "../transcripts/turnLiveness";
import { firstText, isRefusal, requireSessionId } from "../wireValues";
import { NewSessionEchoes } from "./newSessionEchoes";
import { PreviewRefreshes } from "./previewRefreshes";
import { SessionReader } from "./sessionReader";
import { SessionRefreshes } from "./sessionRefreshes";
import { SessionRowMerge } from "./sessionRowMerge";
import type { SessionWire } from "./sessionRows";

/**
 * The wait before the second and last read in fetchSession, unless the client's dependencies set
 * another.
 */
const SESSION_NOT_FOUND_RETRY_DELAY_MS = 400;

/** Keeps the store's set of sessions in step with the server. */
export class SessionInventory {
  /** The read context of the last start that completed. */
  sessionInventoryOwner: ReadContext | null = null;
  private readonly sessionRefreshes = new SessionRefreshes();
  private readonly previewRefreshes = new PreviewRefreshes();
  private readonly merge: SessionRowMerge;
  private readonly transcriptResults: TranscriptResults;
  private readonly echoes = new NewSessionEchoes();
  /**
   * Callers during a run get this same promise, so it settles only after the extra read that they
   * asked for. Null when nothing runs.
   */
  private newSessionListRun: Promise<void> | null = null;
  private newSessionListQueued = false;

  constructor(
    private readonly core: SyncClientCore,
    private readonly cache: TranscriptCache,
    private readonly loader: TranscriptLoader,
    private readonly liveness: TurnLiveness,
    private readonly queue: MessageQueue,
    private readonly notifications: SessionNotifications,
    private readonly ensureUpdateTransport: () => Promise<void>,
  ) {
    this.merge = new SessionRowMerge(core, cache, liveness);
    this.transcriptResults = new TranscriptResults(core, liveness);
  }

  /**
   * Lists the sessions and starts realtime updates. True when the list was applied or a newer load
   * took over; false when the account changed or its key is not available.
   */
  start(): Promise<boolean> {
    const { core } = this;
    const context = core.captureReadContext();
    core.resetForReadOwner(context);
    const running = core.startInFlight;
    // A start for the same context is shared. One for another context goes on by itself, but it
    // has lost its place in startInFlight and its own checks decide whether it may still write.
    if (running && sameReadContext(running.context, context)) return running.result;

    // The first callback works for the context captured above. The second calls start again and so
    // captures a new one, which matters if the account has changed by the time of the retry.
    const result = core.readRetries
      .run(
        "sessions",
        () => this.runStart(context),
        () => this.start(),
      )
      .finally(() => {
        // A start for another context may have taken this place meanwhile. Without the comparison,
        // the older run would clear the newer one's entry and a third call would not share it.
        if (core.startInFlight?.result === result) core.startInFlight = null;
      });
    core.startInFlight = { context, result };
    return result;
  }

  /** Null when the account changed, its key is not available or the session was deleted meanwhile. */
  async refreshSession(id: string): Promise<Session | null> {
    const sessionId = requireSessionId(id, "Session refresh");
    const context = this.core.captureReadContext();
    this.core.resetForReadOwner(context);
    // A call during a running refresh gets a follow-up and not the running result, which may have
    // been read before the change that caused the call.
    return this.sessionRefreshes.run(sessionId, context, () =>
      this.core.readRetries.run(
        `session ${sessionId}`,
        () => this.runRefreshSession(sessionId, context),
        () => this.refreshSession(sessionId),
      ),
    );
  }

  /**
   * Keeps fast rows from causing a request each. Of 20 rows within 200 ms, the first refreshes at
   * once, the other 19 only set the gap's flag, and one repeat runs after 1500 ms. The repeat goes
   * through this method again, so it opens a gap of its own.
   */
  async refreshSessionPreview(sessionId: string): Promise<void> {
    const { core, cache } = this;
    await this.previewRefreshes.run(
      sessionId,
      () => this.refreshSession(sessionId),
      () => {
        // The transcript may have been loaded during the gap, and this refresh serves sessions
        // that have none loaded.
        if (cache.isLoaded(sessionId)) return;
        core.runInBackground("Failed to apply sync update.", () =>
          this.refreshSessionPreview(sessionId),
        );
      },
    );
  }

  /**
   * Without encryption no single session can be read yet, so the whole start runs. With an id,
   * only a session that is neither held nor deleted is fetched; the others need nothing. Without
   * an id, a credit from an earlier refresh settles the update, and the list is read only if there
   * is none.
   */
  async handleNewSessionUpdate(body: UnknownRecord): Promise<void> {
    const { core } = this;
    const sessionId = firstText(body, "sid", "id", "sessionId");
    if (!core.encryption) await this.start();
    else if (sessionId) {
      if (!core.session(sessionId) && !core.isDeleted(sessionId)) {
        await this.refreshSession(sessionId);
      }
    } else if (!this.echoes.take()) await this.reconcileNewSessionsFromList();
  }

  /** A call during a running reconciliation makes that one read the list once more. */
  reconcileNewSessionsFromList(): Promise<void> {
    // Set before the run is looked up: a running loop finds it after its current read, and a new
    // run needs it to enter the loop at all.
    this.newSessionListQueued = true;
    this.newSessionListRun ??= this.core.readRetries.run(
      "new sessions",
      () => this.runNewSessionReconciliation(),
      () => this.reconcileNewSessionsFromList(),
    );
    return this.newSessionListRun;
  }

  /**
   * With no owner recorded, the next start counts as an opening one in reconcileTranscripts.
   */
  reset(): void {
    this.sessionInventoryOwner = null;
    this.sessionRefreshes.clear();
    this.previewRefreshes.clear();
    this.echoes.clear();
  }

  private async runStart(context: ReadContext): Promise<boolean> {
    const { core } = this;
    const encryption = await core.ensureSessionEncryption(context);
    // The account can change while the key is awaited, so the encryption must still be the one
    // that the core uses.
    if (!encryption || core.encryption !== encryption) return false;
    // The transport comes first, so that no update that follows the list is missed.
    await this.ensureUpdateTransport();
    // Created right before the list is fetched, since wasHeld and startedAt must describe the
    // moment when this read began.
    const reader = new SessionReader(core, context, encryption);
    if (!reader.isCurrent()) return false;

    const request = core.state.beginResourceLoad("sessions", context.ownerScope ?? undefined);
    // Stricter than isCurrent: a newer load of the sessions also ends the right to write, even for
    // the same account. It is a function because the answer can change during every await.
    const mayWrite = (): boolean =>
      reader.isCurrent() && core.state.isCurrentResourceLoad("sessions", request);
    try {
      const wires = await reader.fetchList();
      const rows = await reader.decryptList(wires);
      if (mayWrite()) this.applyList(reader, rows, request);
      if (!mayWrite()) return reader.isCurrent();
      this.reconcileTranscripts(wires, context, reader);
      this.catchUpOnNews(wires);

      await this.ensureUpdateTransport();
      if (!reader.isCurrent()) return false;
      // Set after reconcileTranscripts, which takes null as the sign of an opening start. If the
      // first start fails before this line, the next one still counts as opening.
      this.sessionInventoryOwner = context;
      this.loader.flushPendingMessageLoads();
      // Some may have been read before the updates arrived that follow the list.
      this.queue.reloadAllQueues();
      return true;
    } catch (error) {
      // The failure of an outdated read is neither recorded nor thrown, or it would put an error
      // on the newer load.
      if (!mayWrite()) return reader.isCurrent();
      core.state.failResourceLoad("sessions", error, request);
      throw error;
    }
  }

  private applyList(
    reader: SessionReader,
    sessions: readonly Session[],
    request: ResourceLoadRequest,
  ): void {
    const { core } = this;
    const listed = new Set(sessions.map(({ id }) => id));
    const recordedOwner = core.state.resourceStates.sessions.ownerScope;
    // A missing owner on either side counts as a different one. The transcripts stay as they are
    // only if both scopes are known and equal.
    if (
      !recordedOwner ||
      !request.ownerScope ||
      !sameReadOwnerScope(recordedOwner, request.ownerScope)
    ) {
      this.cache.handOverTranscripts(listed);
    }
    const current = reader.withoutOutdated(sessions);
    // A session with an open turn takes its activity from the row, which ends a turn whose closing
    // event was missed.
    const rows = this.merge.rowsToApply(
      current.map((session) =>
        hasOpenTurn(core.session(session.id))
          ? reconcileAuthoritativeSessionActivity(session)
          : session,
      ),
    );
    // A session created while the list was under way is newer than the list, not gone.
    const addedMeanwhile = [...core.state.sessions.values()].filter(
      ({ id }) => !listed.has(id) && !reader.wasHeld(id),
    );
    // The snapshot replaces the whole set. A session that was held when the read began and is not
    // listed therefore disappears here, while one from addedMeanwhile stays.
    core.state.applyResourceSnapshot(
      { resource: "sessions", rows: [...rows, ...addedMeanwhile], dataReady: true },
      request,
    );
  }

  private reconcileTranscripts(
    wires: readonly SessionWire[],
    context: ReadContext,
    { startedAt }: SessionReader,
  ): void {
    const { core, cache, liveness } = this;
    const isOpening = this.sessionInventoryOwner === null;
    // Goes by the store and not by the wires, so it also works when a refresh passes a single
    // session.
    for (const sessionId of cache.knownSessions()) {
      if (!core.session(sessionId)) cache.releaseSession(sessionId);
    }
    for (const wire of wires) {
      const { id } = wire;
      const session = core.session(id);
      // A listed session can be absent from the store, because outdated rows were dropped before
      // the write.
      if (!session) continue;
      this.notifications.noteNewestRow(session, newestSeq(wire), isOpening);
      if (isOpening) liveness.noteLongSilence(session);
      // Without a key nothing can be loaded. A transcript behind the newest listed row is only
      // queued here, and the caller flushes the queue. One that is up to date needs no load, so
      // its turn state is settled from what it already holds.
      if (!core.sessionKey(id)) this.loader.markUnreadable(id);
      else if (cache.lagsBehind(id, newestSeq(wire))) cache.pendingMessageLoads.add(id);
      else {
        const hydration = cache.hydration(id);
        if (hydration)
          this.transcriptResults.reconcileTurnState(
            { sessionId: id, context, startedAt },
            hydration,
          );
      }
      liveness.maybeForceCloseOrphanedTurn(id);
    }
  }

  /** No event arrives during an outage, on a phone, and before the session's key is here. */
  private catchUpOnNews(wires: readonly SessionWire[]): void {
    const { core, cache, notifications } = this;
    for (const wire of wires) {
      const { id } = wire;
      const session = core.session(id);
      // With a history that ends at 12, a newest row of 12 is no news and 13 is.
      if (newestSeq(wire) <= notifications.historyEnd(session)) continue;
      // The user can answer a request from its notification only if the transcript is loaded.
      if (session?.attention === "awaiting") cache.pendingMessageLoads.add(id);
      else if (!cache.isLoaded(id)) quietly(() => readMissedNews(core, notifications, id));
    }
  }

  private async runRefreshSession(
    sessionId: string,
    context: ReadContext,
  ): Promise<Session | null> {
    const { core } = this;
    const encryption = await core.ensureSessionEncryption(context);
    if (!encryption) return null;
    const reader = new SessionReader(core, context, encryption);
    // Both lists stay empty when the read fails in a way that is no error for the caller, and the
    // method then ends with null.
    const wires: SessionWire[] = [];
    const sessions: Session[] = [];
    try {
      const wire = await this.fetchSession(reader, sessionId);
      wires.push(wire);
      sessions.push(await reader.decrypt(wire));
    } catch (error) {
      // For a session that was not held, "not found" stays an error, since it proves no deletion.
      const isMissing = reader.wasHeld(sessionId) && isNotFound(error);
      // Without events, a deletion by another device shows only here. The list has the last word.
      if (isMissing) await this.start();
      // If the list still has the session, the two answers disagree and the error is thrown after
      // all. It is swallowed when the account changed, the list dropped the session or a deletion
      // arrived meanwhile.
      const isGone = isMissing && !core.session(sessionId);
      if (reader.isCurrent() && !isGone && !reader.wasDeleted(sessionId)) throw error;
    }
    const current = reader.withoutOutdated(sessions).map(reconcileAuthoritativeSessionActivity);
    if (current.length === 0 || !reader.isCurrent()) return null;

    core.applySessionRows(this.merge.rowsToApply(current), context);
    // The update that announces this session may still come, without an id. The credit lets
    // handleNewSessionUpdate skip the list for it. By now the store holds the session, so only the
    // reader can tell that it was new.
    if (core.sessionKey(sessionId) && !reader.wasHeld(sessionId)) this.echoes.expect();
    this.reconcileTranscripts(wires, context, reader);
    if (!reader.wasHeld(sessionId)) this.catchUpOnNews(wires);
    this.readWhatAwaitedKeys();
    return core.session(sessionId) ?? null;
  }

  /** The update that announces a session can arrive before the server lets it be read. */
  private async fetchSession(reader: SessionReader, sessionId: string): Promise<SessionWire> {
    try {
      // The await is needed: without it a rejection would pass by the catch and there would be no
      // second read.
      return await reader.fetchOne(sessionId);
    } catch (error) {
      if (reader.wasHeld(sessionId) || !isNotFound(error)) throw error;
      await delay(this.core.deps.sessionNotFoundRetryDelayMs ?? SESSION_NOT_FOUND_RETRY_DELAY_MS);
      return reader.fetchOne(sessionId);
    }
  }

  private async runNewSessionReconciliation(): Promise<void> {
    try {
      while (this.newSessionListQueued) {
        // Cleared before the read, so that a call during it sets the flag again. Cleared
        // afterwards, that call would be lost.
        this.newSessionListQueued = false;
        await this.readNewSessionsFromList();
      }
    } finally {
      // Also runs on failure. Otherwise later calls would keep getting the rejected promise.
      this.newSessionListRun = null;
    }
  }

  private async readNewSessionsFromList(): Promise<void> {
    const { core } = this;
    const context = core.captureReadContext();
    if (!core.encryption) return;
    const reader = new SessionReader(core, context, core.encryption);
    // Sessions already in the store are left out before decryption. Unlike applyList, this path
    // adds sessions and does not remove those that the list lacks.
    const wires = (await reader.fetchList()).filter(({ id }) => !core.session(id));
    const sessions = await reader.decryptList(wires);
    if (sessions.length === 0 || !reader.isCurrent()) return;
    core.applySessionRows(this.merge.rowsToApply(reader.withoutOutdated(sessions)), context);
    this.reconcileTranscripts(wires, context, reader);
    this.catchUpOnNews(wires);
    this.readWhatAwaitedKeys();
  }

  private readWhatAwaitedKeys(): void {
    this.loader.flushPendingMessageLoads();
    this.queue.readUnreadQueues();
  }
}

/**
 * Takes the last entry as the newest. A session without messages gives 0.
 */
function newestSeq({ lastMessages }: SessionWire): number {
  return lastMessages.at(-1)?.seq ?? 0;
}

function isNotFound(error: unknown): boolean {
  return isRefusal(error, 404, "session_not_found");
}
