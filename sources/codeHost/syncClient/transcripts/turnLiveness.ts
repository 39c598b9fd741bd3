import { NO_OPEN_TURN } from "@zanvo/zoda/projection/turns/turnState";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import type { SyncClientCore } from "../clientCore";
import { logStandaloneSyncDebug } from "../syncDebug";

export const STALLED_TURN_FORCE_CLOSE_MS = 60_000;
export const RUNNER_ACTIVITY_FRESH_MS = 30_000;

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

/** Closes turns that only seem to run. It has no timer: loads and evictions ask it to look. */
export class TurnLiveness {
  private readonly turnStallWatch = new Map<string, StallWatch>();
  /** The sessions whose turn was closed for want of a sign of life. None has come since. */
  private readonly givenUp = new Set<string>();

  constructor(private readonly core: SyncClientCore) {}

  /** The turn has just made durable progress. */
  restartWatch(sessionId: string): void {
    this.turnStallWatch.set(sessionId, { sinceMs: Date.now(), runnerHeardAt: 0 });
  }

  ensureWatch(sessionId: string): void {
    if (!this.turnStallWatch.has(sessionId)) this.restartWatch(sessionId);
  }

  stopWatch(sessionId: string): void {
    this.turnStallWatch.delete(sessionId);
  }

  noteRunnerActivity(sessionId: string): void {
    this.takeUpAgain(sessionId);
    const watch = this.turnStallWatch.get(sessionId);
    if (watch) watch.runnerHeardAt = Date.now();
  }

  /** If so, neither a server that still calls the turn open nor its transcript opens it again. */
  hasGivenUp(sessionId: string): boolean {
    return this.givenUp.has(sessionId);
  }

  /** Something new may lead to another turn, or to the rest of this one. */
  takeUpAgain(sessionId: string): void {
    this.givenUp.delete(sessionId);
  }

  reset(): void {
    this.turnStallWatch.clear();
    this.givenUp.clear();
  }

  /** How long the turn has made no progress, or null if that is too short or its runner was heard lately. */
  stalledMs(sessionId: string): number | null {
    const watch = this.turnStallWatch.get(sessionId);
    if (!watch) return null;
    const now = Date.now();
    const stalledMs = now - watch.sinceMs;
    const isSilent = now - watch.runnerHeardAt >= RUNNER_ACTIVITY_FRESH_MS;
    return isSilent && stalledMs >= STALLED_TURN_FORCE_CLOSE_MS ? stalledMs : null;
  }

  maybeForceCloseOrphanedTurn(sessionId: string): void {
    const session = this.core.session(sessionId);
    if (!session || !hasOpenTurn(session)) return;
    if (!session.active) {
      logStandaloneSyncDebug("clearing inactive thinking session", { sessionId });
      this.closeTurn(sessionId);
      return;
    }
    const stalledMs = this.stalledMs(sessionId);
    if (stalledMs === null) return;
    logStandaloneSyncDebug("forcing stalled turn closed (no durable progress)", {
      sessionId,
      stalledMs,
    });
    this.givenUp.add(sessionId);
    this.closeTurn(sessionId, { attention: "error" });
  }

  closeTurn(sessionId: string, outcome: Partial<Session> = {}): void {
    this.stopWatch(sessionId);
    this.core.applySessionUpdates([{ ...outcome, id: sessionId, ...NO_OPEN_TURN }]);
    this.core.clearStreamingText(sessionId);
  }
}
