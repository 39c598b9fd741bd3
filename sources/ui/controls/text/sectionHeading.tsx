/*
 * Renders a section's title with an optional count and, at the other end, an action or a link. The
 * surrounding scope decides between two looks, which differ in styles, in the way the count is
 * shown and in the kind of link. `SectionHeading` reads that choice once and picks the matching
 * style sheet and link element from it. Colours come from the theme at render time.
 */
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { LINK_HIT_SLOP, TextAction } from "../../pageLayout/headings/textAction";
import { useZodaTheme } from "../../theme/zodaThemeHooks";
import { SPACING } from "../../tokens/spacingTokens";
import { Typography } from "../../tokens/typeScale";
import { ControlPressable } from "../interaction";
import { Slot } from "../slot";
import { useUnifiedLook } from "../styles/controlScopes";
import { ControlText } from "./controlText";

export interface SectionHeadingLink {
  readonly label: string;
  readonly onPress: () => void;
  readonly testID?: string;
}

export interface SectionHeadingProps {
  readonly title: string;
  /**
   * A 0 is shown; leave it out to show no count.
   */
  readonly count?: number;
  /** Shown at the heading's end when there is no `action`. */
  readonly link?: SectionHeadingLink;
  readonly action?: ReactNode;
  /** The first heading of a page has no space above it. */
  readonly first?: boolean;
  readonly testID?: string;
}

export function SectionHeading({
  title,
  count,
  link,
  action,
  first = false,
  testID,
}: SectionHeadingProps): ReactElement {
  const { text, muted } = useZodaTheme();
  const isUnified = useUnifiedLook();
  // Both sheets must have the same keys, `heading` and `title`, because the code below reads them
  // without knowing which look is active.
  const look = isUnified ? unifiedStyles : plainStyles;
  const hasCount = count !== undefined;
  // Built even if `action` then takes its place at the end of the heading.
  const linkElement =
    link && (isUnified ? <TextAction {...link} chevron /> : <PlainLink {...link} />);
  // `first` comes last in the list, because it has to override the top margin of the chosen look.
  // In the plain look the count is part of the title's text, as in `Runs 3`; in the unified look
  // it is a smaller, muted text beside it.
  return (
    <View testID={testID} style={[styles.heading, look.heading, first && styles.first]}>
      <View style={styles.titleGroup}>
        <Text role="heading" aria-level={2} style={[styles.title, look.title, { color: text }]}>
          {hasCount && !isUnified ? `${title} ${count}` : title}
        </Text>
        {hasCount && isUnified && (
          <ControlText size={12} color={muted}>
            {count}
          </ControlText>
        )}
      </View>
      <Slot>{action || linkElement}</Slot>
    </View>
  );
}

/**
 * The link of the plain look. Its accessible name is the bare label, so the `›` in front is not
 * read out. `onPress` is wrapped so that the caller's function gets no press event as an argument.
 */
function PlainLink({ label, onPress, testID }: SectionHeadingLink): ReactElement {
  return (
    <ControlPressable
      role="link"
      aria-label={label}
      testID={testID}
      hitSlop={LINK_HIT_SLOP}
      onPress={() => onPress()}
    >
      <ControlText size={13} color={useZodaTheme().muted}>{`› ${label}`}</ControlText>
    </ControlPressable>
  );
}

const styles = StyleSheet.create({
  heading: {
    flexDirection: "row",
    justifyContent: "space-between",
    gap: SPACING.md,
    marginBottom: SPACING.m,
  },
  first: { marginTop: 0 },
  titleGroup: {
    flexDirection: "row",
    alignItems: "baseline",
    gap: SPACING.s,
    flexShrink: 1,
    minWidth: 0,
  },
  title: { flexShrink: 1, minWidth: 0 },
});

const plainStyles = StyleSheet.create({
  heading: { alignItems: "baseline", marginTop: SPACING["4xl"] },
  title: Typography.text(16, "semiBold"),
});

const unifiedStyles = StyleSheet.create({
  heading: { alignItems: "center", marginTop: 22 },
  title: Typography.text(17, "semiBold"),
});
