/** Retries for the time in which the desktop's local server and machine runtime are still starting. */
import { delay } from "@zanvo/zoda/lib/abort";
import {
  LOCAL_RUNTIME_STILL_STARTING,
  LOCAL_RUNTIME_TIMEOUT_ZODA,
  type LocalRuntimeFailure,
  parseLocalRuntimeFailure,
} from "./localRuntimeFailure";

export const LOCAL_RUNTIME_START_BUDGET_MS = 180_000;
export const LOCAL_RUNTIME_RETRY_DELAYS_MS: readonly number[] = [1000, 2000, 3000, 5000];
export const LOCAL_RUNTIME_STARTING_LABEL = "Starting the local runtime…";
export const DESKTOP_CELL_STARTUP_TIMEOUT_MS = 180_000;
export const DESKTOP_CELL_STARTUP_RETRY_DELAY_MS = 500;

interface RetryClock {
  readonly now?: () => number;
  readonly sleep?: (milliseconds: number) => Promise<void>;
}

export interface LocalRuntimeRetryOptions extends RetryClock {
  readonly budgetMs?: number;
  /** The last delay repeats. */
  readonly delaysMs?: readonly number[];
  /** Counts further errors as "still starting". */
  readonly isStarting?: (error: unknown) => boolean;
  /** The only way to stop early: `isStarting` may well accept an AbortError. */
  readonly isCancelled?: () => boolean;
  readonly onStarting?: (failure: LocalRuntimeFailure, attemptIndex: number) => void;
}

/**
 * Repeats the operation while it fails as "still starting". With the default delays and attempts
 * that fail at once, they begin after 0, 1, 3, 6, 11 seconds and then every 5, up to 176 and a
 * last one at 180. The budget does not interrupt an attempt that is already running.
 */
export async function runWithLocalRuntimeStartupRetry<Result>(
  operation: () => Promise<Result>,
  options: LocalRuntimeRetryOptions = {},
): Promise<Result> {
  const { now = Date.now, sleep = delay, isStarting, isCancelled, onStarting } = options;
  // A negative budget becomes 0, which still allows one attempt.
  const budgetMs = Math.max(0, options.budgetMs ?? LOCAL_RUNTIME_START_BUDGET_MS);
  const delaysMs = options.delaysMs?.length ? options.delaysMs : LOCAL_RUNTIME_RETRY_DELAYS_MS;
  const deadline = now() + budgetMs;
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await operation();
    } catch (error) {
      // The parsed failure goes first, so `isStarting` cannot turn a definite "failed" into
      // another retry.
      const failure =
        parseLocalRuntimeFailure(error) ??
        (isStarting?.(error) ? LOCAL_RUNTIME_STILL_STARTING : null);
      if (failure?.kind !== "starting" || isCancelled?.()) throw error;
      const remainingMs = deadline - now();
      if (remainingMs <= 0) throw startTimeoutError(budgetMs);
      onStarting?.(failure, attempt);
      const delayMs = delaysMs[Math.min(attempt, delaysMs.length - 1)] ?? 0;
      // Cut to the time that is left, so one more attempt is made at the deadline. With 4 seconds
      // left, a delay of 5 seconds becomes 4.
      await sleep(Math.min(delayMs, remainingMs));
    }
  }
}

/**
 * The code at the end lets `parseLocalRuntimeFailure` read this error as "failed", so an outer
 * retry of the same kind does not start over on it.
 */
function startTimeoutError(budgetMs: number): Error {
  const seconds = Math.round(budgetMs / 1000);
  return new Error(
    `The local machine runtime has not become ready after ${seconds} seconds. [${LOCAL_RUNTIME_TIMEOUT_ZODA}]`,
  );
}

export interface DesktopCellRetryOptions extends RetryClock {
  readonly enabled: boolean;
  readonly isRetryable: (error: unknown) => boolean;
  readonly timeoutMs?: number;
  readonly retryDelayMs?: number;
  readonly onRetry?: (error: unknown) => void;
}

/** Throws the last failure itself when the time runs out. */
export async function runWithDesktopCellStartupRetry<Result>(
  operation: () => Promise<Result>,
  options: DesktopCellRetryOptions,
): Promise<Result> {
  const { enabled, isRetryable, onRetry, now = Date.now, sleep = delay } = options;
  // When disabled, the operation runs once and its error passes through untouched.
  if (!enabled) return operation();
  const deadline = now() + Math.max(0, options.timeoutMs ?? DESKTOP_CELL_STARTUP_TIMEOUT_MS);
  // At least one millisecond, so a delay of 0 does not turn the loop into retries without a pause.
  const delayMs = Math.max(1, options.retryDelayMs ?? DESKTOP_CELL_STARTUP_RETRY_DELAY_MS);
  for (;;) {
    try {
      return await operation();
    } catch (error) {
      const remainingMs = deadline - now();
      // There is no separate cancel check here: to stop early, `isRetryable` must return false for
      // the error.
      if (!isRetryable(error) || remainingMs <= 0) throw error;
      onRetry?.(error);
      await sleep(Math.min(delayMs, remainingMs));
    }
  }
}
