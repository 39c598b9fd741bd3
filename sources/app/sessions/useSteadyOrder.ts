import { sessionPreviewTimestamp } from "@zanvo/zoda/projection/turns/sessionRowText";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import type { Session } from "@zanvo/zoda/records/session";
import { useEffect, useMemo, useRef } from "react";

/**
 * The last message first. A session keeps its place while its agent works: with several at work, the rows
 * would go on changing places, and a press could open the wrong one.
 */
export function useSteadyOrder(sessions: readonly Session[]): readonly Session[] {
  const lastTimes = useRef<ReadonlyMap<string, number>>(new Map());
  const times = useMemo(() => {
    const timeOf = (session: Session): number =>
      (hasOpenTurn(session) ? lastTimes.current.get(session.id) : undefined) ??
      sessionPreviewTimestamp(session);
    return new Map(sessions.map((session) => [session.id, timeOf(session)]));
  }, [sessions]);
  useEffect(() => {
    lastTimes.current = times;
  }, [times]);
  return useMemo(() => {
    const timeOf = ({ id }: Session): number => times.get(id) ?? 0;
    return [...sessions].sort((left, right) => timeOf(right) - timeOf(left));
  }, [sessions, times]);
}
