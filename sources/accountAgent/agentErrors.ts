/*
 * Defines the account session's own errors and sorts unknown failures into transport, disposal and
 * timeout cases. Much of the sorting goes by message text, so rewording a message can change how a
 * failure is classed.
 */
import { isAbortError } from "@zanvo/zoda/lib/abort";
import { messageOf } from "@zanvo/zoda/lib/messageOf";
import { isRecord } from "@zanvo/zoda/lib/records";
import type { AccountSessionSnapshot } from "./workerProtocol";

/**
 * Compared exactly by isAccountSessionDisposedError and, like PORT_RESET, matched by the transport
 * pattern, so text and pattern must change together.
 */
export const AGENT_DISPOSED = "Account session agent was disposed.";
export const PORT_RESET = "Account session port was reset.";

export class AccountSessionNotReadyError extends Error {
  override readonly name = "AccountSessionNotReadyError";

  constructor({ state, error }: AccountSessionSnapshot) {
    super(`The selected account is not ready. Account state: ${state}.${error ? ` ${error}` : ""}`);
  }
}

/** True when the port to the worker failed, as opposed to the command sent through it. */
export function isAccountSessionTransportError(failure: unknown): boolean {
  return /Account session (?:RPC timed out|agent was disposed|port was reset)|Failed to post message|MessagePort is closed/i.test(
    messageOf(failure ?? ""),
  );
}

/**
 * Stricter than the transport check: the whole message must be equal, and a plain record passes
 * only if isAbortError accepts it.
 */
export function isAccountSessionDisposedError(failure: unknown): boolean {
  return (
    isRecord(failure) &&
    failure.message === AGENT_DISPOSED &&
    (failure instanceof Error || isAbortError(failure))
  );
}

/**
 * The error's name decides first; failing that, its message is searched.
 */
export function isTimeoutLikeError(failure: unknown): boolean {
  if (failure instanceof Error && ["TimeoutError", "AbortError"].includes(failure.name)) {
    return true;
  }
  return /timed out|TimeoutError|AbortError|operation was aborted|signal is aborted/i.test(
    messageOf(failure),
  );
}

/** Also reads the message of an error that crossed a port as a plain object. */
export function failureText(failure: unknown): string {
  const hasMessage = isRecord(failure) && typeof failure.message === "string";
  return String(hasMessage ? failure.message : (failure ?? "")).trim();
}
