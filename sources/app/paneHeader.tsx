/*
 * Lays out the top of a pane and the labels of the sections below it. The header is one row: an
 * optional leading element, then the title with its subtitle, then the actions passed as children.
 * Both components take their colours from the theme and their distances from the shared spacing.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { NavigationSectionLabel } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { FONT_SIZES } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";

/**
 * A minimum, not a fixed height: a subtitle or a title of several lines can make the header
 * taller.
 */
export const PANE_HEADER_HEIGHT = 56;

export interface PaneHeaderProps {
  readonly title: string;
  /**
   * An empty string counts as no subtitle and takes up no line.
   */
  readonly subtitle?: string | undefined;
  readonly titleLines?: number;
  readonly leading?: ReactNode;
  /** The pane's actions, at the end of the row. */
  readonly children?: ReactNode;
}

export function PaneHeader({
  title,
  subtitle,
  titleLines = 1,
  leading,
  children,
}: PaneHeaderProps): ReactElement {
  const { border, textBright, muted } = useZodaTheme();
  return (
    <View style={[styles.header, { borderBottomColor: border }]}>
      {leading}
      <View style={styles.titles}>
        <View role="heading">
          <ControlText
            size={FONT_SIZES.body}
            color={textBright}
            numberOfLines={titleLines}
            style={styles.title}
          >
            {title}
          </ControlText>
        </View>
        {subtitle ? (
          <ControlText size={FONT_SIZES.xs} color={muted}>
            {subtitle}
          </ControlText>
        ) : null}
      </View>
      <View style={styles.actions}>{children}</View>
    </View>
  );
}

/**
 * Its heading has level 2, so that assistive technology can tell it from a top-level heading.
 */
export function PaneSection({ title }: { readonly title: string }): ReactElement {
  return (
    <View role="heading" aria-level={2} style={styles.section}>
      <NavigationSectionLabel color={useZodaTheme().muted}>{title}</NavigationSectionLabel>
    </View>
  );
}

/**
 * The titles take the width that the other parts leave. Their `minWidth` of 0 lets a long title
 * shrink and be cut off instead of pushing the actions out of the row.
 */
const styles = StyleSheet.create({
  header: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.xs,
    minHeight: PANE_HEADER_HEIGHT,
    paddingHorizontal: SPACING.sm,
    paddingVertical: SPACING.xs,
    borderBottomWidth: 1,
  },
  section: { paddingHorizontal: SPACING.sm, paddingTop: SPACING.md, paddingBottom: SPACING.xs },
  titles: { flex: 1, minWidth: 0, paddingHorizontal: SPACING.sm },
  actions: { flexDirection: "row", alignItems: "center", gap: SPACING.xs },
  title: { fontWeight: "600" },
});
