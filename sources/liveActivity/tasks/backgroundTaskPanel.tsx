/*
 * Shows background tasks in two sections, active and finished, each arranged as its own tree of
 * rows. The split comes before the tree is built, so a running child of a finished parent is a
 * root under "Active", and a row's child count covers its own section alone. The panel itself runs
 * one request, the clearing of finished records; stopping, retrying and deleting are left to the
 * rows, which keep their own pending state and error.
 */
import { clearTerminalBackgroundTasks } from "@zanvo/zoda/sync/backgroundTaskActions";
import {
  type BackgroundTask,
  isBackgroundTaskActive,
  isBackgroundTaskTerminal,
} from "@zanvo/zoda/sync/backgroundTaskRecord";
import { Button } from "@zanvo/zoda/ui/controls/uiKit";
import { labelColor } from "@zanvo/zoda/ui/theme/palettes";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ReactElement } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { buildBackgroundTaskHierarchy } from "./backgroundTaskHierarchy";
import { BackgroundTaskRow } from "./backgroundTaskRow";
import { RightRailEmptyState } from "./rightRailSections";
import { useTaskAction } from "./useTaskAction";

export interface BackgroundTaskPanelProps {
  /** Shown in the given order, active ones first. */
  readonly tasks: readonly BackgroundTask[];
  /**
   * Replaces the whole panel, introductory note included, when there are no tasks.
   */
  readonly emptyLabel?: string;
  /** A short name for where a task runs. */
  readonly resolveLocationLabel?: (task: BackgroundTask) => string | null;
}

/** Lists background tasks and lets the user stop, retry and delete them. It fills its parent. */
export function BackgroundTaskPanel({
  tasks,
  emptyLabel = "No background tasks",
  resolveLocationLabel,
}: BackgroundTaskPanelProps): ReactElement {
  const palette = useZodaTheme();
  // Both hooks are called before the early return for an empty list, because React needs the same
  // hooks in the same order on every render.
  const clearing = useTaskAction<"clear">();
  if (tasks.length === 0) return <RightRailEmptyState icon="microchip" title={emptyLabel} />;

  // Keyed by task id, so a row keeps its pending request and its error when the order within its
  // section changes.
  const rowsOf = (part: readonly BackgroundTask[]) =>
    buildBackgroundTaskHierarchy(part).map((row) => (
      <BackgroundTaskRow
        key={row.task.id}
        {...row}
        locationLabel={resolveLocationLabel?.(row.task)}
      />
    ));
  // Filtering keeps the given order, which in turn decides the order of roots and of siblings.
  const active = rowsOf(tasks.filter(isBackgroundTaskActive));
  const recent = rowsOf(tasks.filter(isBackgroundTaskTerminal));
  // While the clearing request is pending its button is disabled, which prevents a second press.
  // Its error stands below the rows and outside the "Recent" heading, so it does not depend on
  // finished tasks still being listed.
  return (
    <ScrollView testID="background-task-panel" contentContainerStyle={styles.content}>
      <Text style={[styles.note, { color: palette.muted }]}>
        Durable progress for work running elsewhere. Deleting a finished record does not undo its
        work.
      </Text>
      {active.length > 0 && (
        <View style={styles.sectionHead}>
          <SectionLabel label="Active" />
        </View>
      )}
      {active}
      {recent.length > 0 && (
        <View style={styles.sectionHead}>
          <SectionLabel label="Recent" />
          <Button
            variant="ghost"
            size="xs"
            label={clearing.pending ? "Clearing…" : "Clear all"}
            accessibilityLabel="Clear finished background task records"
            disabled={clearing.pending !== null}
            aimedAt="finished tasks"
            onPress={() => clearing.run("clear", clearTerminalBackgroundTasks)}
          />
        </View>
      )}
      {recent}
      {clearing.error ? (
        <Text role="alert" style={[styles.error, { color: labelColor(palette, palette.danger) }]}>
          {clearing.error}
        </Text>
      ) : null}
    </ScrollView>
  );
}

function SectionLabel({ label }: { readonly label: string }): ReactElement {
  const { muted } = useZodaTheme();
  return <Text style={[styles.note, { color: muted }]}>{label}</Text>;
}

const styles = StyleSheet.create({
  content: { padding: SPACING.md },
  note: Typography.text(11),
  error: Typography.text(10),
  sectionHead: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "space-between",
    marginTop: SPACING.md,
  },
});
