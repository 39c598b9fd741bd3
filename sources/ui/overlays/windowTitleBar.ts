/** What overlays and the title bar that the page draws for its desktop window know of each other. */
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { useWindowInsets, type WindowInsets } from "./windowInsets";

/** Overlays leave the title bar in reach, so that the window can still be moved and closed. */
export const windowTitleBarHeight = createStore(0);

/** The title bar dims while overlays are open. */
export const openOverlays = createStore(0);

/** The insets that an overlay keeps clear. */
export function useOverlayInsets(): WindowInsets {
  const insets = useWindowInsets();
  const height = useStore(windowTitleBarHeight);
  return height > insets.top ? { ...insets, top: height } : insets;
}
