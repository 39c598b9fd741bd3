import { sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { delay } from "@zanvo/zoda/lib/abort";
import type { UnknownRecord } from "@zanvo/zoda/lib/records";
import { reconcileAuthoritativeSessionActivity } from "@zanvo/zoda/projection/turns/turnState";
import type { Session, SessionRow } from "@zanvo/zoda/records/session";
import type { ResourceLoadRequest } from "@zanvo/zoda/records/storeSnapshot";
import type { SyncClientCore } from "../clientCore";
import type { MessageQueue } from "../outgoing/messageQueue";
import { type ReadContext, sameReadContext } from "../readContext";
import type { TranscriptCache } from "../transcripts/transcriptCache";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import { isDecrypted, TranscriptResults } from "../transcripts/transcriptResults";
import { hasOpenTurn, type TurnLiveness } from "../transcripts/turnLiveness";
import { firstText, isRefusal, requireSessionId } from "../wireValues";
import { NewSessionEchoes } from "./newSessionEchoes";
import { SessionReader } from "./sessionReader";
import { SessionRefreshes } from "./sessionRefreshes";
import type { SessionWire } from "./sessionRows";

const SESSION_NOT_FOUND_RETRY_DELAY_MS = 400;
const PREVIEW_REFRESH_GAP_MS = 1500;

/** Keeps the store's set of sessions in step with the server. */
export class SessionInventory {
  /** The read context of the last start that completed. */
  sessionInventoryOwner: ReadContext | null = null;
  private readonly sessionRefreshes = new SessionRefreshes();
  /** The sessions whose previews were refreshed within the gap, and whether they are outdated again. */
  private readonly freshPreviews = new Map<string, { isOutdated: boolean }>();
  private readonly transcriptResults: TranscriptResults;
  private readonly echoes = new NewSessionEchoes();
  private newSessionListRun: Promise<void> | null = null;
  private newSessionListQueued = false;

  constructor(
    private readonly core: SyncClientCore,
    private readonly cache: TranscriptCache,
    private readonly loader: TranscriptLoader,
    private readonly liveness: TurnLiveness,
    private readonly queue: MessageQueue,
    private readonly ensureUpdateTransport: () => Promise<void>,
  ) {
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
    if (running && sameReadContext(running.context, context)) return running.result;

    const result = core.readRetries
      .run(
        "sessions",
        () => this.runStart(context),
        () => this.start(),
      )
      .finally(() => {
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
    return this.sessionRefreshes.run(sessionId, context, () =>
      this.core.readRetries.run(
        `session ${sessionId}`,
        () => this.runRefreshSession(sessionId, context),
        () => this.refreshSession(sessionId),
      ),
    );
  }

  /** An agent at work adds rows many times a second; those within the gap share one more refresh. */
  async refreshSessionPreview(sessionId: string): Promise<void> {
    const { core, freshPreviews } = this;
    const running = freshPreviews.get(sessionId);
    if (running) {
      running.isOutdated = true;
      return;
    }
    const refresh = { isOutdated: false };
    freshPreviews.set(sessionId, refresh);
    setTimeout(() => {
      if (freshPreviews.get(sessionId) !== refresh) return;
      freshPreviews.delete(sessionId);
      if (refresh.isOutdated && !this.cache.isLoaded(sessionId)) {
        core.runInBackground("Failed to apply sync update.", () =>
          this.refreshSessionPreview(sessionId),
        );
      }
    }, PREVIEW_REFRESH_GAP_MS);
    await this.refreshSession(sessionId);
  }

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
    this.newSessionListQueued = true;
    this.newSessionListRun ??= this.core.readRetries.run(
      "new sessions",
      () => this.runNewSessionReconciliation(),
      () => this.reconcileNewSessionsFromList(),
    );
    return this.newSessionListRun;
  }

  /** Keeps a newer preview in the store, and a loaded transcript's word on a stopped turn. */
  private preserveCurrentSessionPreview(row: SessionRow): SessionRow {
    const held = this.core.session(row.id);
    const { lastTurnStopped: _outdated, ...rest } = row;
    if (held && (held.lastMessageAt ?? 0) > (row.lastMessageAt ?? 0)) {
      const { lastMessageAt, lastMessagePreview } = held;
      return { ...rest, lastMessageAt, lastMessagePreview };
    }
    return this.cache.isLoaded(row.id) ? rest : row;
  }

  reset(): void {
    this.sessionInventoryOwner = null;
    this.sessionRefreshes.clear();
    this.freshPreviews.clear();
    this.echoes.clear();
  }

  /**
   * A loaded transcript has put its usage and the outcome of its turn into the record, and its command
   * runtime and provider status into the metadata. A server row lacks them.
   */
  private preserveTranscriptState(session: Session): SessionRow {
    const row = this.preserveCurrentSessionPreview(session);
    const held = this.core.session(session.id);
    if (!held || !this.cache.isLoaded(session.id)) return row;
    const { metadata, metadataVersion, latestUsage, attention } = held;
    return {
      ...row,
      ...(attention && !row.attention && { attention }),
      ...(latestUsage && { latestUsage }),
      ...(metadata && metadataVersion === session.metadataVersion && { metadata }),
    };
  }

  /** What a read of these rows may write to the store. */
  private rowsToApply(sessions: readonly Session[]): SessionRow[] {
    this.discardEarlyTranscripts(sessions);
    for (const { id, activeAt } of sessions) {
      if (activeAt > (this.core.session(id)?.activeAt ?? 0)) this.liveness.noteRunnerActivity(id);
    }
    return sessions.map((session) => this.preserveTranscriptState(session));
  }

  /**
   * A key opens before its row reaches the store. A transcript built in between lacks the row's fork
   * fence and has not reported to its metadata, so it is queued to load again.
   */
  private discardEarlyTranscripts(rows: readonly Session[]): void {
    const { core, cache } = this;
    for (const { id, copiedHistoryFence } of rows) {
      const isBuilt = cache.isLoaded(id) || (copiedHistoryFence && cache.loadingMessages.has(id));
      if (!isBuilt || isDecrypted(core.session(id))) continue;
      cache.invalidateTranscriptCache(id, false);
      cache.pendingMessageLoads.add(id);
    }
  }

  private async runStart(context: ReadContext): Promise<boolean> {
    const { core } = this;
    const encryption = await core.ensureSessionEncryption(context);
    if (!encryption || core.encryption !== encryption) return false;
    // The transport comes first, so that no update that follows the list is missed.
    await this.ensureUpdateTransport();
    const reader = new SessionReader(core, context, encryption);
    if (!reader.isCurrent()) return false;

    const request = core.state.beginResourceLoad("sessions", context.ownerScope ?? undefined);
    const mayWrite = (): boolean =>
      reader.isCurrent() && core.state.isCurrentResourceLoad("sessions", request);
    try {
      const wires = await reader.fetchList();
      const rows = await reader.decryptList(wires);
      if (mayWrite()) this.applyList(reader, rows, request);
      if (!mayWrite()) return reader.isCurrent();
      this.reconcileTranscripts(wires, context);

      await this.ensureUpdateTransport();
      if (!reader.isCurrent()) return false;
      this.sessionInventoryOwner = context;
      this.loader.flushPendingMessageLoads();
      // Some may have been read before the updates arrived that follow the list.
      this.queue.reloadAllQueues();
      return true;
    } catch (error) {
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
    if (
      !recordedOwner ||
      !request.ownerScope ||
      !sameReadOwnerScope(recordedOwner, request.ownerScope)
    ) {
      this.cache.handOverTranscripts(listed);
    }
    const current = reader.withoutOutdated(sessions);
    const rows = this.rowsToApply(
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
    core.state.applyResourceSnapshot(
      { resource: "sessions", rows: [...rows, ...addedMeanwhile], dataReady: true },
      request,
    );
  }

  private reconcileTranscripts(wires: readonly SessionWire[], context: ReadContext): void {
    const { core, cache } = this;
    for (const sessionId of cache.knownSessions()) {
      if (!core.session(sessionId)) cache.releaseSession(sessionId);
    }
    for (const { id, lastMessages } of wires) {
      if (!core.session(id)) continue;
      if (!core.sessionKey(id)) this.loader.markUnreadable(id);
      else if (cache.lagsBehind(id, lastMessages.at(-1)?.seq ?? 0))
        cache.pendingMessageLoads.add(id);
      else {
        const hydration = cache.hydration(id);
        if (hydration)
          this.transcriptResults.reconcileTurnState({ sessionId: id, context }, hydration);
      }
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
    const wires: SessionWire[] = [];
    const sessions: Session[] = [];
    try {
      const wire = await this.fetchSession(reader, sessionId);
      wires.push(wire);
      sessions.push(await reader.decrypt(wire));
    } catch (error) {
      if (reader.isCurrent() && !reader.wasDeleted(sessionId)) throw error;
    }
    const current = reader.withoutOutdated(sessions).map(reconcileAuthoritativeSessionActivity);
    if (current.length === 0 || !reader.isCurrent()) return null;

    core.applySessionRows(this.rowsToApply(current), context);
    if (core.sessionKey(sessionId) && !reader.wasHeld(sessionId)) this.echoes.expect();
    this.reconcileTranscripts(wires, context);
    this.readWhatAwaitedKeys();
    return core.session(sessionId) ?? null;
  }

  /** The update that announces a session can arrive before the server lets it be read. */
  private async fetchSession(reader: SessionReader, sessionId: string): Promise<SessionWire> {
    try {
      return await reader.fetchOne(sessionId);
    } catch (error) {
      if (reader.wasHeld(sessionId) || !isRefusal(error, 404, "session_not_found")) throw error;
      await delay(this.core.deps.sessionNotFoundRetryDelayMs ?? SESSION_NOT_FOUND_RETRY_DELAY_MS);
      return reader.fetchOne(sessionId);
    }
  }

  private async runNewSessionReconciliation(): Promise<void> {
    try {
      while (this.newSessionListQueued) {
        this.newSessionListQueued = false;
        await this.readNewSessionsFromList();
      }
    } finally {
      this.newSessionListRun = null;
    }
  }

  private async readNewSessionsFromList(): Promise<void> {
    const { core } = this;
    const context = core.captureReadContext();
    if (!core.encryption) return;
    const reader = new SessionReader(core, context, core.encryption);
    const wires = await reader.fetchList();
    const sessions = await reader.decryptList(wires.filter(({ id }) => !core.session(id)));
    if (sessions.length === 0 || !reader.isCurrent()) return;
    core.applySessionRows(this.rowsToApply(reader.withoutOutdated(sessions)), context);
    this.readWhatAwaitedKeys();
  }

  private readWhatAwaitedKeys(): void {
    this.loader.flushPendingMessageLoads();
    this.queue.readUnreadQueues();
  }
}
