import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { hasOpenTurn } from "@zanvo/zoda/records/openTurn";
import { useEffect } from "react";

const CHECK_MS = 60_000;

/**
 * An agent that crashes sends no event. The host ends its turn when it reads the session again and finds
 * no sign of life.
 */
export function useCrashChecks(): void {
  const { sessions, store } = useZanvoZodaHost();
  useEffect(() => {
    const timer = setInterval(() => {
      for (const session of store.getSnapshot().sessions.values()) {
        if (hasOpenTurn(session)) quietly(() => sessions.refreshSession(session.id));
      }
    }, CHECK_MS);
    return () => clearInterval(timer);
  }, [sessions, store]);
}
