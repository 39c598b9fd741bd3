import { asRecord } from "@zanvo/zoda/lib/records";
import type { Session } from "@zanvo/zoda/records/session";

/** The session fields that a mark reads. All are optional: a placeholder has only an id. */
export type MarkedSession = Partial<
  Pick<
    Session,
    | "id"
    | "createdAt"
    | "updatedAt"
    | "lastMessageAt"
    | "thinking"
    | "turnInFlight"
    | "attention"
    | "agentState"
    | "metadata"
  >
>;

export type SessionActivityStatus = "running" | "awaiting" | "error" | "warning" | "idle";

/**
 * An agent that waits may be thinking as well, since its other calls go on. Thinking outranks a warning,
 * while a turn that is merely in flight outranks nothing.
 */
export function deriveSessionActivityStatus(session: MarkedSession): SessionActivityStatus {
  const { thinking, attention } = session;
  const hasRequest = Object.keys(asRecord(session.agentState?.requests)).length > 0;
  if (attention === "awaiting" || hasRequest) return "awaiting";
  if (thinking === true && attention !== "error") return "running";
  if (attention === "error" || attention === "warning") return attention;
  return session.turnInFlight || thinking ? "running" : "idle";
}
