import type { IRetryPolicy } from "@microsoft/signalr";

/** The delay before retrying the initial connection. `attempt` counts from 0. */
export function initialRetryDelayMs(attempt: number, random: () => number = Math.random): number {
  return backOffMs(attempt, { first: 1000, longest: 30_000 }, random);
}

/** A connection that is lost again within this time counts as one more failed attempt. */
const SHORT_CONNECTION_MS = 10_000;

/** The delays between attempts to restore a lost connection. It never gives up. */
export class InfiniteJitterRetryPolicy implements IRetryPolicy {
  private retriedAt = Number.NEGATIVE_INFINITY;
  private shortConnections = 0;

  /**
   * SignalR counts from 0 after every handshake. Behind a proxy that lets the handshake through and then
   * cuts the connection, that alone would reconnect, and refetch everything, without a pause.
   */
  nextRetryDelayInMilliseconds({ previousRetryCount }: { previousRetryCount: number }): number {
    if (previousRetryCount === 0) {
      const isShort = Date.now() - this.retriedAt < SHORT_CONNECTION_MS;
      this.shortConnections = isShort ? this.shortConnections + 1 : 0;
    }
    const retries = previousRetryCount + this.shortConnections;
    const delay = retries && backOffMs(retries - 1, { first: 500, longest: 10_000 }, Math.random);
    this.retriedAt = Date.now() + delay;
    return delay;
  }
}

/** Exponential back-off with ±25% jitter, so that clients do not all reconnect at once. */
function backOffMs(
  attempt: number,
  wait: { readonly first: number; readonly longest: number },
  random: () => number,
): number {
  const base = Math.min(wait.longest, wait.first * 2 ** Math.min(attempt, 5));
  return Math.min(wait.longest, Math.floor(base * (0.75 + 0.5 * random())));
}
