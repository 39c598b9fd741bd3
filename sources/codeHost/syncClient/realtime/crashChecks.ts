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
  /** What the user was told, by session. */
  private readonly told = new Map<string, SessionNotification>();

  constructor(private readonly components: CheckedComponents) {}

  start(): void {
    this.timer ??= setInterval(() => this.checkAll(), CHECK_MS);
  }

  stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
    this.told.clear();
  }

  private checkAll(): void {
    const { core, liveness } = this.components;
    // After a change of the account, a read would start the client for the next one.
    if (!core.encryption) return;
    for (const [sessionId, crash] of this.told) {
      if (!liveness.hasGivenUp(sessionId)) this.withdraw(sessionId, crash);
    }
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
    const crash = crashOf(session);
    this.told.set(sessionId, crash);
    notifications.recordOrDeliverSessionNotifications(sessionId, [crash], true);
  }

  /** The agent goes on: its computer had only been asleep, or out of reach of the server. */
  private withdraw(sessionId: string, crash: SessionNotification): void {
    const { core } = this.components;
    this.told.delete(sessionId);
    core.runInBackground("Failed to dismiss the notification of a crash.", () =>
      core.deps.dismissSessionNotification?.(sessionId, crash),
    );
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
