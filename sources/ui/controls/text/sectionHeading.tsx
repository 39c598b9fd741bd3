import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { Typography } from "../../tokens/typeScale";
import { Slot } from "../slot";

export interface SectionHeadingProps {
  readonly title: string;
  /** At the heading's end. */
  readonly action?: ReactNode;
  /** The first heading of its page has no room above it. */
  readonly first?: boolean;
}

/** The heading of a part of a page, in the unified look. */
export function SectionHeading({
  title,
  action,
  first = false,
}: SectionHeadingProps): ReactElement {
  const { text } = useZodaTheme();
  return (
    <View style={[styles.heading, !first && styles.roomAbove]}>
      <Text role="heading" aria-level={2} style={[styles.title, { color: text }]}>
        {title}
      </Text>
      <Slot>{action}</Slot>
    </View>
  );
}

const styles = StyleSheet.create({
  heading: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "space-between",
    gap: SPACING.md,
    marginBottom: SPACING.m,
  },
  roomAbove: { marginTop: 22 },
  title: { ...Typography.text(17, "semiBold"), flexShrink: 1, minWidth: 0 },
});
