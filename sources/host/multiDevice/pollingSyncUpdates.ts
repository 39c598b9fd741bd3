import { createListeners } from "@zanvo/zoda/lib/store";
import type {
  SyncUpdateTransport,
  SyncUpdateTransportFactory,
} from "@zanvo/zoda/realtime/syncUpdateTransport";
import {
  getBackgroundTaskSnapshot,
  refreshBackgroundTasks,
} from "@zanvo/zoda/sync/backgroundTasks";

interface PollingIntervals {
  /** The interval while a background task is running. */
  readonly intervalMs?: number | undefined;
  readonly idleIntervalMs?: number | undefined;
}

/** Sync updates for a tunnel without a realtime connection: the sync client polls instead. */
export function createStandalonePollingSyncUpdates(
  intervals: PollingIntervals = {},
): SyncUpdateTransportFactory {
  return { create: () => new StandalonePollingSyncUpdateTransport(intervals) };
}

/**
 * Reports every poll as a reconnect, which makes the sync client refetch what it may have missed.
 */
export class StandalonePollingSyncUpdateTransport implements SyncUpdateTransport {
  private readonly updates = createListeners<[unknown]>();
  private readonly reconnects = createListeners<[]>();
  /** Identifies the current polling loop; null when stopped. */
  private run: { timer?: ReturnType<typeof setTimeout> } | null = null;

  readonly onUpdate = this.updates.subscribe;
  readonly onReconnect = this.reconnects.subscribe;

  constructor(private readonly intervals: PollingIntervals = {}) {}

  start(): void {
    if (this.run) return;
    this.run = {};
    void this.poll(this.run);
  }

  stop(): void {
    clearTimeout(this.run?.timer);
    this.run = null;
  }

  private async poll(run: NonNullable<typeof this.run>): Promise<void> {
    this.reconnects.emit();
    await refreshBackgroundTasks();
    if (this.run !== run) return;
    const { intervalMs = 2000, idleIntervalMs = 10_000 } = this.intervals;
    const isBusy = getBackgroundTaskSnapshot().activeCount > 0;
    run.timer = setTimeout(() => void this.poll(run), isBusy ? intervalMs : idleIntervalMs);
  }
}
