/**
 * The phone's tunnel polls only the transcripts of running turns. Whatever else happens on other
 * devices is read here, as far as it is on the screen.
 */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { useEffect } from "react";
import { isUntitled } from "./sessionName";

/** The host treats a turn without new messages as failed once its last heartbeat is 30 seconds old. */
const REFRESH_MS = 15_000;

export function useSessionRefreshOnPhone(openSessionId: string | null, showsList: boolean): void {
  const host = useZanvoZodaHost();
  const sessions = clientTarget() === "phone" ? host.sessions : undefined;

  useEffect(() => {
    if (!sessions) return;
    const refreshList = (): void => quietly(sessions.refreshSessions);
    if (showsList) refreshList();
    return onAppActiveChange((isActive) => {
      if (isActive) refreshList();
    });
  }, [sessions, showsList]);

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
      // An open session says whether its computer is online.
      quietly(() => host.machines.refreshMachines());
      if (showsList) {
        quietly(sessions.refreshSessions);
        return;
      }
      for (const { id, thinking } of host.store.getSnapshot().sessions.values()) {
        if (thinking || id === openSessionId) quietly(() => sessions.refreshSession(id));
      }
    }, REFRESH_MS);
    return () => clearInterval(timer);
  }, [host, sessions, openSessionId, showsList]);
}
