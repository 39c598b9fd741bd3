/** The small labels that the diff disclosure and the edited-files summary share. */
import { useAgentUiTheme, useCodeStyle } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import type { DiffStats } from "@zanvo/zoda/agentChat/shared/unifiedDiff";
import type { ReactElement } from "react";
import {
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { panelStyles } from "./panelStyles";

/**
 * One count of zero is still shown, so 3 additions and no deletions give "+3" and "-0". Only when
 * both are zero does it render nothing.
 */
export function LineCounts({
  stats,
  added,
  removed,
  style,
}: {
  readonly stats: DiffStats;
  /**
   * A text colour, like removed, and not a number of lines.
   */
  readonly added: string;
  readonly removed: string;
  readonly style?: StyleProp<ViewStyle>;
}): ReactElement | null {
  // The hook has to run before the early return, or the order of hooks would change when the
  // counts go from zero to something.
  const count = [useCodeStyle(), styles.count];
  // Nothing is known of the lines of a file that was only moved or deleted.
  if (stats.additions + stats.deletions === 0) return null;
  return (
    <View style={[styles.counts, style]}>
      <Text style={[count, { color: added }]}>{`+${stats.additions}`}</Text>
      <Text style={[count, { color: removed }]}>{`-${stats.deletions}`}</Text>
    </View>
  );
}

/**
 * The capitals come from the style alone, so text keeps its own case. The kind style follows the
 * theme's label style and overrides its size and weight.
 */
export function KindLabel({
  text,
  color,
}: {
  readonly text: string;
  readonly color: string;
}): ReactElement {
  return <Text style={[useAgentUiTheme().typography.label, styles.kind, { color }]}>{text}</Text>;
}

/**
 * The caller's style comes last, so it can override the padding and add a colour or border.
 */
export function MovedTo({
  path,
  style,
}: {
  readonly path: string;
  readonly style: StyleProp<TextStyle>;
}): ReactElement {
  return (
    <Text
      style={[useCodeStyle(), panelStyles.code, styles.moved, style]}
    >{`moved to ${path}`}</Text>
  );
}

const styles = StyleSheet.create({
  counts: { flexDirection: "row", gap: 6 },
  count: { fontSize: 12, fontWeight: "700" },
  kind: { fontSize: 10, fontWeight: "700", letterSpacing: 0.4, textTransform: "uppercase" },
  moved: { paddingHorizontal: 10, paddingVertical: 6 },
});
