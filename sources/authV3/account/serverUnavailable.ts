import { messageOf } from "@zanvo/zoda/lib/messageOf";

/** The messages that this client and each platform's HTTP client use for a failed connection. */
const UNAVAILABLE =
  /Cannot reach (?:the )?(?:local cell|Zanvo server)|Failed to fetch|fetch failed|Network request failed|NetworkError when attempting to fetch|Unable to connect to the remote server|\b(?:ECONNREFUSED|ERR_CONNECTION_REFUSED)\b/i;

/** True when the server could not be reached at all, as opposed to responding with an error. */
export function isServerUnavailableError(failure: unknown): boolean {
  return UNAVAILABLE.test(messageOf(failure));
}
