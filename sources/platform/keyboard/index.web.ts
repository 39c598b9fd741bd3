import { createElement, type ReactNode, useSyncExternalStore } from "react";
import { View } from "react-native";

interface KeyboardPartProps {
  readonly children?: ReactNode;
}

/** Mount once, above every component that uses the keyboard's state. */
export function KeyboardProvider({ children }: KeyboardPartProps): ReactNode {
  return children;
}

/** The on-screen keyboard's height in layout units; 0 while it is closed. */
export function useKeyboardHeight(): number {
  return useSyncExternalStore(onViewportResize, coveredHeight, () => 0);
}

/** Fills its parent, except for the area that the keyboard covers. */
export function AboveKeyboard({ children }: KeyboardPartProps): ReactNode {
  const height = useKeyboardHeight();
  return createElement(View, { style: { flex: 1, paddingBottom: height } }, children);
}

/** A browser's keyboard overlays the page, which keeps its height. */
function coveredHeight(): number {
  const viewport = globalThis.visualViewport;
  // Zooming in also shrinks the visual viewport, so undo the scale.
  return viewport
    ? Math.max(0, Math.round(globalThis.innerHeight - viewport.height * viewport.scale))
    : 0;
}

function onViewportResize(listener: () => void): () => void {
  const viewport = globalThis.visualViewport;
  viewport?.addEventListener("resize", listener);
  return () => viewport?.removeEventListener("resize", listener);
}
