import { useLatest } from "@zanvo/zoda/lib/useLatest";
import {
  type ControlInvalidationEvent,
  subscribeControlInvalidations,
} from "@zanvo/zoda/realtime/controlInvalidation";
import { useEffect } from "react";

export interface RealtimeRefreshOptions {
  /** Also refreshes whenever the subscription is made. On by default. */
  readonly immediate?: boolean;
  /** With 0, the default, the events of one microtask turn cause one refresh. */
  readonly debounceMs?: number;
  readonly matches?: (event: ControlInvalidationEvent) => boolean;
  /** A change renews the subscription. */
  readonly refreshKey?: unknown;
}

/** Calls `refresh` on control invalidations. Events during a refresh cause exactly one more after it. */
export function useRealtimeRefresh(
  refresh: () => Promise<unknown>,
  topics: readonly string[],
  { immediate = true, debounceMs = 0, matches, refreshKey }: RealtimeRefreshOptions = {},
): void {
  const latest = useLatest({ refresh, matches });
  const topicsKey = topics.join("|");

  // biome-ignore lint/correctness/useExhaustiveDependencies: `refreshKey` exists to renew the subscription
  useEffect(() => {
    const runner = createRefreshRunner(() => latest.current.refresh(), debounceMs);
    const unsubscribe = subscribeControlInvalidations(topicsKey.split("|"), (event) => {
      if (latest.current.matches?.(event) ?? true) runner.schedule();
    });
    if (immediate) void runner.run();
    return () => {
      runner.end();
      unsubscribe();
    };
  }, [topicsKey, immediate, debounceMs, refreshKey, latest]);
}

function createRefreshRunner(refresh: () => Promise<unknown>, debounceMs: number) {
  let ended = false;
  let running = false;
  let wanted = false;
  let microtaskQueued = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function run(): Promise<void> {
    wanted = true;
    if (running) return;
    running = true;
    while (wanted && !ended) {
      wanted = false;
      try {
        await refresh();
      } catch {
        // A refresh reports its own failures, and the next event retries it.
      }
    }
    running = false;
  }

  function schedule(): void {
    if (debounceMs > 0) {
      clearTimeout(timer);
      timer = setTimeout(run, debounceMs);
    } else if (!microtaskQueued) {
      microtaskQueued = true;
      queueMicrotask(() => {
        microtaskQueued = false;
        void run();
      });
    }
  }

  function end(): void {
    ended = true;
    clearTimeout(timer);
  }

  return { run, schedule, end };
}
