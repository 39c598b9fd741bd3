import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { hasContent } from "./slotContent";

/**
 * Wraps caller-supplied content in its own box. Buttons and badges set `alignSelf` on themselves;
 * the box lets the surrounding control decide their alignment instead.
 */
export function Slot({ children }: { readonly children?: ReactNode }): ReactElement | null {
  return hasContent(children) ? <View style={styles.slot}>{children}</View> : null;
}

const styles = StyleSheet.create({ slot: { maxWidth: "100%" } });
