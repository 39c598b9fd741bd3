import type { IRetryPolicy } from "@microsoft/signalr";

/** The delay before retrying the initial connection. `attempt` counts from 0. */
export function initialRetryDelayMs(attempt: number, random: () => number = Math.random): number {
  return backOffMs(attempt, { first: 1000, longest: 30_000 }, random);
}

/** The delays between attempts to restore a lost connection. It never gives up. */
export class InfiniteJitterRetryPolicy implements IRetryPolicy {
  nextRetryDelayInMilliseconds({ previousRetryCount }: { previousRetryCount: number }): number {
    if (previousRetryCount === 0) return 0;
    return backOffMs(previousRetryCount - 1, { first: 500, longest: 10_000 }, Math.random);
  }
}

/** A connection that is lost again within this time counts as one more failed attempt. */
const SHORT_CONNECTION_MS = 10_000;

/**
 * SignalR counts from 0 after every handshake. Behind a proxy that lets the handshake through and then
 * cuts the connection, that alone would reconnect, and refetch everything, without a pause.
 */
export class HubRetryPolicy extends InfiniteJitterRetryPolicy {
  private retriedAt = Number.NEGATIVE_INFINITY;
  private shortConnections = 0;

  override nextRetryDelayInMilliseconds({
    previousRetryCount,
  }: {
    previousRetryCount: number;
  }): number {
    if (previousRetryCount === 0) {
      const isShort = Date.now() - this.retriedAt < SHORT_CONNECTION_MS;
      this.shortConnections = isShort ? this.shortConnections + 1 : 0;
    }
    const delay = super.nextRetryDelayInMilliseconds({
      previousRetryCount: previousRetryCount + this.shortConnections,
    });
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
