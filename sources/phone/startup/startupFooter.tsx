/*
 * Shows the product name and version at the end of the start-up pages. The inner row can stand
 * alone; the page footer wraps it with the space needed at the bottom edge.
 */
import { startupVersionLabel } from "@zanvo/zoda/appVersion/appVersion";
import { useWindowInsets } from "@zanvo/zoda/ui/overlays/windowInsets";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";

/** The footer at the bottom of a start-up page, above the system navigation bar. */
export function StartupPageFooter(): ReactElement {
  // The padding is this inset plus the regular spacing, but at least 48, so the text keeps its
  // distance on screens with a small inset or none.
  const { bottom } = useWindowInsets();
  return (
    <View style={[styles.pageFooter, { paddingBottom: Math.max(bottom + SPACING.xl, 48) }]}>
      <StartupFooter />
    </View>
  );
}

/** The last line of the phone's start-up pages: the product and its version. */
export function StartupFooter(): ReactElement {
  const { muted, textSubtle } = useZodaTheme();
  // Read once for both the visible text and the accessible label, so the two agree.
  const version = startupVersionLabel();
  return (
    <View style={styles.row}>
      <Text style={[styles.text, { color: textSubtle }]}>
        {"Zanvo "}
        <Text style={{ color: muted }}>Zoda</Text>
      </Text>
      <Text
        testID="mobile-version"
        aria-label={`Zanvo Zoda version ${version}`}
        style={[styles.text, styles.version, { color: muted }]}
      >
        {`Version ${version}`}
      </Text>
    </View>
  );
}

/**
 * The automatic top margin takes up the free height of a column, which pushes the footer to its
 * end. The version may shrink, so a long one wraps instead of overflowing the row.
 */
const styles = StyleSheet.create({
  pageFooter: { marginTop: "auto", paddingHorizontal: SPACING["4xl"] },
  row: {
    width: "100%",
    flexDirection: "row",
    justifyContent: "space-between",
    gap: SPACING.xl,
  },
  text: Typography.text(FONT_SIZES.sm),
  version: { flexShrink: 1, textAlign: "right" },
});
