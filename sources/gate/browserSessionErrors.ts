/** The server's refusals reach a window through the worker as plain text, so these match on wording. */
import { messageOf } from "@zanvo/zoda/lib/messageOf";

const SESSION_REFUSED =
  /browser session (?:proof is invalid|proof has already been used|(?:is )?invalid or expired)|browser sign-in failed/i;
const DEVICE_UNKNOWN =
  /browser profile is not enrolled|client_enrollment_required|client principal is not bound/i;
const SERVER_FAULT = /\bHTTP (?:5\d\d|429)\b/;

/** A server that restarts or is busy, or the proxy in front of it, has judged neither session nor account. */
export function isServerFault(failure: unknown): boolean {
  return SERVER_FAULT.test(messageOf(failure ?? ""));
}

/** A fresh sign-in of the same account may cure it. */
export function isRecoverableBrowserSessionError(failure: unknown): boolean {
  return SESSION_REFUSED.test(messageOf(failure ?? "")) && !isServerFault(failure);
}

/** The server no longer accepts the profile's keys. */
export function isOrphanedBrowserProfileError(failure: unknown): boolean {
  return isRecoverableBrowserSessionError(failure) || DEVICE_UNKNOWN.test(messageOf(failure ?? ""));
}
