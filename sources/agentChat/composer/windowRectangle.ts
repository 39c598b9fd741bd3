/** Measuring views in window coordinates, for what opens beside them. */
import { measureInWindow } from "@zanvo/zoda/ui/controls/menus/windowPlace";
import type { LayoutRectangle, View } from "react-native";

export interface MeasurableView extends Pick<View, "measureInWindow"> {
  /** False once a browser's element has left the page. */
  readonly isConnected?: boolean;
}

/** False when the view cannot be measured; otherwise the rectangle may arrive later. */
export function measureWindowRectangle(
  view: MeasurableView | null | undefined,
  receive: (rectangle: LayoutRectangle) => void,
): boolean {
  if (!view?.measureInWindow) return false;
  measureInWindow(view, receive);
  return true;
}

/** Measures a container, then an anchor. Stops at an empty view or once `isCurrent` turns false. */
export function measureAnchorIn(
  container: MeasurableView | null,
  anchor: MeasurableView | null,
  isCurrent: () => boolean,
  receive: (container: LayoutRectangle, anchor: LayoutRectangle) => void,
): void {
  measureWindowRectangle(container, (outer) => {
    if (!isCurrent() || !hasArea(outer)) return;
    measureWindowRectangle(anchor, (inner) => {
      if (isCurrent() && hasArea(inner)) receive(outer, inner);
    });
  });
}

export function layoutKey({ x, y, width, height }: LayoutRectangle): string {
  return `${x}:${y}:${width}:${height}`;
}

/** How long a changed layout must stay the same before it is measured again. */
export const LAYOUT_SETTLE_MS = 64;

function hasArea({ x, y, width, height }: LayoutRectangle): boolean {
  return [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
}
