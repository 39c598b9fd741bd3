/*
 * Simulates the on-screen keyboard for tests with one shared height, which starts at 0, meaning
 * closed. Setting it updates the components that read it.
 */
import { createStore } from "@zanvo/zoda/lib/store";
import { useStore } from "@zanvo/zoda/lib/useStore";
import { createElement, type ReactNode } from "react";
import { View } from "react-native";

const height = createStore(0);

/** Lets tests open the keyboard, or close it with 0. */
export const setMemoryKeyboardHeight = height.set;

export function KeyboardProvider({ children }: { readonly children?: ReactNode }): ReactNode {
  return children;
}

export function useKeyboardHeight(): number {
  return useStore(height);
}

export function AboveKeyboard({ children }: { readonly children?: ReactNode }): ReactNode {
  // A height of 300 leaves 300 units free at the bottom, as in the web form.
  return createElement(View, { style: { flex: 1, paddingBottom: useStore(height) } }, children);
}
