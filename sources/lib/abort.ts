/**
 * Creates the error for a cancelled operation. Callers recognize it by the name "AbortError" alone.
 */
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

/** Returns the signal's reason if it is an Error, otherwise a new AbortError. */
export function abortReason(signal: AbortSignal, message?: string): Error {
  return signal.reason instanceof Error ? signal.reason : abortError(message);
}

export function throwIfAborted(signal: AbortSignal | null | undefined, message?: string): void {
  if (signal?.aborted) throw abortReason(signal, message);
}

/** For functions that end like `fetch`: the caller gets its own reason back, even one that is no Error. */
export function throwGivenReason(signal: AbortSignal | null | undefined): void {
  if (signal?.aborted) throw signal.reason ?? abortError("The operation was aborted.");
}

/**
 * Calls `listener` once when the signal aborts, or at once if it already has. Returns an
 * unsubscribe function.
 */
export function onAbort(signal: AbortSignal | null | undefined, listener: () => void): () => void {
  if (!signal) return () => undefined;
  if (signal.aborted) {
    listener();
    return () => undefined;
  }
  signal.addEventListener("abort", listener, { once: true });
  return () => signal.removeEventListener("abort", listener);
}

/** Waits for the promise or the abort, whichever comes first. The work itself is not cancelled. */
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

/** Rejects with `timeoutError()` if the promise does not settle in time. */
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

/**
 * Gives the work a signal that aborts once the time is up, and rejects with `timeoutError()` then, also if
 * the work does not heed the signal.
 */
export async function abortAfter<Result>(
  milliseconds: number,
  timeoutError: () => Error,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const { signal, release } = linkAbort([], { milliseconds, reason: timeoutError });
  try {
    return await raceWithSignal(work(signal), signal);
  } finally {
    release();
  }
}

/** Resolves to whether the promise settled in time. Never rejects. */
export function settlesWithin(promise: Promise<unknown>, milliseconds: number): Promise<boolean> {
  return withTimeLimit(Promise.allSettled([promise]), milliseconds, abortError).then(
    () => true,
    () => false,
  );
}

export interface LinkedAbort {
  readonly signal: AbortSignal;
  abort(reason?: unknown): void;
  /** Removes the listeners and the timer. Call it when the work ends. */
  release(): void;
}

/**
 * Creates a signal that aborts when any of `signals` does, or when the optional time limit expires.
 */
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

/** Sleeps for the given time; rejects with the signal's reason if aborted. */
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

/** The phone's AbortController drops the reason, which would lose a timeout's error message. */
function abortWithReason(controller: AbortController, reason: unknown): void {
  const { signal } = controller;
  if (reason !== undefined && !("reason" in signal)) {
    Object.defineProperty(signal, "reason", { value: reason });
  }
  controller.abort(reason);
}
