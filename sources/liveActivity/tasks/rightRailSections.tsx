/** The headers, body style, and empty and loading states of the right rail's stacked sections. */
import type { ControlEmptyStateProps } from "@zanvo/zoda/ui/controls/feedback/notices";
import { PaintedSpinner } from "@zanvo/zoda/ui/controls/feedback/statusMarks";
import { EmptyState, Interactive } from "@zanvo/zoda/ui/controls/uiKit";
import { OutlineIcon } from "@zanvo/zoda/ui/icons/outlineIconWrapper";
import { ZODA_THEME } from "@zanvo/zoda/ui/theme/zodaTheme";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { createContext, type ReactElement, type ReactNode, useState } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";

/** Spread this while rendering, `{...RIGHT_RAIL_SECTION_BODY}`, to get the current theme's background. */
export const RIGHT_RAIL_SECTION_BODY: ViewStyle = {
  flex: 1,
  minHeight: 0,
  // A getter, so that each read, including the one a spread makes, takes the theme's background at
  // that moment. A copy kept between renders would hold on to the old colour.
  get backgroundColor() {
    return ZODA_THEME.background;
  },
};

/** Lets a rail tell its sections how much height they share. */
export const RightRailSectionLayoutContext = createContext<{ readonly height: number } | null>(
  null,
);

export interface RightRailSectionHeaderProps {
  readonly title: string;
  /**
   * The parent owns this state: the header only draws it and reports presses through `onToggle`.
   */
  readonly collapsed: boolean;
  readonly onToggle: () => void;
  readonly rightContent?: ReactNode;
  readonly testId?: string;
}

/**
 * Hovering is tracked on the whole header, so the background also changes while the pointer is
 * over `rightContent`. Only the chevron and title form the button; controls in `rightContent` sit
 * beside it and do not toggle the section.
 */
export function RightRailSectionHeader({
  title,
  collapsed,
  onToggle,
  rightContent,
  testId,
}: RightRailSectionHeaderProps): ReactElement {
  const { hover, hoverSoft, muted } = useZodaTheme();
  const [hovered, setHovered] = useState(false);
  const colors = { backgroundColor: hovered ? hoverSoft : hover, borderBottomColor: hoverSoft };
  return (
    <View
      style={[styles.header, colors]}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <Interactive
        role="button"
        aria-label={`${collapsed ? "Expand" : "Collapse"} ${title}`}
        testID={testId}
        nativeID={testId}
        hitSlop={6}
        style={styles.toggle}
        onPress={() => onToggle()}
      >
        <OutlineIcon
          name={collapsed ? "chevron-forward" : "chevron-down"}
          size={20}
          color={muted}
        />
        <Text numberOfLines={1} style={[styles.title, { color: muted }]}>
          {title}
        </Text>
      </Interactive>
      {rightContent ? <View style={styles.rightContent}>{rightContent}</View> : null}
    </View>
  );
}

/**
 * Shares `styles.header` with the collapsible header, so both have the same minimum height and
 * padding, but it has no hover or toggle. `style` comes last and can override layout and colours.
 */
export function RightRailStaticHeader({
  children,
  testId,
  style,
}: {
  readonly children?: ReactNode;
  readonly testId?: string;
  readonly style?: StyleProp<ViewStyle>;
}): ReactElement {
  const { hover, hoverSoft } = useZodaTheme();
  const colors = { backgroundColor: hover, borderBottomColor: hoverSoft };
  return (
    <View testID={testId} nativeID={testId} style={[styles.header, colors, style]}>
      {children}
    </View>
  );
}

/**
 * Each bound belongs to the larger size: 560 gives 96 and 559 gives 72, while 200 gives 56 and 199
 * gives 42.
 */
export function rightRailEmptyIconSize(height: number): number {
  if (height >= 560) return 96;
  if (height >= 360) return 72;
  return height >= 200 ? 56 : 42;
}

/**
 * `iconSize` is not offered, because the component works it out from its height.
 */
export interface RightRailEmptyStateProps
  extends Pick<
    ControlEmptyStateProps,
    "icon" | "title" | "detail" | "tone" | "actionLabel" | "onAction" | "actionVariant" | "style"
  > {
  /** Accepted but not rendered: the kit's empty state has no icon in its button. */
  readonly actionIcon?: string;
}

/** Fills a section. The icon grows with the available height. */
export function RightRailEmptyState({
  style,
  actionVariant = "secondary",
  ...content
}: RightRailEmptyStateProps): ReactElement {
  // Starts at 0, so the first render uses the 42 icon until layout reports a height. Rounding
  // absorbs sub-pixel changes: 359.6 and 360.2 both become 360 and give the 72 icon.
  const [height, setHeight] = useState(0);
  return (
    <View
      style={[styles.state, style]}
      onLayout={({ nativeEvent }) => setHeight(Math.round(nativeEvent.layout.height))}
    >
      <EmptyState
        {...content}
        actionVariant={actionVariant}
        iconSize={rightRailEmptyIconSize(height)}
        style={styles.fill}
      />
    </View>
  );
}

/**
 * The default applies only when `label` is left out; null and an empty string pass through and
 * hide the text. The accessibility label falls back for both, so the indicator alone still has a
 * name.
 */
export function RightRailLoadingState({
  label = "Loading…",
  style,
}: {
  /** Null or empty shows the indicator alone. */
  readonly label?: string | null;
  readonly style?: StyleProp<ViewStyle>;
}): ReactElement {
  const { muted } = useZodaTheme();
  return (
    <View
      role="progressbar"
      aria-label={label || "Loading…"}
      style={[styles.state, styles.centred, style]}
    >
      <PaintedSpinner size="small" color={muted} />
      {label ? <Text style={[styles.loadingText, { color: muted }]}>{label}</Text> : null}
    </View>
  );
}

/**
 * In `toggle`, the negative margin and equal padding cancel out for the content but stretch the
 * press area to the header's left edge. `title` may shrink and `rightContent` may not, so a long
 * title is cut before the controls are squeezed.
 */
const styles = StyleSheet.create({
  header: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    minHeight: 46,
    paddingHorizontal: SPACING.md,
    borderBottomWidth: 1,
  },
  toggle: {
    flex: 1,
    minWidth: 0,
    alignSelf: "stretch",
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    marginLeft: -SPACING.md,
    paddingLeft: SPACING.md,
    outlineOffset: -2,
  },
  title: { ...Typography.text(11), flexShrink: 1 },
  rightContent: { flexDirection: "row", alignItems: "center", flexShrink: 0, gap: SPACING.s },
  state: { flex: 1, minHeight: 0, alignSelf: "stretch", paddingHorizontal: SPACING.xl },
  fill: { flex: 1 },
  centred: { alignItems: "center", justifyContent: "center", gap: SPACING.sm },
  loadingText: { ...Typography.default(), fontSize: 12 },
});
