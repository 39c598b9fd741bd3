/** The phone's tunnel polls only transcripts, so titles, heartbeats and new sessions are read here. */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { useEffect } from "react";
import { isUntitled } from "./sessionName";

/** The host treats a turn without new messages as failed once its last heartbeat is 30 seconds old. */
const HEARTBEAT_REFRESH_MS = 15_000;

export function useSessionRefreshOnPhone(openSessionId: string | null): void {
  const host = useZanvoZodaHost();
  const sessions = clientTarget() === "phone" ? host.sessions : undefined;

  const isAtList = openSessionId === null;
  useEffect(() => {
    if (!sessions) return;
    const refreshList = (): void => quietly(sessions.refreshSessions);
    if (isAtList) refreshList();
    return onAppActiveChange((isActive) => {
      if (isActive) refreshList();
    });
  }, [sessions, isAtList]);

  const untitledMessageAt = useZanvoZodaStorage((state) => {
    const session = openSessionId ? state.sessions.get(openSessionId) : undefined;
    return session && isUntitled(session) ? session.lastMessageAt : null;
  });
  useEffect(() => {
    if (openSessionId && untitledMessageAt) quietly(() => sessions?.refreshSession(openSessionId));
  }, [sessions, openSessionId, untitledMessageAt]);

  useEffect(() => {
    if (!sessions) return;
    const timer = setInterval(() => {
      for (const { id, thinking } of host.store.getSnapshot().sessions.values()) {
        if (thinking) quietly(() => sessions.refreshSession(id));
      }
    }, HEARTBEAT_REFRESH_MS);
    return () => clearInterval(timer);
  }, [host, sessions]);
}
