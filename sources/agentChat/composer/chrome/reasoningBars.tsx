/*
 * Draws a reasoning effort as a row of rising bars and holds the table that gives each effort its
 * name and level. The drawing looks up the level by key and colours that many bars, counted from
 * the shortest.
 */
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { useAgentUiTheme } from "../../runtime/agentUiTheme";

/** In the picker's order, with the number of bars that each effort fills. */
export const REASONING_EFFORTS = [
  { key: "auto", name: "Auto", level: 1 },
  { key: "minimal", name: "Minimal", level: 1 },
  { key: "low", name: "Low", level: 1 },
  { key: "medium", name: "Medium", level: 2 },
  { key: "high", name: "High", level: 3 },
  { key: "xhigh", name: "Extra High", level: 4 },
  { key: "max", name: "Max", level: 4 },
  { key: "ultra", name: "Ultra", level: 4 },
] as const;

/**
 * Matches the exact key and returns undefined for an unknown effort, so callers need a fallback.
 */
export function findReasoningEffort(effort: string) {
  return REASONING_EFFORTS.find(({ key }) => key === effort);
}

export interface ReasoningBarsProps {
  readonly effort: string;
  readonly color: string;
  readonly max?: number;
}

export function ReasoningBars({ effort, color, max = 4 }: ReasoningBarsProps): ReactElement {
  const theme = useAgentUiTheme();
  // On a light surface the dark grey would look more filled than the filled bars.
  const unfilled = theme.dark ? "#3a3d42" : theme.colors.border;
  const level = findReasoningEffort(effort)?.level ?? 0;
  // Auto has a single bar, which its level 1 fills. Other efforts get at least 3, even with a
  // smaller `max`; with 3 bars, levels 3 and 4 look alike.
  const count = effort === "auto" ? 1 : Math.max(3, max);
  // Three bars are 4, 7 and 10 high. No two are equal, so the height also serves as the React key.
  const heights = Array.from({ length: count }, (_, index) => 4 + 3 * index);
  return (
    <View aria-hidden style={styles.bars}>
      {heights.map((height, index) => (
        <View
          key={height}
          style={[styles.bar, { height, backgroundColor: index < level ? color : unfilled }]}
        />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  bars: { height: 12, flexDirection: "row", alignItems: "flex-end", gap: 2 },
  bar: { width: 3, borderRadius: 1 },
});
