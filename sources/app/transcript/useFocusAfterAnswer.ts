import { AgentDisclosureOwner } from "@zanvo/zoda/agentChat";
import { delay } from "@zanvo/zoda/lib/abort";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { type RefObject, useCallback, useContext, useRef } from "react";
import type { View } from "react-native";
import { hasTouchKeyboard, useComposerInput } from "../composer/composerInput";
import { TranscriptContext } from "./transcriptContext";

/** The two presses of a double Enter follow each other faster. */
const DOUBLE_ENTER_MS = 500;

/**
 * An answered request takes its buttons away, and the keyboard focus with them. Pass each answer to the
 * returned function: the composer gets the focus, unless the user has moved on. If the answer fails, the
 * transcript shows the request with what it says about that.
 */
export function useFocusAfterAnswer(): readonly [
  RefObject<View | null>,
  (answer: Promise<unknown>) => Promise<void>,
] {
  const request = useRef<View>(null);
  const composer = useComposerInput();
  const transcript = useContext(TranscriptContext);
  const messageId = useContext(AgentDisclosureOwner);
  const passFocus = useCallback(
    async (answer: Promise<unknown>) => {
      // After a click, the user can type at once. With the keyboard, the button keeps the focus until the
      // answer has arrived, so that a failed one can be repeated. In the composer, the second press of a
      // double Enter would send what is there.
      const isByKeyboard = Boolean(pageWindow()?.document.querySelector(":focus-visible"));
      const pause = delay(isByKeyboard ? DOUBLE_ENTER_MS : 0);
      if (!isByKeyboard) focusComposer();
      try {
        await answer;
      } catch (error) {
        if (messageId) transcript?.onAnswerFailed(messageId);
        throw error;
      }
      void pause.then(focusComposer);

      function focusComposer(): void {
        const page = pageWindow();
        if (!page || hasTouchKeyboard()) return;
        const { activeElement, body } = page.document;
        const view = request.current;
        const isInRequest = view instanceof page.Node && view.contains(activeElement);
        if (isInRequest || activeElement === body) composer.current?.focus();
      }
    },
    [composer, transcript, messageId],
  );
  return [request, passFocus];
}
