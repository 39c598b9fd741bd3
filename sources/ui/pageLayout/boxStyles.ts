/** Flexbox styles that the page layouts share. */

import { StyleSheet } from "react-native";
import { FontWeights, Typography } from "../tokens/typeScale";

export function centredRow(gap: number) {
  return { flexDirection: "row", alignItems: "center", gap } as const;
}

export const boxStyles = StyleSheet.create({
  /** Takes the free space, and shrinks below the size of its content when there is too little. */
  fill: { flex: 1, minWidth: 0, minHeight: 0 },
  shrink: { flexShrink: 1, minWidth: 0 },
  /** Gives up its width long before its siblings do. */
  shrinkFirst: { flexShrink: 1000, minWidth: 0 },
  semiBold: { fontWeight: FontWeights.semiBold },
  mono: Typography.mono(),
});
