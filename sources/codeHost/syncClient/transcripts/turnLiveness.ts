import { NO_OPEN_TURN } from "@zanvo/zoda/projection/turns/turnState";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import type { SyncClientCore } from "../clientCore";
import { logStandaloneSyncDebug } from "../syncDebug";

export const STALLED_TURN_FORCE_CLOSE_MS = 60_000;
export const RUNNER_ACTIVITY_FRESH_MS = 30_000;
/** An agent that slept with its computer needs a moment to report again. */
const AWAKENING_MS = 30_000;

/**
 * Whether something has told of the session's activity since `before` was read. The hub can outrun the
 * response to a request, and then knows more about the turn than the response does.
 */
export function hasNewerActivity(before: Session | undefined, now: Session | undefined): boolean {
  return before?.activeAt !== now?.activeAt || before?.turnInFlightAt !== now?.turnInFlightAt;
}

interface StallWatch {
  readonly sinceMs: number;
  /** By this device's clock. The session's `activeAt` is by the server's, which may differ. */
  runnerHeardAt: number;
}

/** Knows for how long the open turns have been silent, and closes those that only seem to run. */
export class TurnLiveness {
  private readonly turnStallWatch = new Map<string, StallWatch>();
  /**
   * The sessions whose turn was closed for want of a sign of life. None has come since. Each has the time
   * of that, as long as the user has to be told of it.
   */
  private readonly givenUp = new Map<string, number | null>();
  /** The sessions that were silent long before the account was opened here, and have been since. */
  private readonly longSilent = new Set<string>();

  constructor(private readonly core: SyncClientCore) {}

  /** The turn has just begun, or made durable progress. */
  restartWatch(sessionId: string): void {
    this.turnStallWatch.set(sessionId, { sinceMs: Date.now(), runnerHeardAt: 0 });
  }

  stopWatch(sessionId: string): void {
    this.turnStallWatch.delete(sessionId);
  }

  /** Call it regularly: a session that nobody has opened has no transcript to tell of its turns. */
  watchTurn(session: Session): void {
    const { id, attention, thinking } = session;
    if (!hasOpenTurn(session) || attention === "awaiting") this.stopWatch(id);
    else if (thinking && !this.turnStallWatch.has(id)) this.restartWatch(id);
  }

  noteRunnerActivity(sessionId: string): void {
    this.takeUpAgain(sessionId);
    const watch = this.turnStallWatch.get(sessionId);
    if (watch) watch.runnerHeardAt = Date.now();
  }

  noteNewRows(sessionId: string): void {
    this.takeUpAgain(sessionId);
    if (this.turnStallWatch.has(sessionId)) this.restartWatch(sessionId);
  }

  /** For the first list: who opens the account need not hear of an agent that died long before. */
  noteLongSilence({ id, activeAt, lastMessageAt }: Session): void {
    const silentMs = Date.now() - Math.max(activeAt, lastMessageAt ?? 0);
    if (silentMs > STALLED_TURN_FORCE_CLOSE_MS + AWAKENING_MS) this.longSilent.add(id);
  }

  /** Whether a fresh read of the session has to show if its agent is alive. */
  isInDoubt(sessionId: string): boolean {
    return this.hasCrashed(sessionId) || this.stalledMs(sessionId) !== null;
  }

  /** If so, neither a server that still calls the turn open nor its transcript opens it again. */
  hasGivenUp(sessionId: string): boolean {
    return this.givenUp.has(sessionId);
  }

  /** Whether the user has to be told now that the agent is gone. */
  hasCrashed(sessionId: string): boolean {
    const since = this.givenUp.get(sessionId) ?? null;
    return since !== null && Date.now() - since >= AWAKENING_MS;
  }

  noteTold(sessionId: string): void {
    this.givenUp.set(sessionId, null);
  }

  reset(): void {
    this.turnStallWatch.clear();
    this.givenUp.clear();
    this.longSilent.clear();
  }

  /** Only for use after a fresh read of the session, which would have shown a sign of life. */
  maybeForceCloseOrphanedTurn(sessionId: string): void {
    const session = this.core.session(sessionId);
    if (!session || !hasOpenTurn(session)) return;
    if (!session.active) {
      logStandaloneSyncDebug("clearing inactive thinking session", { sessionId });
      this.closeTurn(sessionId);
      return;
    }
    const stalledMs = this.stalledMs(sessionId);
    if (stalledMs === null || session.attention === "awaiting") return;
    logStandaloneSyncDebug("forcing stalled turn closed (no durable progress)", {
      sessionId,
      stalledMs,
    });
    this.givenUp.set(sessionId, this.longSilent.has(sessionId) ? null : Date.now());
    this.closeTurn(sessionId, { attention: "error" });
  }

  private closeTurn(sessionId: string, outcome: Partial<Session> = {}): void {
    this.stopWatch(sessionId);
    this.core.applySessionUpdates([{ ...outcome, id: sessionId, ...NO_OPEN_TURN }]);
  }

  /** Something new may lead to another turn, or to the rest of this one. */
  private takeUpAgain(sessionId: string): void {
    this.givenUp.delete(sessionId);
    this.longSilent.delete(sessionId);
  }

  /** How long the turn has made no progress, or null if that is too short or its runner was heard lately. */
  private stalledMs(sessionId: string): number | null {
    const watch = this.turnStallWatch.get(sessionId);
    if (!watch) return null;
    const now = Date.now();
    const stalledMs = now - watch.sinceMs;
    const isSilent = now - watch.runnerHeardAt >= RUNNER_ACTIVITY_FRESH_MS;
    return isSilent && stalledMs >= STALLED_TURN_FORCE_CLOSE_MS ? stalledMs : null;
  }
}
