import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { type RefObject, useCallback, useRef } from "react";
import type { View } from "react-native";
import { hasTouchKeyboard, useComposerInput } from "../composer/composerInput";

/**
 * An answered request takes its buttons away, and the keyboard focus with them. Pass each answer to the
 * returned function: the composer gets the focus, unless the user has moved on.
 */
export function useFocusAfterAnswer(): readonly [
  RefObject<View | null>,
  (answer: Promise<unknown>) => Promise<void>,
] {
  const request = useRef<View>(null);
  const composer = useComposerInput();
  const passFocus = useCallback(
    async (answer: Promise<unknown>) => {
      // After a click, the user can type at once. With the keyboard, the button keeps the focus until the
      // answer has arrived, so that a failed one can be repeated.
      if (!pageWindow()?.document.querySelector(":focus-visible")) focusComposer();
      await answer;
      focusComposer();

      function focusComposer(): void {
        const page = pageWindow();
        if (!page || hasTouchKeyboard()) return;
        const { activeElement, body } = page.document;
        const view = request.current;
        const isInRequest = view instanceof page.Node && view.contains(activeElement);
        if (isInRequest || activeElement === body) composer.current?.focus();
      }
    },
    [composer],
  );
  return [request, passFocus];
}
