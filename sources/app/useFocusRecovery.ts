import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { type RefObject, useEffect, useRef } from "react";
import type { View } from "react-native";

/**
 * A pane that goes away takes the keyboard focus with it. Whenever `arrangement` changes and nothing
 * has the focus, the view with the returned ref gets it, so that Tab continues from there.
 */
export function useFocusRecovery(arrangement: string): RefObject<View | null> {
  const target = useRef<View>(null);
  const previous = useRef(arrangement);
  useEffect(() => {
    if (previous.current === arrangement) return;
    previous.current = arrangement;
    const document = pageWindow()?.document;
    if (document && document.activeElement === document.body) target.current?.focus();
  }, [arrangement]);
  return target;
}
