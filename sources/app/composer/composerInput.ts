/** Lets the rest of a session's screen hand the keyboard focus to its composer. */
import type { MultiTextInputHandle } from "@zanvo/zoda/agentChat/composer/composerIndex";
import { clientTarget } from "@zanvo/zoda/platform/target";
import { hasCoarsePointer } from "@zanvo/zoda/platform/windowSize";
import { createContext, type RefObject, useContext, useEffect, useRef } from "react";
import type { View } from "react-native";

/** `ComposerHosts` provides it, and the composer fills it in. */
export const ComposerInputContext = createContext<RefObject<MultiTextInputHandle | null>>({
  current: null,
});

export function useComposerInput(): RefObject<MultiTextInputHandle | null> {
  return useContext(ComposerInputContext);
}

/**
 * For a press on a button that is about to be disabled or removed, and would take the keyboard focus
 * along. Without a mouse, focusing would open the touch keyboard.
 */
export function useComposerFocus(): () => void {
  const input = useComposerInput();
  return () => {
    if (!hasTouchKeyboard()) input.current?.focus();
  };
}

/**
 * Gives the composer the keyboard focus when it opens, so that one can type at once. Unless the session is
 * new, what the user has reached by keyboard keeps the focus. Put the ref on the composer's view.
 */
export function useFocusOnOpen(isNewSession: boolean): RefObject<View | null> {
  const input = useComposerInput();
  const composer = useRef<View>(null);
  useEffect(() => {
    if (hasTouchKeyboard()) return;
    const view: unknown = composer.current;
    const { activeElement } = document;
    // A pane gets the focus only because nothing better had it.
    const isAround = view instanceof Node && activeElement?.contains(view);
    const isUnused = isAround || !activeElement?.matches(":focus-visible");
    if (isNewSession || isUnused) input.current?.focus();
  }, [input, isNewSession]);
  return composer;
}

/** A touch keyboard covers half of the screen when a field gets the focus, and has no Shift+Enter. */
export function hasTouchKeyboard(): boolean {
  return clientTarget() === "phone" || hasCoarsePointer();
}
