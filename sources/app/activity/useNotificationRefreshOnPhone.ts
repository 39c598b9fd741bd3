import { useZanvoZodaStorage } from "@zanvo/zoda/hooks/storeHooks";
import { useMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { requestActionableNotificationRefresh } from "@zanvo/zoda/notifications/actionable/actionableSession";
import { onAppActiveChange } from "@zanvo/zoda/platform/appState";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { deriveSessionActivityStatus } from "@zanvo/zoda/sessionMarks/sessionActivity";
import { useEffect } from "react";

/**
 * No hub tells the phone of new questions. They are looked for when the user does, and whenever an
 * agent stops working, because then it has finished or waits.
 */
export function useNotificationRefreshOnPhone(): void {
  const isPhone = clientTarget() === "phone";
  const { isOpen } = useMobileDrawerSheet();
  const workingIds = useZanvoZodaStorage(({ sessions }) =>
    [...sessions.values()]
      .filter((session) => deriveSessionActivityStatus(session) === "running")
      .map(({ id }) => id)
      .sort(),
  );

  useEffect(() => {
    if (isPhone && isOpen) requestActionableNotificationRefresh();
  }, [isPhone, isOpen]);
  useEffect(() => {
    if (!isPhone) return;
    return onAppActiveChange((isActive) => isActive && requestActionableNotificationRefresh());
  }, [isPhone]);
  // The clean-up runs when the list changes, and knows the sessions that were working until then.
  useEffect(() => {
    if (!isPhone || workingIds.length === 0) return;
    return requestActionableNotificationRefresh;
  }, [isPhone, workingIds]);
}
