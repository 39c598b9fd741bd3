import { quietly } from "@zanvo/zoda/lib/quietly";
import type { Session } from "@zanvo/zoda/records/session";
import type { SessionNotification } from "@zanvo/zoda/records/sessionNotification";
import type { SyncClientCore } from "../clientCore";
import type { SessionInventory } from "../sessions/sessionInventory";
import type { TurnLiveness } from "../transcripts/turnLiveness";
import type { SessionNotifications } from "./sessionNotifications";

const CHECK_MS = 10_000;

interface CheckedComponents {
  readonly core: SyncClientCore;
  readonly liveness: TurnLiveness;
  readonly sessions: SessionInventory;
  readonly notifications: SessionNotifications;
}

/** An agent that crashes sends no event. This looks after silent turns, and tells the user of a crash. */
export class CrashChecks {
  private timer: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly components: CheckedComponents) {}

  start(): void {
    this.timer ??= setInterval(() => this.checkAll(), CHECK_MS);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private checkAll(): void {
    const { core, liveness } = this.components;
    // After a change of the account, a read would start the client for the next one.
    if (!core.encryption) return;
    for (const session of core.state.sessions.values()) {
      liveness.watchTurn(session);
      if (liveness.isInDoubt(session.id)) quietly(() => this.check(session.id));
    }
  }

  /** Reading the session ends its turn, unless the agent has given a sign of life. */
  private async check(sessionId: string): Promise<void> {
    const { liveness, notifications, sessions } = this.components;
    const session = await sessions.refreshSession(sessionId);
    if (!session || !liveness.hasCrashed(sessionId)) return;
    liveness.noteTold(sessionId);
    notifications.recordOrDeliverSessionNotifications(sessionId, [crashOf(session)], true);
  }
}

/** The same for each window that notices the crash. */
function crashOf({ id, activeAt, lastMessageAt }: Session): SessionNotification {
  return {
    id: `crash:${id}:${Math.max(activeAt, lastMessageAt ?? 0)}`,
    seq: 0,
    category: "session.failed",
    title: "Task failed",
    body: "The agent stopped responding.",
  };
}
