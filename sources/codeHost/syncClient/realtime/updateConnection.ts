/*
 * Connects the client to its source of realtime updates and takes that connection down again.
 * Overlapping callers share one attempt, and a stop detaches the listeners at once and raises a
 * counter that outdates every ownership test taken before. Those tests guard both the forwarded
 * events and the steps of an attempt that follow a wait.
 */
import type { SyncReconnect, SyncUpdateTransport } from "@zanvo/zoda/realtime/syncUpdateTransport";
import type { SyncClientCore } from "../clientCore";

export interface UpdateHandlers {
  onUpdate(update: unknown): void;
  onEphemeral(event: unknown): void;
  onReconnect(reconnect?: SyncReconnect): void;
}

/** Owns the client's one update transport, and passes its events on only for the account it serves. */
export class UpdateConnection {
  private updateTransport: SyncUpdateTransport | null = null;
  private updateUnsubscribers: ((() => void) | undefined)[] = [];
  private connecting: Promise<void> | null = null;
  private stops = 0;

  constructor(
    private readonly core: SyncClientCore,
    private readonly handlers: UpdateHandlers,
  ) {}

  /** Never rejects; after a failure the next call tries again. */
  async ensureUpdateTransport(): Promise<void> {
    // The transport is set before it is connected, so a pending attempt must still be awaited.
    if (this.updateTransport && !this.connecting) return;
    this.connecting ??= this.connect();
    const { connecting } = this;
    await connecting;
    // A stop during the wait may have made room for a newer attempt, which must not be cleared
    // here.
    if (this.connecting === connecting) this.connecting = null;
  }

  stopUpdateTransport(): void {
    // The fields are emptied before any listener is removed, so code that runs during removal
    // already finds the connection stopped.
    const { updateTransport, updateUnsubscribers } = this;
    this.stops += 1;
    this.connecting = null;
    this.updateTransport = null;
    this.updateUnsubscribers = [];
    for (const unsubscribe of updateUnsubscribers) {
      try {
        unsubscribe?.();
      } catch (error) {
        this.core.reportError("Failed to remove sync update listener.", error);
      }
    }
    if (updateTransport) void this.close(updateTransport);
  }

  /** Returns a test that fails once the account has changed or the client has stopped. */
  watchOwner(): () => boolean {
    // Copies the count: a test taken at 0 fails for good once a stop makes it 1.
    const { core, stops } = this;
    const context = core.captureReadContext();
    return () => stops === this.stops && core.isCurrentReadContext(context);
  }

  private async connect(): Promise<void> {
    const { updateTransport: factory, getAccessToken, getServerUrl, fetchImpl } = this.core.deps;
    const isCurrent = this.watchOwner();
    try {
      const transport = await factory?.create({ getAccessToken, getServerUrl, fetchImpl });
      if (!transport) return;
      if (isCurrent()) {
        // Listening begins before the start, so events sent while connecting are not missed.
        this.attach(transport, isCurrent);
        await transport.start?.();
        await transport.waitUntilConnected?.();
      }
      // A stop during creation could not reach this transport, since it was not attached yet. One
      // stopped while connecting is stopped a second time.
      if (!isCurrent()) await this.close(transport);
    } catch (error) {
      // The fields may belong to a newer attempt by now, and stopping here would tear that one
      // down.
      if (!isCurrent()) return;
      this.stopUpdateTransport();
      this.core.reportError("Failed to start sync update transport.", error);
    }
  }

  private attach(transport: SyncUpdateTransport, isCurrent: () => boolean): void {
    const { handlers, updateUnsubscribers: removers } = this;
    const whenCurrent =
      <Value>(handle: (value: Value) => void) =>
      (value: Value): void => {
        if (isCurrent()) handle(value);
      };
    this.updateTransport = transport;
    // The handlers are passed without their object, so they must not depend on `this`.
    removers.push(transport.onUpdate(whenCurrent(handlers.onUpdate)));
    removers.push(transport.onEphemeral?.(whenCurrent(handlers.onEphemeral)));
    removers.push(transport.onReconnect?.(whenCurrent(handlers.onReconnect)));
  }

  private async close(transport: SyncUpdateTransport): Promise<void> {
    try {
      await transport.stop?.();
    } catch (error) {
      this.core.reportError("Failed to stop sync update transport.", error);
    }
  }
}
