/*
 * Receives what comes in over the update connection and hands it to the component that applies it.
 * Lasting updates are unwrapped and handled in the background, ephemeral events are dispatched on
 * the spot, and a reconnect starts a resync pass. The connection, the resync and the crash checks
 * are built from one set of components and stop together. Kinds that are not listed in the two
 * switches are ignored.
 */
import { asRecord, nullableString } from "@zanvo/zoda/lib/records";
import type { SyncClientCore } from "../clientCore";
import type { MessageQueue } from "../outgoing/messageQueue";
import type { SessionInventory } from "../sessions/sessionInventory";
import type { SessionPatches } from "../sessions/sessionPatches";
import type { TranscriptCache } from "../transcripts/transcriptCache";
import type { TranscriptLoader } from "../transcripts/transcriptLoader";
import type { TurnLiveness } from "../transcripts/turnLiveness";
import type { ActivityUpdates } from "./activityUpdates";
import { CrashChecks } from "./crashChecks";
import { RESYNC_FAILED, ReconnectResync } from "./reconnectResync";
import type { SessionNotifications } from "./sessionNotifications";
import { handleStreamUpdate } from "./streamUpdates";
import { UpdateConnection } from "./updateConnection";

interface RealtimeComponents {
  readonly core: SyncClientCore;
  readonly sessions: SessionInventory;
  readonly patches: SessionPatches;
  readonly cache: TranscriptCache;
  readonly loader: TranscriptLoader;
  readonly liveness: TurnLiveness;
  readonly queue: MessageQueue;
  readonly notifications: SessionNotifications;
  readonly activity: ActivityUpdates;
  forgetDeletedSession(sessionId: string): void;
}

/** Routes each realtime event to the component that it concerns. */
export class RealtimeSync {
  private readonly connection: UpdateConnection;
  private readonly resync: ReconnectResync;
  private readonly crashChecks: CrashChecks;

  constructor(private readonly components: RealtimeComponents) {
    const { core } = components;
    this.connection = new UpdateConnection(core, {
      onUpdate: (update) =>
        core.runInBackground("Failed to apply sync update.", () => this.handleUpdate(update)),
      onEphemeral: (event) => this.handleEphemeral(event),
      // Only a literal `true` counts as authoritative. A reconnect without details is treated as
      // one whose session activity cannot be relied on.
      onReconnect: (reconnect) =>
        core.runInBackground(RESYNC_FAILED, () =>
          this.resync.resyncAfterTransportReconnect(
            reconnect?.authoritativeSessionActivity === true,
          ),
        ),
    });
    // The connection and the resync refer to each other, so each reaches the other through a
    // callback that looks up the field when it runs. Neither may call back from within its
    // constructor.
    this.resync = new ReconnectResync(components, () => this.connection.watchOwner());
    this.crashChecks = new CrashChecks(components);
  }

  /**
   * May be called repeatedly, since a running check timer is kept. The checks start before the
   * connection is up and therefore do not depend on its success.
   */
  ensureUpdateTransport(): Promise<void> {
    this.crashChecks.start();
    return this.connection.ensureUpdateTransport();
  }

  /**
   * Stopping the checks also forgets which crashes were announced, so those notifications are no
   * longer withdrawn afterwards. A later `ensureUpdateTransport` starts the timer anew.
   */
  stopUpdateTransport(): void {
    this.connection.stopUpdateTransport();
    this.crashChecks.stop();
    this.resync.reset();
  }

  private async handleUpdate(update: unknown): Promise<void> {
    // `forgetDeletedSession` is taken out of its object and called on its own, so whoever supplies
    // it must not rely on `this`.
    const { sessions, patches, queue, forgetDeletedSession } = this.components;
    const body = asRecord(asRecord(update).body);
    const sessionId = nullableString(body.sid);
    // The promises are returned or awaited so that a failure reaches the background runner, which
    // reports it.
    switch (body.t) {
      case "new-message":
        return patches.handleNewMessageUpdate(body);
      case "new-session":
        return sessions.handleNewSessionUpdate(body);
      case "update-session":
        return patches.handleSessionPatchUpdate(body);
      case "message-queue":
        if (sessionId) await queue.reloadQueue(sessionId);
        return;
      case "delete-session":
        if (sessionId) forgetDeletedSession(sessionId);
    }
  }

  /**
   * The activity, machine, file and terminal handlers finish before this returns, so their events
   * apply in the order of arrival. Streamed text and notifications run as background work with
   * their own error messages.
   */
  private handleEphemeral(raw: unknown): void {
    const { core, activity, notifications } = this.components;
    const event = asRecord(raw);
    switch (event.type) {
      case "activity":
        activity.handleSessionActivityUpdate(event);
        break;
      case "machine-activity":
        activity.handleMachineActivityUpdate(event);
        break;
      case "fs":
        activity.handleFileSystemChangeUpdate(event);
        break;
      case "pty":
        activity.handlePtyEventUpdate(event);
        break;
      case "stream":
        core.runInBackground("Failed to apply stream update.", () =>
          handleStreamUpdate(core, event),
        );
        break;
      case "notification":
        core.runInBackground("Failed to apply notification update.", () =>
          notifications.handleNotificationUpdate(event),
        );
    }
  }
}
