import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import type { Session } from "@zanvo/zoda/records/session";
import { useEffect, useEffectEvent, useRef } from "react";

/** Calls back with the ids of sessions that matched until now and no longer do, or are gone. */
export function useLeavingSessions(
  matches: (session: Session) => boolean,
  onLeave: (ids: readonly string[]) => void,
): void {
  const ids = useZanvoZodaStorage(({ sessions }) =>
    [...sessions.values()].filter(matches).map(({ id }) => id),
  );
  const previousIds = useRef(ids);
  const leave = useEffectEvent(onLeave);
  useEffect(() => {
    const staying = new Set(ids);
    const left = previousIds.current.filter((id) => !staying.has(id));
    previousIds.current = ids;
    if (left.length > 0) leave(left);
  }, [ids]);
}
