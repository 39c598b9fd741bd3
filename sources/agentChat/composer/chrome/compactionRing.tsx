/** A ring whose colour shows how full the context window is. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";

/**
 * Gives a whole number from 0 to 100: 100.4 becomes 100 and -3 becomes 0.
 */
export function clampCompactionPercent(percent: number): number {
  return clamp(Math.round(percent), 0, 100);
}

/**
 * Compares the rounded level, the same number the label shows: 89.5 counts as 90 and turns red,
 * 74.4 counts as 74 and stays blue.
 */
function compactionColors(percent: number): { fill: string; label: string } {
  const level = clampCompactionPercent(percent);
  if (level >= 90) return { fill: "#F87171", label: "#FCA5A5" };
  if (level >= 75) return { fill: "#FBBF24", label: "#FCD34D" };
  return { fill: "#0C7BEC", label: "#60A5FA" };
}

export function compactionFillColor(percent: number): string {
  return compactionColors(percent).fill;
}

export function compactionLabelColor(percent: number): string {
  return compactionColors(percent).label;
}

export interface CompactionRingProps {
  readonly percent: number;
  readonly size?: number;
  readonly labelInline?: boolean;
  /**
   * Hides only the visible text; the accessible label still states the level.
   */
  readonly hideLabel?: boolean;
  readonly children?: ReactNode;
}

export function CompactionRing(props: CompactionRingProps): ReactElement {
  const { percent, size = 40, labelInline } = props;
  const { colors, typography } = useAgentUiTheme();
  const level = clampCompactionPercent(percent);
  const { fill, label } = compactionColors(level);
  // A size of 20 with an inline label gives 11, and the default 40 with a stacked one gives 9.
  const fontSize = (size < 28 ? 10 : 9) + (labelInline ? 1 : 0);
  return (
    <View
      accessible
      role="img"
      aria-label={`Context window ${level}% full`}
      style={labelInline ? styles.inline : styles.stacked}
    >
      <View style={disc(size, fill)}>
        <View style={disc(size - 6, colors.surfaceHigh)}>{props.children}</View>
      </View>
      {!props.hideLabel && (
        <Text style={[typography.label, styles.label, { fontSize, color: label }]}>{level}%</Text>
      )}
    </View>
  );
}

/**
 * Rounds a square's corners by half its size to make a circle. The ring is two of these: the inner
 * one is 6 smaller, which leaves a band 3 wide. The band is a full circle at any level, so only
 * its colour changes.
 */
function disc(size: number, backgroundColor: string) {
  return [styles.disc, { width: size, height: size, borderRadius: size / 2, backgroundColor }];
}

const styles = StyleSheet.create({
  stacked: { alignItems: "center", gap: 2 },
  inline: { flexDirection: "row", alignItems: "center", gap: 6 },
  disc: { alignItems: "center", justifyContent: "center" },
  label: { fontWeight: "700" },
});

export { styles as compactionRingStyles };
