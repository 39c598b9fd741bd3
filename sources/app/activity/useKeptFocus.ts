import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { type RefAttributes, useEffect, useRef } from "react";
import type { View, ViewProps } from "react-native";

/**
 * An entry that goes away or moves loses the keyboard focus. The view with these props gets it then,
 * so that Tab continues from there. Call this where each change of the entries renders.
 */
export function useKeptFocus(): ViewProps & RefAttributes<View> {
  const view = useRef<View>(null);
  const hasFocus = useRef(false);
  useEffect(() => {
    const document = pageWindow()?.document;
    // React reports no blur for what it takes out of the page itself.
    if (hasFocus.current && document?.activeElement === document?.body) view.current?.focus();
  });
  return {
    ref: view,
    tabIndex: -1,
    onFocus() {
      hasFocus.current = true;
    },
    onBlur() {
      hasFocus.current = false;
    },
  };
}
