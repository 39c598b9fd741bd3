/**
 * No hub tells the phone what happens on other devices, and its tunnel polls only the transcripts of
 * running turns. Everything else that may call for the user is read here, whatever is on the screen.
 */
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { quietly } from "@zanvo/zoda/lib/quietly";
import { requestActionableNotificationRefresh } from "@zanvo/zoda/notifications/actionable/actionableSession";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { useEffect } from "react";
import { isUntitled } from "./sessionName";

/** The host treats a turn without new messages as failed once its last heartbeat is 30 seconds old. */
const REFRESH_MS = 15_000;

export function useSessionRefreshOnPhone(openSessionId: string | null): void {
  const { machines, sessions } = useZanvoZodaHost();
  const isPhone = clientTarget() === "phone";

  useEffect(() => {
    if (!isPhone) return;
    const refresh = (): void => {
      quietly(sessions.refreshSessions);
      // An open session says whether its computer is online.
      quietly(() => machines.refreshMachines());
      requestActionableNotificationRefresh();
    };
    const timer = setInterval(refresh, REFRESH_MS);
    const stopListening = onAppActiveChange((isActive) => {
      if (isActive) refresh();
    });
    return () => {
      clearInterval(timer);
      stopListening();
    };
  }, [isPhone, machines, sessions]);

  const untitledMessageAt = useZanvoZodaStorage((state) => {
    const session = openSessionId ? state.sessions.get(openSessionId) : undefined;
    return session && isUntitled(session) ? session.lastMessageAt : null;
  });
  useEffect(() => {
    if (isPhone && openSessionId && untitledMessageAt)
      quietly(() => sessions.refreshSession(openSessionId));
  }, [isPhone, sessions, openSessionId, untitledMessageAt]);
}
