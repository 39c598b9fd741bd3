/** Bounds one sign-in by its caller's signal and a time limit, and waits within those bounds. */
import { linkAbort, onAbort } from "@zanvo/zoda/lib/abort";
import { cancelledError, ProviderAuthorizationError } from "../authorizationError";

export interface AuthorizationAttemptOptions {
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
  readonly cancelledMessage?: string;
  readonly timeoutMessage?: string;
}

export interface ProviderAuthorizationAttempt {
  readonly signal: AbortSignal;
  /** Throws the first cause of the abort, once the attempt has ended. */
  assertActive(): void;
  /** Ends the attempt; whatever still waits on it is cancelled. */
  dispose(): void;
}

export function createAuthorizationAttempt({
  signal: parent,
  timeoutMs = 0,
  cancelledMessage,
  timeoutMessage = "Provider sign-in timed out. Try again.",
}: AuthorizationAttemptOptions = {}): ProviderAuthorizationAttempt {
  const timeout = new ProviderAuthorizationError("timeout", timeoutMessage);
  const limit = timeoutMs > 0 ? { milliseconds: timeoutMs, reason: () => timeout } : undefined;
  const { signal, abort, release } = linkAbort([parent], limit);
  return {
    signal,
    assertActive() {
      if (signal.aborted)
        throw signal.reason === timeout ? timeout : cancelledError(cancelledMessage);
    },
    dispose() {
      release();
      abort();
    },
  };
}

/** The attempt's error wins over one that the operation throws in reaction to the same abort. */
export function raceAuthorizationAttempt<Result>(
  operation: Result | Promise<Result>,
  attempt: ProviderAuthorizationAttempt,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const stopListening = onAbort(attempt.signal, () => {
      try {
        attempt.assertActive();
      } catch (error) {
        reject(error);
      }
    });
    Promise.resolve(operation).finally(stopListening).then(resolve, reject);
  });
}

export interface CorrelatedWaitOptions<Message> {
  readonly state: string;
  readonly signal: AbortSignal;
  readonly cancelledMessage?: string;
  readState(message: Message): string | undefined;
  /** Returns the function that unsubscribes. */
  subscribe(listener: (message: Message) => void): () => void;
}

/** Resolves with the first message that carries the state, and ignores all others. */
export async function waitForCorrelatedAuthorizationMessage<Message>({
  state,
  signal,
  cancelledMessage,
  readState,
  subscribe,
}: CorrelatedWaitOptions<Message>): Promise<Message> {
  if (signal.aborted) throw cancelledError(cancelledMessage);
  const cleanups: (() => void)[] = [];
  try {
    return await new Promise<Message>((resolve, reject) => {
      cleanups.push(
        subscribe((message) => {
          if (readState(message) === state) resolve(message);
        }),
        onAbort(signal, () => reject(cancelledError(cancelledMessage))),
      );
    });
  } finally {
    for (const cleanup of cleanups) cleanup();
  }
}
