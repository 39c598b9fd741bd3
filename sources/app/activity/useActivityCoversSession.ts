import { useMobileDrawerSheet } from "@zanvo/zoda/liveActivity/drawer/drawerSheetStore";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";

const THREE_PANES_WIDTH = 1240;

/** True while the activity pane is open in a window too narrow to show the session beside it. */
export function useActivityCoversSession(): boolean {
  const { width } = useWindowSize();
  return useMobileDrawerSheet().isOpen && width < THREE_PANES_WIDTH;
}
