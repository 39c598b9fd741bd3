/** The app has two places: the session list and a session. Every other route shows the list. */
import { router, useCurrentPath } from "@zanvo/zoda/platform/router";
import { parseCanonicalRoutePath, sessionRoutePath } from "@zanvo/zoda/zoda/appRoutes";
import { useMemo } from "react";

export function useOpenSessionId(): string | null {
  const path = useCurrentPath();
  return useMemo(() => {
    const route = parseCanonicalRoutePath(path);
    return route && "sessionId" in route ? (route.sessionId ?? null) : null;
  }, [path]);
}

export function openSession(sessionId: string): void {
  router.push(sessionRoutePath(sessionId));
}

export function openSessionList(): void {
  router.push("/");
}

/** For a session that is gone, so that "back" does not return to it. */
export function leaveSession(): void {
  router.replace("/");
}
