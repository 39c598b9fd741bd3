/*
 * Draws one background task: its summary, a line of facts, the actions its state allows and the
 * error of the last action. The buttons of a row share one useTaskAction, so a pending request
 * disables them together and its failure appears in one place. A minute clock feeds the age and
 * the retention, which therefore move on without any change to the task. The summary can be
 * pressed only when the task has a deep link, and the link is turned into a router path by
 * openCanonicalAppDeepLink.
 */
import { useMinuteClock } from "@zanvo/zoda/lib/minuteClock";
import { lookUp } from "@zanvo/zoda/lib/records";
import { router } from "@zanvo/zoda/platform/router";
import {
  cancelBackgroundTask,
  deleteBackgroundTask,
  retryBackgroundTask,
} from "@zanvo/zoda/sync/backgroundTaskActions";
import {
  type BackgroundTask,
  type BackgroundTaskState,
  isBackgroundTaskActive,
} from "@zanvo/zoda/sync/backgroundTaskRecord";
import { Button, ControlGlyph, Interactive } from "@zanvo/zoda/ui/controls/uiKit";
import { labelColor } from "@zanvo/zoda/ui/theme/palettes";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import { openCanonicalAppDeepLink } from "@zanvo/zoda/zoda/deepLinks";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import type { BackgroundTaskHierarchyRow } from "./backgroundTaskHierarchy";
import {
  backgroundTaskDetail,
  backgroundTaskProgress,
  backgroundTaskStateLabel,
  formatBackgroundTaskAge,
  formatBackgroundTaskRetention,
  isInterruptedByRestart,
} from "./backgroundTaskTexts";
import { type TaskAction, useTaskAction } from "./useTaskAction";

/**
 * Extends the hierarchy row, so the panel can spread a row straight into the component.
 */
export interface BackgroundTaskRowProps extends BackgroundTaskHierarchyRow {
  readonly locationLabel?: string | null;
}

/**
 * Serves as the pending marker as well: the button whose action is named there shows the progress
 * wording.
 */
type RowAction = "cancel" | "retry" | "delete";

/**
 * Deeper rows stay at the fourth level's indent, so a long chain does not squeeze the text. Depth
 * 2 gives a margin of 24, and depth 6 gives 48, the same as depth 4.
 */
const MAX_INDENT_DEPTH = 4;
const INDENT = 12;

/**
 * The satisfies clause makes a state without an entry a compile error, while "as const" keeps each
 * tone a literal that can index the palette.
 */
const STATE_LOOKS = {
  waiting_for_user: { icon: "hand-paper", tone: "warn" },
  cancelling: { icon: "minus-circle", tone: "muted" },
  cancelled: { icon: "minus-circle", tone: "muted" },
  succeeded: { icon: "check-circle", tone: "success" },
  failed: { icon: "exclamation-circle", tone: "danger" },
  interrupted: { icon: "exclamation-circle", tone: "danger" },
  queued: { icon: "clock", tone: "accent" },
  running: { icon: "spinner", tone: "accent" },
} as const satisfies Record<BackgroundTaskState, object>;

export function BackgroundTaskRow(props: BackgroundTaskRowProps): ReactElement {
  const { task, depth } = props;
  const palette = useZodaTheme();
  const action = useTaskAction<RowAction>();
  const now = useMinuteClock();
  // The border colour is set for roots too but has no effect there, since only the nested style
  // gives the border a width.
  const indent = {
    marginLeft: Math.min(depth, MAX_INDENT_DEPTH) * INDENT,
    borderLeftColor: palette.border,
  };
  return (
    <View
      testID={`background-task-${task.id}`}
      style={[styles.row, depth > 0 && styles.nested, indent]}
    >
      {task.deepLink ? (
        <Interactive
          role="button"
          aria-label={`Open ${task.title}`}
          hoverFill="soft"
          style={styles.summary}
          onPress={() => void openCanonicalAppDeepLink(task.deepLink, (path) => router.push(path))}
        >
          <TaskSummary task={task} />
        </Interactive>
      ) : (
        <View style={styles.summary}>
          <TaskSummary task={task} />
        </View>
      )}
      <View style={styles.line}>
        <Text numberOfLines={1} style={[styles.small, styles.fill, { color: palette.muted }]}>
          {metaText(props, now)}
        </Text>
        <TaskActions task={task} action={action} />
      </View>
      {action.error ? (
        <Text role="alert" style={[styles.small, { color: labelColor(palette, palette.danger) }]}>
          {action.error}
        </Text>
      ) : null}
    </View>
  );
}

function TaskSummary({ task }: { readonly task: BackgroundTask }): ReactElement {
  const palette = useZodaTheme();
  // A state that is not in the table looks like a running one, while its label still shows the
  // state's own name.
  const { icon, tone } = lookUp(STATE_LOOKS, task.state) ?? STATE_LOOKS.running;
  // A restart changes the icon alone. The tone remains that of an interrupted task.
  const glyph = isInterruptedByRestart(task.state, task.errorZoda) ? "sync-alt" : icon;
  // Text in the accent tone uses the palette's accentText colour. The icon and the bar use the
  // plain tone.
  const stateColor = labelColor(palette, palette[tone === "accent" ? "accentText" : tone]);
  // Detail and progress may each be null, in which case their part of the summary is left out.
  const detail = backgroundTaskDetail(task);
  const progress = backgroundTaskProgress(task);
  return (
    <>
      <View style={styles.line}>
        <ControlGlyph name={glyph} size={13} color={palette[tone]} />
        <Text numberOfLines={1} style={[styles.title, styles.fill, { color: palette.text }]}>
          {task.title}
        </Text>
        <Text style={[styles.small, { color: stateColor }]}>
          {backgroundTaskStateLabel(task.state, task.errorZoda)}
        </Text>
      </View>
      {detail ? (
        <Text
          // Why a task failed stands nowhere else.
          numberOfLines={isBackgroundTaskActive(task) ? 2 : undefined}
          style={[styles.detail, { color: palette.muted }]}
        >
          {detail}
        </Text>
      ) : null}
      {progress ? (
        <>
          <View style={[styles.track, { backgroundColor: palette.card }]}>
            <View
              style={[
                styles.bar,
                { width: `${progress.percent}%`, backgroundColor: palette[tone] },
              ]}
            />
          </View>
          <Text style={[styles.small, { color: palette.muted }]}>{progress.text}</Text>
        </>
      ) : null}
    </>
  );
}

function TaskActions({
  task,
  action: { pending, run },
}: {
  readonly task: BackgroundTask;
  readonly action: TaskAction<RowAction>;
}): ReactElement | null {
  // One pending action blocks the other buttons of the row, so Retry and Delete cannot run side by
  // side for a task.
  const isBusy = pending !== null;
  // An active task offers Stop or nothing, depending on canCancel. It cannot be deleted from here.
  if (isBackgroundTaskActive(task)) {
    // The state is tested beside the pending request because the request may end while the task is
    // still winding down. The button then keeps reading "Stopping…" and stays disabled.
    const isStopping = pending === "cancel" || task.state === "cancelling";
    return task.canCancel ? (
      <TaskActionButton
        label={isStopping ? "Stopping…" : "Stop"}
        accessibilityLabel={`Stop ${task.title}`}
        disabled={isBusy || isStopping}
        onPress={() => run("cancel", () => cancelBackgroundTask(task.id))}
      />
    ) : null;
  }
  // Retry depends on canRetry, whereas Delete has no condition of its own once the task is no
  // longer active.
  return (
    <>
      {task.canRetry && (
        <TaskActionButton
          label={pending === "retry" ? "Retrying…" : "Retry"}
          accessibilityLabel={`Retry ${task.title}`}
          disabled={isBusy}
          onPress={() => run("retry", () => retryBackgroundTask(task.id))}
        />
      )}
      <TaskActionButton
        label={pending === "delete" ? "Deleting…" : "Delete"}
        accessibilityLabel={`Delete ${task.title}`}
        disabled={isBusy}
        onPress={() => run("delete", () => deleteBackgroundTask(task.id))}
      />
    </>
  );
}

function TaskActionButton(props: {
  readonly label: string;
  readonly accessibilityLabel: string;
  readonly disabled: boolean;
  readonly onPress: () => void;
}): ReactElement {
  // The accessible name doubles as aimedAt because it contains the task's title and does not
  // change with the label during a request.
  return <Button variant="secondary" size="xs" aimedAt={props.accessibilityLabel} {...props} />;
}

/**
 * Parts that are false, null or empty are filtered out, so no stray separator appears. Two
 * children, the location "laptop" and an age of five minutes give "2 child tasks · laptop · 5m"
 * for an active task, which has no retention text.
 */
function metaText(
  { task, childCount, locationLabel }: BackgroundTaskRowProps,
  now: number,
): string {
  return [
    childCount > 0 && `${childCount} child ${childCount === 1 ? "task" : "tasks"}`,
    locationLabel,
    formatBackgroundTaskAge(task, now),
    formatBackgroundTaskRetention(task, now),
  ]
    .filter(Boolean)
    .join(" · ");
}

/**
 * In the fill style, the minimum width of 0 lets a long text shrink and be cut off instead of
 * pushing its neighbours out of the line. The track hides its overflow so that the bar follows the
 * rounded ends.
 */
const styles = StyleSheet.create({
  row: { gap: SPACING.xs, paddingVertical: SPACING.sm },
  nested: { borderLeftWidth: 1, paddingLeft: SPACING.s },
  summary: { gap: SPACING.xs, borderRadius: RADIUS.xs },
  line: { flexDirection: "row", alignItems: "center", gap: SPACING.s },
  fill: { flex: 1, minWidth: 0 },
  title: Typography.text(12),
  detail: Typography.text(11),
  small: Typography.text(10),
  track: { height: 4, borderRadius: 2, overflow: "hidden" },
  bar: { height: "100%" },
});
