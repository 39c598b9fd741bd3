/** What a cancelled operation fails with: callers recognise it by the name "AbortError" alone. */
export function abortError(message = "The operation was cancelled."): Error {
  const error = new Error(message);
  error.name = "AbortError";
  return error;
}

export function isAbortError(error: unknown): boolean {
  return error instanceof Error
    ? error.name === "AbortError"
    : typeof error === "object" && error !== null && Reflect.get(error, "name") === "AbortError";
}

/** The signal's own reason when it is an error, else an error named "AbortError". */
export function abortReason(signal: AbortSignal, message?: string): Error {
  return signal.reason instanceof Error ? signal.reason : abortError(message);
}

export function throwIfAborted(signal: AbortSignal | null | undefined, message?: string): void {
  if (signal?.aborted) throw abortReason(signal, message);
}

/** Calls `listener` once when the signal aborts, at once if it already has. Returns the way to stop listening. */
export function onAbort(signal: AbortSignal | null | undefined, listener: () => void): () => void {
  if (!signal) return () => undefined;
  if (signal.aborted) {
    listener();
    return () => undefined;
  }
  signal.addEventListener("abort", listener, { once: true });
  return () => signal.removeEventListener("abort", listener);
}

/** Waits for the promise or the abort, whichever comes first. The work itself goes on. */
export async function raceWithSignal<Result>(
  promise: Promise<Result>,
  signal: AbortSignal | null | undefined,
  message?: string,
): Promise<Result> {
  if (!signal) return promise;
  let stopListening = (): void => undefined;
  const aborted = new Promise<never>((_resolve, reject) => {
    stopListening = onAbort(signal, () => reject(abortReason(signal, message)));
  });
  try {
    return await Promise.race([promise, aborted]);
  } finally {
    stopListening();
  }
}

/** Fails with `timeoutError()` when the promise has not settled within the time. */
export async function withTimeLimit<Result>(
  promise: Promise<Result>,
  milliseconds: number,
  timeoutError: () => Error,
): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const expired = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(timeoutError()), milliseconds);
  });
  try {
    return await Promise.race([promise, expired]);
  } finally {
    clearTimeout(timer);
  }
}

/** Waits until the promise settles, but no longer than the time. Never rejects; false means too late. */
export function settlesWithin(promise: Promise<unknown>, milliseconds: number): Promise<boolean> {
  return withTimeLimit(Promise.allSettled([promise]), milliseconds, abortError).then(
    () => true,
    () => false,
  );
}

export interface LinkedAbort {
  readonly signal: AbortSignal;
  abort(reason?: unknown): void;
  /** Removes the listeners and the timer. Call it when the work is over. */
  release(): void;
}

/** A signal of its own that also follows other signals and, where given, a time limit. */
export function linkAbort(
  signals: readonly (AbortSignal | null | undefined)[],
  limit?: { readonly milliseconds: number; readonly reason: () => Error },
): LinkedAbort {
  const controller = new AbortController();
  const abort = (reason?: unknown): void => abortWithReason(controller, reason);
  const stops = signals.map((signal) => onAbort(signal, () => abort(signal?.reason)));
  const timer = limit && setTimeout(() => abort(limit.reason()), limit.milliseconds);
  return {
    signal: controller.signal,
    abort,
    release() {
      for (const stop of stops) stop();
      clearTimeout(timer);
    },
  };
}

/** Waits for the time to pass; an abort ends the wait with the signal's reason. */
export async function delay(
  milliseconds: number,
  signal?: AbortSignal | null,
  message?: string,
): Promise<void> {
  throwIfAborted(signal, message);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const passed = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, milliseconds);
  });
  try {
    await raceWithSignal(passed, signal, message);
  } finally {
    clearTimeout(timer);
  }
}

/** The phone's own controller drops the reason, and with it the sentence of a time limit. */
function abortWithReason(controller: AbortController, reason: unknown): void {
  const { signal } = controller;
  if (reason !== undefined && !("reason" in signal)) {
    Object.defineProperty(signal, "reason", { value: reason });
  }
  controller.abort(reason);
}
