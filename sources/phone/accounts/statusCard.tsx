/*
 * Lays out an icon, a heading with optional text, and optional trailing content in one row. It
 * keeps no state: the caller passes new words as the wait goes on, and the polite live region lets
 * a screen reader announce them without interrupting.
 */
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES, Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";

/** A card that tells the user what a setup page is waiting for. */
export function StatusCard({
  icon,
  heading,
  text,
  children,
}: {
  readonly icon: string;
  readonly heading: string;
  /**
   * Null and an empty string both leave the line out, so no gap appears under the heading.
   */
  readonly text: string | null;
  /** Rendered at the trailing edge. */
  readonly children?: ReactNode;
}): ReactElement {
  const { card, muted, textBright } = useZodaTheme();
  return (
    <View aria-live="polite" style={[styles.card, { backgroundColor: card }]}>
      <ControlGlyph name={icon} size={18} />
      <View style={styles.words}>
        <Text style={[styles.heading, { color: textBright }]}>{heading}</Text>
        {text ? <Text style={[styles.text, { color: muted }]}>{text}</Text> : null}
      </View>
      {children}
    </View>
  );
}

/**
 * `flex` with a zero `minWidth` lets the words shrink and wrap, so long text does not push the
 * trailing content out of the card.
 */
const styles = StyleSheet.create({
  card: {
    alignSelf: "stretch",
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.md,
    borderRadius: RADIUS.card,
    padding: SPACING.xl,
  },
  words: { flex: 1, minWidth: 0, gap: SPACING.xxs },
  heading: Typography.text(FONT_SIZES.body, "semiBold"),
  text: { ...Typography.text(FONT_SIZES.sm), lineHeight: 20 },
});
