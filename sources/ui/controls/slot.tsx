import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { hasContent } from "./slotContent";

/**
 * Where a control places what its caller gives it. Buttons and badges align themselves to the start of what
 * they stand in; in a box of their own, the control around them decides.
 */
export function Slot({ children }: { readonly children?: ReactNode }): ReactElement | null {
  return hasContent(children) ? <View style={styles.slot}>{children}</View> : null;
}

const styles = StyleSheet.create({ slot: { maxWidth: "100%" } });
