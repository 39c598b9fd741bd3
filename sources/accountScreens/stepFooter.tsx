import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";

export interface StepFooterProps {
  /** Push the buttons to both ends of the row instead of aligning them right. */
  readonly spread?: boolean;
  readonly children: ReactNode;
}

/** The row of navigation buttons at the bottom of a setup step. */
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
