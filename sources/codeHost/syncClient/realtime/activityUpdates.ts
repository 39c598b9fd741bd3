/*
 * Applies events about running sessions, machines, files and terminals. A session event becomes a
 * patch: if it merely confirms the known state it waits in a map for a shared timer, otherwise it
 * is written at once and may set off a transcript reload. Machine events are limited by the time
 * of their last write instead, so repeats in between are dropped rather than held. File and
 * terminal events are normalized and passed to their handlers without touching the store.
 */
import { nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { timestampOr } from "@zanvo/zoda/lib/time";
import { NO_OPEN_TURN } from "@zanvo/zoda/projection/turns/turnState";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session, SessionRow } from "@zanvo/zoda/records/session";
import type { SyncClientCore } from "../clientCore";
import type { TranscriptCache } from "../transcripts/transcriptCache";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import type { TurnLiveness } from "../transcripts/turnLiveness";
import {
  emitStandaloneSyncFileSystemChange,
  emitStandaloneSyncPtyEvent,
  normalizeFileSystemChange,
  normalizePtyEvent,
} from "./standaloneSyncEvents";

export const ACTIVITY_HEARTBEAT_PUBLISH_INTERVAL_MS = 8000;

/** Applies the events that say what is running now, without waking the store for every heartbeat. */
export class ActivityUpdates {
  /**
   * Holds at most one patch for each session, the latest. It is emptied together with the timer.
   */
  private readonly pendingSessionHeartbeats = new Map<string, SessionRow>();
  private readonly machineHeartbeatPublishedAt = new Map<string, number>();
  private sessionHeartbeatTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly core: SyncClientCore,
    private readonly cache: TranscriptCache,
    private readonly loader: TranscriptLoader,
    private readonly liveness: TurnLiveness,
  ) {}

  /**
   * Events for an unknown session, or without a boolean `active`, are ignored. The order matters:
   * the state is written first, then the undelivered messages are refreshed, and the reload comes
   * last because it may take long or fail.
   */
  handleSessionActivityUpdate(event: UnknownRecord): void {
    const { core, cache, loader } = this;
    const { active } = event;
    const session = core.session(nullableString(event.id) ?? "");
    if (!session || typeof active !== "boolean") return;
    const { id } = session;
    const patch = activityPatch(session, active, event, cache.isLoaded(id));
    if (active) this.liveness.noteRunnerActivity(id);

    if (active && isAttached(session) && agreesOnTurn(session, patch)) {
      this.holdHeartbeat(patch);
      cache.refreshUndelivered(id);
      return;
    }
    // A heartbeat held from before this event is older than the patch below and would overwrite it
    // at the next flush.
    this.pendingSessionHeartbeats.delete(id);
    core.applySessionUpdates([{ ...patch, runnerAttached: active }]);
    cache.refreshUndelivered(id);

    if (!cache.isLoaded(id)) return;
    if (!active) {
      core.runInBackground("Failed to reload messages after the session went offline.", () =>
        loader.loadMessages(id, { force: true }),
      );
    } else if (session.thinking && !patch.thinking) {
      // Reached only when the runner goes from thinking to not thinking. The turn's last rows may
      // not have arrived yet, so they are fetched.
      loader.reloadInBackground(id, "activity reconciliation failed");
    }
  }

  /**
   * The session may have changed while its heartbeat waited, so each patch is checked again
   * against the current state. One that has gone offline or disappeared is skipped.
   */
  flushSessionHeartbeats(): void {
    const { core } = this;
    const patches = [...this.pendingSessionHeartbeats.values()].flatMap((patch) => {
      const session = core.session(patch.id);
      if (!session?.active) return [];
      const { id, activeAt, updatedAt } = patch;
      // If a turn began after an idle heartbeat was held, the full patch would set `thinking` back
      // to false. Only the times are still true, so only they are written.
      return [agreesOnTurn(session, patch) ? patch : { id, activeAt, updatedAt }];
    });
    // The patches are already copied out of the map. Clearing the timer as well lets the next
    // heartbeat start a fresh interval.
    this.dropHeartbeats();
    core.applySessionUpdates(patches);
  }

  handleMachineActivityUpdate(event: UnknownRecord): void {
    const { active } = event;
    const machine = this.core.state.machines.get(nullableString(event.id) ?? "");
    if (!machine || typeof active !== "boolean") return;
    const { id } = machine;
    const now = Date.now();
    // A machine without a recorded write counts from 0, so its first event passes. After that, an
    // unchanged state is dropped at 7999 ms and written at 8000 ms.
    const sinceLastWrite = now - (this.machineHeartbeatPublishedAt.get(id) ?? 0);
    if (machine.active === active && sinceLastWrite < ACTIVITY_HEARTBEAT_PUBLISH_INTERVAL_MS)
      return;

    this.machineHeartbeatPublishedAt.set(id, now);
    const activeAt = timestampOr(event.activeAt, now);
    this.core.state.applyMachines([{ id, active, activeAt, updatedAt: activeAt }]);
  }

  handleFileSystemChangeUpdate(event: UnknownRecord): void {
    const change = normalizeFileSystemChange(event);
    if (!change) return;
    emitStandaloneSyncFileSystemChange(change, (error) =>
      this.core.reportError("Failed to apply filesystem change update.", error),
    );
  }

  handlePtyEventUpdate(event: UnknownRecord): void {
    const ptyEvent = normalizePtyEvent(event);
    if (!ptyEvent) return;
    emitStandaloneSyncPtyEvent(ptyEvent, (error) =>
      this.core.reportError("Failed to apply PTY event update.", error),
    );
  }

  reset(): void {
    this.dropHeartbeats();
    this.machineHeartbeatPublishedAt.clear();
  }

  private holdHeartbeat(patch: SessionRow): void {
    this.pendingSessionHeartbeats.set(patch.id, patch);
    // `??=` keeps the first deadline. With heartbeats at 0, 5 and 10 seconds, the one from second
    // 5 is written at second 8; restarting the timer each time could put the write off forever.
    this.sessionHeartbeatTimer ??= setTimeout(
      () => this.flushSessionHeartbeats(),
      ACTIVITY_HEARTBEAT_PUBLISH_INTERVAL_MS,
    );
  }

  private dropHeartbeats(): void {
    clearTimeout(this.sessionHeartbeatTimer);
    this.sessionHeartbeatTimer = undefined;
    this.pendingSessionHeartbeats.clear();
  }
}

/**
 * A runner that merely stops thinking may be waiting for the user, so a loaded transcript decides whether
 * the turn has ended. Without one, nothing else would ever end it.
 */
function activityPatch(
  session: Session,
  active: boolean,
  event: UnknownRecord,
  hasTranscript: boolean,
): SessionRow {
  const at = timestampOr(event.activeAt, Date.now());
  const times = { id: session.id, active, activeAt: at, updatedAt: at };
  if (!active) return { ...times, ...NO_OPEN_TURN, presence: 0 };

  const thinking = event.thinking === true;
  // Only the step out of `thinking` closes the turn here. A session that was already idle falls
  // through and keeps its turn fields.
  if (session.thinking && !thinking && !hasTranscript)
    return { ...times, ...NO_OPEN_TURN, presence: "online" };
  // With `thinking` false, the turn fields are carried over: a turn in flight since 1000 stays in
  // flight since 1000. Sessions without those fields fall back to their thinking state and time.
  return {
    ...times,
    presence: "online",
    thinking,
    thinkingAt: thinking ? at : 0,
    turnInFlight: thinking || (session.turnInFlight ?? session.thinking),
    turnInFlightAt: thinking ? at : (session.turnInFlightAt ?? session.thinkingAt),
    activeTurnModel: session.activeTurnModel ?? null,
    // The failure was that of an earlier turn, or this one was given up while its runner was out of reach.
    ...(thinking && !hasOpenTurn(session) && session.attention === "error" && { attention: null }),
  };
}

function isAttached(session: Session): boolean {
  return session.active && session.runnerAttached === true && session.presence === "online";
}

/**
 * Compares only what describes the turn, with missing values read as false or null. Times are left
 * out, since they differ with nearly every heartbeat and none would then be held.
 */
function agreesOnTurn(session: Session, patch: SessionRow): boolean {
  return (
    session.thinking === patch.thinking &&
    (session.turnInFlight ?? false) === patch.turnInFlight &&
    (session.activeTurnModel ?? null) === patch.activeTurnModel
  );
}
