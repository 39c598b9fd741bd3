/*
 * Shows one file edit as a collapsible row with the path as its title and the kind and line counts
 * at its end. The panel holds an optional line with the new path and below it whatever renderDiff
 * returns. Counts and diff view are both memoized on the two texts, so a render for another reason
 * does not compute them again.
 */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import type { AgentDiffContainerProps } from "@zanvo/zoda/agentChat/shared/diffContainer";
import { calculateUnifiedDiff, type DiffStats } from "@zanvo/zoda/agentChat/shared/unifiedDiff";
import { memo, type ReactNode, useMemo } from "react";
import { View } from "react-native";
import { KindLabel, LineCounts, MovedTo } from "./changeLabels";
import { panelStyles } from "./panelStyles";
import { AgentToolDisclosure, type AgentToolDisclosureProps } from "./toolDisclosure";

export interface AgentDiffDisclosureProps
  extends AgentDiffContainerProps,
    Pick<AgentToolDisclosureProps, "defaultExpanded" | "part" | "renderChevron"> {
  readonly filePath: string;
  readonly kindLabel?: string;
  /**
   * Null or an empty string leaves out the line about the move.
   */
  readonly movePath?: string | null;
  /** Computed from the two texts when absent. */
  readonly stats?: DiffStats;
  /**
   * Should keep its identity between renders, since a new function makes the diff view be built
   * again. Both display flags arrive filled in, as true unless the caller set them.
   */
  readonly renderDiff: (diff: Required<AgentDiffContainerProps>) => ReactNode;
}

/** One file edit: its path and line counts, opening onto the host's diff view. */
export const AgentDiffDisclosure = memo(function AgentDiffDisclosure({
  filePath,
  oldText,
  newText,
  kindLabel,
  movePath,
  stats,
  showLineNumbers = true,
  showPlusMinusSymbols = true,
  renderDiff,
  ...disclosure
}: AgentDiffDisclosureProps) {
  const { colors } = useAgentUiTheme();
  // Given stats spare the comparison of the two texts, which can be costly for long files.
  const counts = useMemo(
    () => stats ?? calculateUnifiedDiff(oldText, newText, 3).stats,
    [stats, oldText, newText],
  );
  // Runs during render whether the disclosure is open or shut.
  const diff = useMemo(
    () => renderDiff({ oldText, newText, showLineNumbers, showPlusMinusSymbols }),
    [renderDiff, oldText, newText, showLineNumbers, showPlusMinusSymbols],
  );
  const trailing = (
    <>
      {kindLabel ? <KindLabel text={kindLabel} color={colors.textSecondary} /> : null}
      <LineCounts stats={counts} added={colors.accent} removed={colors.danger} />
    </>
  );
  // Shared by the panel and the line about the move, so that the frame and the divider have the
  // same colour.
  const outline = { borderColor: colors.border };
  return (
    <AgentToolDisclosure {...disclosure} title={filePath} trailing={trailing}>
      <View style={[panelStyles.panel, outline, { backgroundColor: colors.surface }]}>
        {movePath ? (
          <MovedTo
            path={movePath}
            style={[outline, { borderBottomWidth: 1, color: colors.textSecondary }]}
          />
        ) : null}
        {diff}
      </View>
    </AgentToolDisclosure>
  );
});
