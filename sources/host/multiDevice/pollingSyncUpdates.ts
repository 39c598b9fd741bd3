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
  /** While a background task runs. */
  readonly intervalMs?: number | undefined;
  readonly idleIntervalMs?: number | undefined;
}

/** For a tunnel without a realtime connection: the sync client is made to look again and again. */
export function createStandalonePollingSyncUpdates(
  intervals: PollingIntervals = {},
): SyncUpdateTransportFactory {
  return { create: () => new StandalonePollingSyncUpdateTransport(intervals) };
}

/** Calls every poll a reconnect, after which the sync client reads anew what it may have missed. */
export class StandalonePollingSyncUpdateTransport implements SyncUpdateTransport {
  private readonly updates = createListeners<[unknown]>();
  private readonly reconnects = createListeners<[]>();
  /** Stands for the run since the latest start; null when stopped. */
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
