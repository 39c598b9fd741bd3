import { abortError, linkAbort, raceWithSignal, throwIfAborted } from "@zanvo/zoda/lib/abort";

export interface RequestDeadline {
  readonly timeoutMs: number;
  readonly timeoutMessage: string;
  readonly signal?: AbortSignal | undefined;
}

const SESSION_CLOSED = "The account session was closed.";

/** Rejects, and aborts the operation's own signal, when the time is up or `signal` aborts. */
export async function withWorkflowCreatorRequestDeadline<Result>(
  operation: (signal: AbortSignal) => Promise<Result>,
  { timeoutMs, timeoutMessage, signal }: RequestDeadline,
): Promise<Result> {
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) {
    throw new RangeError("Workflow Creator request timeout must be a positive finite duration.");
  }
  throwIfAborted(signal, SESSION_CLOSED);
  const inner = linkAbort([signal], {
    milliseconds: timeoutMs,
    reason: () => new Error(timeoutMessage),
  });
  const result = Promise.resolve().then(() => {
    throwIfAborted(inner.signal, SESSION_CLOSED);
    return operation(inner.signal);
  });
  try {
    return await raceWithSignal(result, inner.signal, SESSION_CLOSED);
  } finally {
    inner.release();
  }
}

export interface OpeningLimits {
  readonly signal?: AbortSignal | undefined;
  /** For each step of the opening; 10 seconds by default. */
  readonly requestTimeoutMs?: number | undefined;
}

export function runOpeningStep<Result>(
  step: (signal: AbortSignal) => Promise<Result>,
  { signal, requestTimeoutMs = 10_000 }: OpeningLimits,
): Promise<Result> {
  return withWorkflowCreatorRequestDeadline(step, {
    signal,
    timeoutMs: requestTimeoutMs,
    timeoutMessage: "Workflow Creator session opening timed out. Check your connection and retry.",
  });
}

export function openingCancelled(): Error {
  return abortError("Flow session opening was cancelled.");
}

export function throwIfOpeningCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw openingCancelled();
}
