import { useMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { requestActionableNotificationRefresh } from "@zanvo/zoda/notifications/actionable/actionableSession";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { deriveSessionActivityStatus } from "@zanvo/zoda/sessionMarks/sessionActivity";
import { useEffect } from "react";
import { useLeavingSessions } from "./useLeavingSessions";

/**
 * No hub tells the phone of new questions. They are looked for when the user does, and whenever an
 * agent stops working, because then it has finished or waits.
 */
export function useNotificationRefreshOnPhone(): void {
  const isPhone = clientTarget() === "phone";
  const { isOpen } = useMobileDrawerSheet();
  useEffect(() => {
    if (isPhone && isOpen) requestActionableNotificationRefresh();
  }, [isPhone, isOpen]);
  useEffect(() => {
    if (!isPhone) return;
    return onAppActiveChange((isActive) => isActive && requestActionableNotificationRefresh());
  }, [isPhone]);
  useLeavingSessions(
    (session) => deriveSessionActivityStatus(session) === "running",
    () => isPhone && requestActionableNotificationRefresh(),
  );
}
