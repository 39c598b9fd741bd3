import type { Session } from "@zanvo/zoda/records/session";
import { sessionActivityMarker } from "@zanvo/zoda/sessionMarks/readMarkers";
import {
  deriveSessionActivityStatus,
  type MarkedSession,
} from "@zanvo/zoda/sessionMarks/sessionActivity";

/** A work item can have several sessions. One that waits for the user comes first, then the latest. */
export function sessionOfWorkItem<Candidate extends MarkedSession & Pick<Session, "workItemId">>(
  sessions: Iterable<Candidate>,
  workItemId: string,
): Candidate | undefined {
  const latestFirst = [...sessions]
    .filter((session) => session.workItemId === workItemId)
    .sort((left, right) => sessionActivityMarker(right) - sessionActivityMarker(left));
  return (
    latestFirst.find((session) => deriveSessionActivityStatus(session) === "awaiting") ??
    latestFirst[0]
  );
}
