/** Keeps the center fresh: on server changes, on reconnects, and with back-off after a failure. */
import {
  subscribeControlInvalidations,
  subscribeControlRealtimeConnection,
} from "@zanvo/zoda/realtime/controlInvalidation";
import { center } from "./centerState";
import { refreshActionableNotifications, replayQueuedAnswers } from "./refresh";

/**
 * The waits after successive failures. After the fourth retry has failed too, no timer is set and
 * the loop waits for a request from elsewhere.
 */
const RETRY_DELAYS_MS = [1000, 3000, 10_000, 30_000];

export interface RefreshLoop {
  /** Requests made while a pass is running fold into one more pass. */
  request(): void;
  stop(): void;
}

export function startRefreshLoop(): RefreshLoop {
  let stopped = false;
  let running = false;
  let pending = false;
  let replayPending = false;
  let failures = 0;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;

  function request(): void {
    // A new request takes the place of a waiting retry, so the two do not cause two passes.
    clearTimeout(retryTimer);
    pending = true;
    if (!running) void run();
  }

  async function run(): Promise<void> {
    running = true;
    while (pending && !stopped) {
      // Cleared before the work starts: a request that arrives during an await sets it again and
      // is served by one more turn. Five such requests still cost a single pass.
      pending = false;
      if (replayPending) {
        replayPending = false;
        await replayQueuedAnswers();
      }
      // The load status already tells the screens of a failure.
      if (!stopped) await refreshActionableNotifications().catch(() => undefined);
    }
    running = false;
    if (!stopped) scheduleRetry();
  }

  function scheduleRetry(): void {
    // The status is checked, not a rejection, because a listing whose sources all failed ends in
    // "error" without rejecting. A denied center is not retried.
    if (center.loadStatus !== "error") {
      failures = 0;
      return;
    }
    const delay = RETRY_DELAYS_MS[failures];
    if (delay === undefined) return;
    failures += 1;
    retryTimer = setTimeout(request, delay);
  }

  const subscriptions = [
    subscribeControlInvalidations(["notifications", "entities"], ({ topic, entityType }) => {
      if (topic !== "entities" || entityType === "workflow-vnext") request();
    }),
    subscribeControlRealtimeConnection((connected) => {
      if (!connected) return;
      // Must be set before `request`, which may start a pass at once and read the flag before
      // returning.
      replayPending = true;
      request();
    }),
  ];

  return {
    request,
    stop() {
      // A pass already under way is not aborted, but this flag keeps it from starting another turn
      // or a new timer.
      stopped = true;
      clearTimeout(retryTimer);
      for (const unsubscribe of subscriptions) unsubscribe();
    },
  };
}
