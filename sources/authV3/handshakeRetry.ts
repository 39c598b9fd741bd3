/*
 * Repeats an asynchronous attempt while it fails with one of two known messages. The list of
 * delays sets both the waits and the number of retries. An abort signal is checked before each
 * attempt and is passed to the wait between attempts.
 */
import { delay, throwIfAborted } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";

/**
 * Two entries mean at most three attempts, with two seconds of waiting in total.
 */
export const HANDSHAKE_RETRY_DELAYS_MS: readonly number[] = [500, 1500];

export const STARTUP_CANCELLED = "WebRTC startup was cancelled.";
export const HANDSHAKE_TIMED_OUT = "Timed out waiting for the daemon protected-channel handshake.";
export const MACHINE_OFFLINE =
  "The paired machine is offline or could not complete WebRTC rendezvous.";

export interface HandshakeRetryOptions {
  readonly delaysMs?: readonly number[];
  readonly sleep?: (milliseconds: number, signal?: AbortSignal) => Promise<void>;
  readonly signal?: AbortSignal | undefined;
  /** `retry` counts from 1. */
  readonly onRetry?: (retry: number, error: unknown) => void;
}

/** Retries after a timeout, which is common when the machine is just waking up. */
export async function withHandshakeRetry<Result>(
  attempt: (index: number) => Promise<Result>,
  {
    delaysMs = HANDSHAKE_RETRY_DELAYS_MS,
    sleep = pause,
    signal,
    onRetry,
  }: HandshakeRetryOptions = {},
): Promise<Result> {
  // The loop has no end condition: it is left only by the return or by a throw.
  for (let index = 0; ; index += 1) {
    throwIfAborted(signal, STARTUP_CANCELLED);
    try {
      return await attempt(index);
    } catch (error) {
      const delayMs = delaysMs[index];
      // After the third attempt delaysMs[2] is undefined, so the last error is thrown. If the
      // signal was aborted during the attempt, the attempt's own error is thrown, not the abort
      // reason.
      if (signal?.aborted || delayMs === undefined || !isRetryableHandshakeError(error))
        throw error;
      onRetry?.(index + 1, error);
      await sleep(delayMs, signal);
    }
  }
}

export function isRetryableHandshakeError(error: unknown): boolean {
  const message = messageOf(error);
  // The final full stop is dropped before the search, so the text is also found inside a longer
  // message that continues after it.
  return [HANDSHAKE_TIMED_OUT, MACHINE_OFFLINE].some((timeout) =>
    message.includes(timeout.slice(0, -1)),
  );
}

/** Rejects with the signal's reason when aborted. */
export function pause(milliseconds: number, signal?: AbortSignal): Promise<void> {
  return delay(milliseconds, signal, STARTUP_CANCELLED);
}
