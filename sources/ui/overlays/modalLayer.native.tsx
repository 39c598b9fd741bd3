/*
 * Shows a layer in React Native's `Modal`, taking the props that the browser's layer declares.
 * Content that must clear the keyboard goes in a separate wrapper, which changes its height with
 * the keyboard.
 */
import type { ReactNode } from "react";
import { Modal } from "react-native";
import { KeyboardAvoidingView } from "react-native-keyboard-controller";
import { useReducedMotionPreference } from "../motion/motionPrimitives";
import type { ModalLayerProps } from "./modalLayer.web";

export function ModalLayer({
  animationType,
  underSystemBars = false,
  ...modal
}: ModalLayerProps): ReactNode {
  // Overrides the caller's `animationType`: under reduced motion a "slide" layer appears at once.
  const isStill = useReducedMotionPreference();
  return (
    <Modal
      {...modal}
      transparent
      animationType={isStill ? "none" : animationType}
      statusBarTranslucent={underSystemBars}
      navigationBarTranslucent={underSystemBars}
    />
  );
}

export function LayerAboveKeyboard({ children }: { readonly children: ReactNode }): ReactNode {
  return (
    <KeyboardAvoidingView
      behavior="height"
      automaticOffset
      keyboardVerticalOffset={0}
      style={{ flex: 1 }}
    >
      {children}
    </KeyboardAvoidingView>
  );
}
