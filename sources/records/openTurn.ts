import type { Session } from "./session";

/** Whether an agent works on the session, or waits for the user in the middle of its turn. */
export function hasOpenTurn(
  session: Partial<Pick<Session, "thinking" | "turnInFlight">> | null | undefined,
): boolean {
  return Boolean(session?.thinking || session?.turnInFlight);
}
