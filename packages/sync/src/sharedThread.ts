/** Keeps long work from blocking the thread that also draws the screen and handles touches. */
import { createSerialQueue } from "@zanvo/zoda/lib/concurrency";

/** Leaves some of each frame, which lasts 16 ms, to everything else. */
const TURN_MS = 12;

const enqueue = createSerialQueue();
/** Null when the event loop has run since. */
let turnStartedAt: number | null = null;

/**
 * Await this before each piece of work. It waits for the event loop to run once all callers together
 * have kept the thread for a turn, and costs next to nothing before that.
 */
export function shareThread(): Promise<void> {
  return enqueue(() => {
    if (turnStartedAt === null) startTurn();
    else if (performance.now() - turnStartedAt >= TURN_MS) return nextTask().then(startTurn);
    return undefined;
  });
}

function startTurn(): void {
  turnStartedAt = performance.now();
  // Fires in time only if the event loop runs, as it does between asynchronous pieces of work.
  setTimeout(() => {
    turnStartedAt = null;
  }, TURN_MS);
}

/** Browsers let a timer of a hidden page wait for a second or more, but no message. */
function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    if (typeof MessageChannel === "undefined") {
      setTimeout(resolve, 0);
      return;
    }
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
