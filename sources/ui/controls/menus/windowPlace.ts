import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type RefObject, useLayoutEffect, useState } from "react";
import type { View } from "react-native";

/** The bounds of a view, such as the control that owns a popover, in window coordinates. */
export interface AnchorRectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/**
 * Measures a view in the window each time its popover opens; undefined until then. The phone
 * measures asynchronously, and a result that arrives after closing is ignored. The view must have
 * `collapsable={false}`.
 */
export function useWindowPlace(
  view: RefObject<View | null> | undefined,
  isOpen: boolean,
): AnchorRectangle | undefined {
  const [place, setPlace] = useState<AnchorRectangle>();
  const { width, height } = useWindowSize();

  // biome-ignore lint/correctness/useExhaustiveDependencies: resizing the window moves the view
  useLayoutEffect(() => {
    if (!isOpen) return;
    let isCurrent = true;
    measureInWindow(view?.current, (measured) => {
      if (isCurrent && Number.isFinite(measured.x) && Number.isFinite(measured.y))
        setPlace(measured);
    });
    return () => {
      isCurrent = false;
    };
  }, [view, isOpen, width, height]);

  return place;
}

/** A browser's elements call back synchronously, so nothing is painted in the wrong place. */
export function measureInWindow(
  view: Pick<View, "measureInWindow"> | null | undefined,
  onMeasured: (place: AnchorRectangle) => void,
): void {
  if (!view) return;
  if (isNativeBuild || !("getBoundingClientRect" in view)) {
    view.measureInWindow((x, y, width, height) => onMeasured({ x, y, width, height }));
    return;
  }
  const { left, top, width, height } = (view as unknown as HTMLElement).getBoundingClientRect();
  onMeasured({ x: left, y: top, width, height });
}
