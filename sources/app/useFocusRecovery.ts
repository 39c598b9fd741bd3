import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { type RefObject, useEffect, useRef } from "react";
import type { View } from "react-native";

/**
 * A pane that goes away takes the keyboard focus with it, as does the page on which an account was opened.
 * At first, and whenever `arrangement` changes, the view with the returned ref gets the focus if nothing
 * has it, so that Tab continues from there.
 */
export function useFocusRecovery(arrangement: string): RefObject<View | null> {
  const target = useRef<View>(null);
  const previous = useRef<string | null>(null);
  useEffect(() => {
    if (previous.current === arrangement) return;
    previous.current = arrangement;
    const document = pageWindow()?.document;
    if (document && document.activeElement === document.body) target.current?.focus();
  }, [arrangement]);
  return target;
}
