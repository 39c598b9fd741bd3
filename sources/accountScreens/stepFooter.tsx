import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";

export interface StepFooterProps {
  /** Sets the buttons at the line's two ends in place of the right one. */
  readonly spread?: boolean;
  readonly children: ReactNode;
}

/** The buttons that lead out of a setup step. */
export function StepFooter({ spread = false, children }: StepFooterProps): ReactElement {
  const { border } = useZodaTheme();
  return (
    <View
      style={[
        styles.footer,
        { borderTopColor: border, justifyContent: spread ? "space-between" : "flex-end" },
      ]}
    >
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  footer: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    gap: SPACING.md,
    marginTop: SPACING["4xl"],
    paddingTop: SPACING.xl,
    borderTopWidth: 1,
  },
});
