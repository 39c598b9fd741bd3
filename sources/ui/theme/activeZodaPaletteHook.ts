import { useSyncExternalStore } from "react";
import { getActiveZodaPalette, subscribeZodaTheme } from "./zodaTheme";

/** For a component that reads `ZODA_THEME` while drawing: draws it again when the palette changes. */
export function useActiveZodaPalette(): void {
  useSyncExternalStore(subscribeZodaTheme, getActiveZodaPalette, getActiveZodaPalette);
}
