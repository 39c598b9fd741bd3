/*
 * Draws the control under a shortened text that unfolds it or folds it again. It keeps no state:
 * the caller passes the current `isFolded`, and a press only calls `onPress`. The label, the
 * chevron and `aria-expanded` therefore change together once the caller renders it with the other
 * value.
 */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { touchHeight } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { type StyleProp, StyleSheet, Text, type ViewStyle } from "react-native";

/** Stands below a long text of which only a part shows until the reader unfolds it. */
export function FoldToggle({
  isFolded,
  lines = 1,
  onPress,
  style,
}: {
  readonly isFolded: boolean;
  readonly lines?: number;
  readonly onPress: () => void;
  readonly style?: StyleProp<ViewStyle>;
}): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  // With 12 lines the label reads "Show all 12 lines". With 1, the default for callers that do not
  // count, it reads "Show all of it" instead of "all 1 lines".
  const all = lines > 1 ? `all ${lines} lines` : "all of it";
  return (
    <ControlPressable
      role="button"
      aria-expanded={!isFolded}
      onPress={onPress}
      style={[styles.toggle, style]}
    >
      <ControlGlyph name={isFolded ? "chevron-down" : "chevron-up"} size={13} />
      <Text style={[typography.label, styles.label, { color: palette.accentText }]}>
        {isFolded ? `Show ${all}` : "Show less"}
      </Text>
    </ControlPressable>
  );
}

const styles = StyleSheet.create({
  toggle: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.sm,
    minHeight: touchHeight(34, 44),
    outlineOffset: -2,
  },
  label: { fontSize: 12.5, fontWeight: "600" },
});
