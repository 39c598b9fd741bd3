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

  /**
   * A loaded transcript has put its usage and the outcome of its turn into the record, and its command
   * runtime and provider status into the metadata. A server row lacks them.
   */
  private preserveTranscriptState(session: Session): SessionRow {
    const row = this.preserveCurrentSessionPreview(session);
    const held = this.core.session(session.id);
    if (!held || !this.cache.isLoaded(session.id)) return row;
    const { metadata, metadataVersion, latestUsage, attention } = held;
    const hasGivenUp = this.liveness.hasGivenUp(row.id);
    // Without events, only the row tells that an agent works again.
    const isFailureOver =
      attention === "error" && row.thinking && !hasOpenTurn(held) && !hasGivenUp;
    return {
      ...row,
      ...(attention && !row.attention && !isFailureOver && { attention }),
      ...(latestUsage && { latestUsage }),
      ...(hasGivenUp && NO_OPEN_TURN),
      ...(metadata && metadataVersion === session.metadataVersion && { metadata }),
    };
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
