import { abortReason, linkAbort } from "@zanvo/zoda/lib/abort";

const REQUEST_LIMIT_MS = 30_000;

/**
 * Makes a request that takes too long fail like a lost connection. Account setup needs this for each of
 * its requests: with a limit on the whole setup, a late response would let it go on unseen, and create an
 * account whose recovery key nobody is shown.
 */
export function limitRequests(send: typeof fetch, cancelled?: AbortSignal): typeof fetch {
  return async (input, init) => {
    // Stays linked after the response has begun, so that the limit also ends the reading of its body.
    const { signal } = linkAbort([cancelled, init?.signal], {
      milliseconds: REQUEST_LIMIT_MS,
      reason: () => new TypeError("Network request failed"),
    });
    try {
      return await send(input, { ...init, signal });
    } catch (error) {
      // The phone's HTTP client reports every abort in the same words.
      throw signal.aborted ? abortReason(signal) : error;
    }
  };
}
