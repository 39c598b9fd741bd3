/** How an identity-bound request ends when its caller aborts it. */
import { abortError } from "@zanvo/zoda/lib/abort";

/** The caller gets its own reason back, even one that is no Error. */
export function requestAbortReason(signal: AbortSignal): unknown {
  return signal.reason ?? abortError("The identity-bound authenticated request was aborted.");
}

export function throwIfAborted(signal: AbortSignal | null | undefined): void {
  if (signal?.aborted) throw requestAbortReason(signal);
}
