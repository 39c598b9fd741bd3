/*
 * Sorts caught errors into two kinds: a server out of reach, after which a queued answer keeps its
 * place, and refused access, after which a consumer's remembered items are dropped.
 */
import { isServerUnavailableError } from "@zanvo/zoda/authV3/account/serverUnavailable";
import { asRecord, isOneOf } from "@zanvo/zoda/lib/records";

/** Browsers report an unreachable server only through the wording of a TypeError. */
const NETWORK_FAILURE = /fetch|network|load failed/i;

export function isOfflineFailure(error: unknown): boolean {
  // A TypeError alone is not enough, since programming mistakes raise it too.
  return (
    asRecord(error).zoda === "offline" ||
    (error instanceof TypeError && NETWORK_FAILURE.test(error.message)) ||
    isServerUnavailableError(error)
  );
}

export function isNotificationAccessDenied(error: unknown): boolean {
  const { status, zoda } = asRecord(error);
  return (
    isOneOf([401, 403], status) || isOneOf(["unauthorized", "forbidden", "access_denied"], zoda)
  );
}
