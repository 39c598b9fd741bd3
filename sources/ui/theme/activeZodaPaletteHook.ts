import { useSyncExternalStore } from "react";
import { getActiveZodaPalette, subscribeZodaTheme } from "./zodaTheme";

/**
 * Re-renders the component when the palette changes. Call it if you read `ZODA_THEME` during
 * render.
 */
export function useActiveZodaPalette(): void {
  useSyncExternalStore(subscribeZodaTheme, getActiveZodaPalette, getActiveZodaPalette);
}
