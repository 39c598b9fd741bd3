/**
 * Gives sign-in failures a common error class whose zoda field tells callers the kind of failure,
 * while the message is meant for people. Small factories pair some of the kinds with a default
 * wording, and the one for an unreachable host keeps the original failure as its cause. A mismatch
 * of accounts is a subclass that also carries both handles.
 */
export type ProviderAuthorizationErrorCode =
  | "invalid-response"
  | "unsupported"
  | "unavailable"
  | "cancelled"
  | "timeout"
  | "invalid-callback"
  | "authorization-denied"
  | "exchange-failed";

/** A failed provider sign-in. The message can be shown to the user. */
export class ProviderAuthorizationError extends Error {
  /**
   * The string annotation is needed: with the inferred literal type, the subclass could not
   * override the name with its own.
   */
  override readonly name: string = "ProviderAuthorizationError";

  constructor(
    readonly zoda: ProviderAuthorizationErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The user signed in to another provider account than the one that is being reconnected. */
export class ProviderAccountMismatchError extends ProviderAuthorizationError {
  override readonly name = "ProviderAccountMismatchError";

  constructor(
    readonly signedInHandle: string,
    readonly storedHandle: string,
    message: string,
  ) {
    // Code that looks at zoda alone sees an ordinary denial; the two handles are reached by
    // testing for this class.
    super("authorization-denied", message);
  }
}

export function cancelledError(
  message = "Provider sign-in was cancelled.",
  options?: ErrorOptions,
): ProviderAuthorizationError {
  return new ProviderAuthorizationError("cancelled", message, options);
}

/**
 * Looks at the signal only at the moment of the call, so it has to be repeated after an await.
 * Without a signal it does nothing.
 */
export function throwIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelledError();
}

export function invalidResponseError(
  message = "The authorization host returned an invalid response.",
): ProviderAuthorizationError {
  return new ProviderAuthorizationError("invalid-response", message);
}

export function unreachableError(cause: unknown): ProviderAuthorizationError {
  const message = "The provider authorization host could not be reached.";
  return new ProviderAuthorizationError("unavailable", message, { cause });
}
