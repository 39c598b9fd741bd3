import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { LayoutChangeEvent, View } from "react-native";
import { measureInWindow } from "./menus/windowPlace";

export interface LaidOutWidth {
  /** 0 until it is known. */
  readonly width: number;
  /** To be spread onto the view. */
  readonly measured: {
    readonly ref: RefObject<View | null>;
    readonly collapsable: false;
    readonly onLayout: (event: LayoutChangeEvent) => void;
  };
}

/** The width that a view was given, known before it first shows wherever the platform can tell so soon. */
export function useLaidOutWidth(): LaidOutWidth {
  const ref = useRef<View>(null);
  const [width, setWidth] = useState(0);
  const measured = useMemo(() => {
    // A view out of sight has none and keeps the last one.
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
