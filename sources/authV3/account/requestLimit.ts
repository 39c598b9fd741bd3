import { abortReason, type LinkedAbort, linkAbort } from "@zanvo/zoda/lib/abort";

const REQUEST_LIMIT_MS = 30_000;

/** Returns the signal for a request that fails like a lost connection when it takes too long. */
export function startRequestLimit(
  ...signals: readonly (AbortSignal | null | undefined)[]
): LinkedAbort {
  return linkAbort(signals, {
    milliseconds: REQUEST_LIMIT_MS,
    reason: () => new TypeError("Network request failed"),
  });
}

/**
 * Gives each request of an account's setup a time limit. With a limit on the whole setup, a late response
 * would let it go on unseen, and create an account whose recovery key nobody is shown.
 */
export function limitRequests(send: typeof fetch, cancelled?: AbortSignal): typeof fetch {
  return async (input, init) => {
    // Not released with the response, so that the limit also ends the reading of its body.
    const { signal } = startRequestLimit(cancelled, init?.signal);
    try {
      return await send(input, { ...init, signal });
    } catch (error) {
      // The phone's HTTP client reports every abort in the same words.
      throw signal.aborted ? abortReason(signal) : error;
    }
  };
}
