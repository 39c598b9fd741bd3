import type { Session } from "@zanvo/zoda/records/session";
import { sessionTitle } from "@zanvo/zoda/sessionMarks/sessionIdentity";

/** The machine titles a session after its first message. */
export function isUntitled({ metadata }: Session): boolean {
  return metadata != null && !metadata.title && !metadata.summary;
}

export function sessionName(session: Session): string {
  return isUntitled(session) && !session.lastMessageAt ? "New session" : sessionTitle(session);
}
