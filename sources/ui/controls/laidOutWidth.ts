import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { LayoutChangeEvent, View } from "react-native";
import { measureInWindow } from "./menus/windowPlace";

export interface LaidOutWidth {
  /** 0 until measured. */
  readonly width: number;
  /** Spread these onto the view. */
  readonly measured: {
    readonly ref: RefObject<View | null>;
    readonly collapsable: false;
    readonly onLayout: (event: LayoutChangeEvent) => void;
  };
}

/** Measures a view's width, before the first paint where the platform allows it. */
export function useLaidOutWidth(): LaidOutWidth {
  const ref = useRef<View>(null);
  const [width, setWidth] = useState(0);
  const measured = useMemo(() => {
    // A hidden view reports 0; keep its last width.
    const keep = (laidOut: number) => setWidth((before) => laidOut || before);
    return {
      ref,
      collapsable: false,
      onLayout: ({ nativeEvent }: LayoutChangeEvent) => keep(nativeEvent.layout.width),
    } as const;
  }, []);
  useLayoutEffect(() => measureInWindow(ref.current, (place) => setWidth(place.width)), []);
  return { width, measured };
}
