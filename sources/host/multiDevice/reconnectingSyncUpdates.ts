/*
 * Keeps one set of update listeners alive while the tunnel connection beneath them is replaced.
 * `start` watches for connection changes, and each change runs `rebind`, which stops the inner
 * transport, creates one from the current tunnel and forwards its events to the outer listeners.
 * `rebind` and `stop` share a generation number, which tells a rebind that is still awaiting
 * something that it is out of date. A bind that completes while still current emits a reconnect,
 * the first one included.
 */
import { quietly } from "@zanvo/zoda/lib/quietly";
import { createListeners } from "@zanvo/zoda/lib/store";
import type {
  SyncUpdateTransport,
  SyncUpdateTransportDependencies,
} from "@zanvo/zoda/realtime/syncUpdateTransport";
import type { TunnelTransport } from "./tunnelTransport";

export interface ReconnectingUpdatesOptions {
  /** Returns the current connection's transport, if there is one. */
  readonly getTransport: () => TunnelTransport | null;
  /** Notifies the listener whenever the connection changes. */
  readonly subscribe: (listener: () => void) => () => void;
  readonly dependencies: SyncUpdateTransportDependencies;
  readonly report: (message: string, error: unknown) => void;
}

/**
 * Forwards the updates of whichever tunnel connection is current. It cannot be restarted once
 * stopped.
 */
export class ReconnectingTunnelPollingUpdateTransport implements SyncUpdateTransport {
  private readonly updates = createListeners<[unknown]>();
  private readonly ephemeralEvents = createListeners<[unknown]>();
  private readonly reconnects = createListeners<[]>();
  private inner: {
    readonly transport: SyncUpdateTransport;
    readonly forwarding: readonly ((() => void) | undefined)[];
  } | null = null;
  /** Lets a rebind detect that a later one has superseded it. */
  private generation = 0;
  private started = false;
  private stopped = false;
  private stopWatching: (() => void) | undefined;

  readonly onUpdate = this.updates.subscribe;
  readonly onEphemeral = this.ephemeralEvents.subscribe;
  readonly onReconnect = this.reconnects.subscribe;

  constructor(private readonly options: ReconnectingUpdatesOptions) {}

  async start(): Promise<void> {
    // `stop` leaves `started` set, so a later `start` returns here.
    if (this.started) return;
    this.started = true;
    this.stopped = false;
    this.stopWatching = this.options.subscribe(() => void this.rebind());
    await this.rebind();
  }

  stop(): void {
    this.stopped = true;
    // A rebind that is still awaiting its transport now finds itself out of date and stops that
    // transport instead of installing it.
    this.generation += 1;
    this.stopWatching?.();
    this.stopInner();
  }

  private async rebind(): Promise<void> {
    this.generation += 1;
    const { generation } = this;
    const isCurrent = (): boolean => !this.stopped && this.generation === generation;
    this.stopInner();
    const tunnel = this.options.getTransport();
    if (this.stopped || !tunnel) return;
    try {
      const transport = await tunnel.syncUpdates.create(this.options.dependencies);
      if (!transport) return;
      // The connection can change while `create` is pending. This transport was not yet stored in
      // `inner`, so `stopInner` could not have reached it.
      if (!isCurrent()) {
        quietly(() => transport.stop?.());
        return;
      }
      // Stored before `start` is awaited, so that a change or a `stop` during the start-up can
      // still stop this transport.
      this.inner = { transport, forwarding: this.forward(transport) };
      await transport.start?.();
      if (isCurrent()) this.reconnects.emit();
    } catch (error) {
      if (isCurrent()) {
        this.options.report("Tunnel sync transport could not restart after reconnect.", error);
      }
    }
  }

  private forward(transport: SyncUpdateTransport): ((() => void) | undefined)[] {
    return [
      transport.onUpdate((update) => this.updates.emit(update)),
      transport.onEphemeral?.((event) => this.ephemeralEvents.emit(event)),
      transport.onReconnect?.(() => this.reconnects.emit()),
    ];
  }

  private stopInner(): void {
    const { inner } = this;
    this.inner = null;
    if (!inner) return;
    // Forwarding ends before the transport stops, so nothing it emits while stopping reaches the
    // outer listeners.
    for (const stopForwarding of inner.forwarding) stopForwarding?.();
    quietly(() => inner.transport.stop?.());
  }
}
