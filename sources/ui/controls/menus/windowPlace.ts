import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useWindowSize } from "@zanvo/zoda/platform/windowSize";
import { type RefObject, useLayoutEffect, useState } from "react";
import type { View } from "react-native";
import type { AnchorRectangle } from "../../overlays/overlay";

/**
 * Where a view stands in the window, for what opens beside it; it is asked for at every opening. The phone
 * answers a little later, and an answer that comes after the closing counts no more. The view must have
 * `collapsable={false}`. Undefined until there was an answer.
 */
export function useWindowPlace(
  view: RefObject<View | null> | undefined,
  isOpen: boolean,
): AnchorRectangle | undefined {
  const [place, setPlace] = useState<AnchorRectangle>();
  const { width, height } = useWindowSize();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a window of another size moves the view
  useLayoutEffect(() => {
    if (!isOpen) return;
    let isAsked = true;
    measureInWindow(view?.current, (answer) => {
      if (isAsked && Number.isFinite(answer.x) && Number.isFinite(answer.y)) setPlace(answer);
    });
    return () => {
      isAsked = false;
    };
  }, [view, isOpen, width, height]);

  return place;
}

/** A browser answers at once, before anything shows at a wrong place. */
export function measureInWindow(
  view: View | null | undefined,
  answer: (place: AnchorRectangle) => void,
): void {
  if (!view) return;
  if (isNativeBuild) {
    view.measureInWindow((x, y, width, height) => answer({ x, y, width, height }));
    return;
  }
  const { left, top, width, height } = (view as unknown as HTMLElement).getBoundingClientRect();
  answer({ x: left, y: top, width, height });
}
