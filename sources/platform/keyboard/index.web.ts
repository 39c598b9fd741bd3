import { createElement, type ReactNode, useSyncExternalStore } from "react";
import { View } from "react-native";

interface KeyboardPartProps {
  readonly children?: ReactNode;
}

/** Stands once around everything that asks about the keyboard. */
export function KeyboardProvider({ children }: KeyboardPartProps): ReactNode {
  return children;
}

/** Of the keyboard on the screen, in layout units; 0 while there is none. */
export function useKeyboardHeight(): number {
  return useSyncExternalStore(onVisiblePartChange, coveredHeight, () => 0);
}

/** Fills its parent but for the room that the keyboard takes. */
export function AboveKeyboard({ children }: KeyboardPartProps): ReactNode {
  const height = useKeyboardHeight();
  return createElement(View, { style: { flex: 1, paddingBottom: height } }, children);
}

/** A browser's keyboard lies over the page, which keeps its height. */
function coveredHeight(): number {
  const part = globalThis.visualViewport;
  // Zooming in makes the visible part smaller too.
  return part ? Math.max(0, Math.round(globalThis.innerHeight - part.height * part.scale)) : 0;
}

function onVisiblePartChange(listener: () => void): () => void {
  const part = globalThis.visualViewport;
  part?.addEventListener("resize", listener);
  return () => part?.removeEventListener("resize", listener);
}
