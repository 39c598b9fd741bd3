/*
 * Connects the app's keyboard components to the native keyboard controller library, whose provider
 * has to be mounted above the code that reads the keyboard's state.
 */
import { createElement, type ReactNode } from "react";
import {
  KeyboardAvoidingView,
  KeyboardProvider as Provider,
  useKeyboardState,
} from "react-native-keyboard-controller";

interface KeyboardPartProps {
  readonly children?: ReactNode;
}

export function KeyboardProvider({ children }: KeyboardPartProps): ReactNode {
  return createElement(Provider, null, children);
}

export function useKeyboardHeight(): number {
  // The height counts only while the keyboard is visible, so a closed one gives 0.
  return useKeyboardState(({ isVisible, height }) => (isVisible ? height : 0));
}

export function AboveKeyboard({ children }: KeyboardPartProps): ReactNode {
  return createElement(
    KeyboardAvoidingView,
    { behavior: "padding", automaticOffset: true, style: { flex: 1 } },
    children,
  );
}
