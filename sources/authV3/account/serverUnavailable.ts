import { messageOf } from "@zanvo/zoda/lib/messageOf";

/** How this client and the HTTP clients of its hosts word a connection that failed or was refused. */
const UNAVAILABLE =
  /Cannot reach (?:the )?(?:local cell|Zanvo server)|Failed to fetch|fetch failed|Network request failed|NetworkError when attempting to fetch|Unable to connect to the remote server|\b(?:ECONNREFUSED|ERR_CONNECTION_REFUSED)\b/i;

/** True when the server was not reached at all; a refusal or an error answer came from it. */
export function isServerUnavailableError(failure: unknown): boolean {
  return UNAVAILABLE.test(messageOf(failure));
}
