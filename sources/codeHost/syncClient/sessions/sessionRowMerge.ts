import { NO_OPEN_TURN } from "@zanvo/zoda/projection/turns/turnState";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session, SessionRow } from "@zanvo/zoda/records/session";
import type { SyncClientCore } from "../clientCore";
import type { TranscriptCache } from "../transcripts/transcriptCache";
import { isDecrypted } from "../transcripts/transcriptResults";
import type { TurnLiveness } from "../transcripts/turnLiveness";

/** Keeps the server's rows from erasing what only this client knows of a session. */
export class SessionRowMerge {
  constructor(
    private readonly core: SyncClientCore,
    private readonly cache: TranscriptCache,
    private readonly liveness: TurnLiveness,
  ) {}

  rowsToApply(sessions: readonly Session[]): SessionRow[] {
    this.discardEarlyTranscripts(sessions);
    for (const { id, activeAt, lastMessageAt } of sessions) {
      const held = this.core.session(id);
      if (activeAt > (held?.activeAt ?? 0)) this.liveness.noteRunnerActivity(id);
      if ((lastMessageAt ?? 0) > (held?.lastMessageAt ?? 0)) this.liveness.noteNewRows(id);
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

  /**
   * A loaded transcript has put its usage into the record, and its command runtime and provider status
   * into the metadata. A server row lacks them.
   */
  private preserveTranscriptState(session: Session): SessionRow {
    const preview = this.preserveCurrentSessionPreview(session);
    const held = this.core.session(session.id);
    if (!held) return preview;
    const row = { ...preview, ...this.knownTurn(session, held) };
    if (!this.cache.isLoaded(session.id)) return row;
    const { metadata, metadataVersion, latestUsage } = held;
    return {
      ...row,
      ...(latestUsage && { latestUsage }),
      ...(metadata && metadataVersion === session.metadataVersion && { metadata }),
    };
  }

  /** What this client knows about the session's turn, and the server's row does not. */
  private knownTurn({ id, attention, thinking }: Session, held: Session): Partial<Session> {
    const { cache, liveness } = this;
    const outcome = attention || !held.attention ? {} : { attention: held.attention };
    if (liveness.hasGivenUp(id)) return { ...outcome, ...NO_OPEN_TURN };
    if (cache.isLoaded(id)) {
      // Without events, only the row tells that an agent works again.
      const isFailureOver = held.attention === "error" && thinking && !hasOpenTurn(held);
      return isFailureOver ? {} : outcome;
    }
    // Without a transcript, nothing else tells that the turn has ended.
    const isOver = hasOpenTurn(held) && !thinking && !cache.loadingMessages.has(id);
    return isOver ? NO_OPEN_TURN : {};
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
}
