import type { Session } from "@zanvo/zoda/records/session";
import { forkNamedFirst, sessionTitle } from "@zanvo/zoda/sessionMarks/sessionIdentity";

/** The machine titles a session after its first message. */
export function isUntitled({ metadata }: Session): boolean {
  return metadata != null && !metadata.title && !metadata.summary;
}

/** Nothing was written in it yet. */
export function isNewSession(session: Session): boolean {
  return isUntitled(session) && !session.lastMessageAt;
}

export function sessionName(session: Session): string {
  return isNewSession(session) ? "New session" : forkNamedFirst(sessionTitle(session));
}
