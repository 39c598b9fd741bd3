/** The rows of the live-work sidebar: tree nodes, their todos, and the icon that stands for a root. */
import { lookUp } from "@zanvo/zoda/lib/records";
import type { ProjectProgressStep } from "@zanvo/zoda/sync/apiProjectIntelligence";
import { ControlGlyph, Interactive } from "@zanvo/zoda/ui/controls/uiKit";
import { LineIcon } from "@zanvo/zoda/ui/icons/lineIconWrapper";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { touchHeight } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { Typography } from "@zanvo/zoda/ui/tokens/typeScale";
import type { ComponentProps, ReactElement } from "react";
import { StyleSheet, Text, View, type ViewProps } from "react-native";
import { isTaskKind, type LiveWorkNode } from "./liveWorkTree";
import type { SuiteProject } from "./suiteProjectReads";
import type { SuiteTasks } from "./suiteTasksContext";

/** `workItemId` is empty when the project itself is meant. */
export type OpenWorkItem = (workItemId: string, projectId: string) => void;

/**
 * Shared by the icon row and the full row. The project travels with the node because opening an
 * item needs both ids.
 */
interface NodeProps {
  readonly node: LiveWorkNode;
  readonly project: SuiteProject;
  readonly onOpen: OpenWorkItem;
  /**
   * When this is left out, LiveWorkRow treats every node other than a feature as openable.
   */
  readonly canOpen?: (workItemId: string) => boolean;
}

/**
 * Which rows are expanded is held outside the rows, so it does not depend on a row staying
 * mounted.
 */
interface LiveWorkRowProps extends NodeProps, Pick<SuiteTasks, "expanded" | "toggle"> {
  readonly depth: number;
  /**
   * Set to false for nested rows, which stand below a root of the same project.
   */
  readonly showsProject: boolean;
}

const NODE_INDENT = 12;
const STEP_INDENT = 36;
const INDENT_PER_LEVEL = 10;
const CHEVRON_SIZE = 12;
const DOT_SIZE = 5;
const TITLE_LINE_HEIGHT = 16;

/**
 * Other statuses are deliberately absent: the lookup then gives undefined, which StatusDot draws
 * as a hollow dot.
 */
const STATUS_TONES = { achieved: "success", running: "accent" } as const;
const STEP_MARKERS = {
  achieved: { marker: "●", tone: "success" },
  running: { marker: "◉", tone: "accentText" },
} as const;
/**
 * Used for a step whose status is neither achieved nor running.
 */
const OPEN_STEP_MARKER = { marker: "○", tone: "textFaint" } as const;

/**
 * A feature is opened as its project, which the empty work item id expresses. Other nodes pass
 * their own id.
 */
export function LiveWorkIconRow({ node, project, onOpen }: NodeProps): ReactElement {
  const palette = useZodaTheme();
  return (
    <Interactive
      role="button"
      aria-label={`Open ${node.title}, ${project.title}`}
      title={`${node.title} · ${project.title}`}
      hoverFill
      hitSlop={2}
      style={styles.iconRow}
      onPress={() => onOpen(node.recordKind === "feature" ? "" : node.id, project.id)}
    >
      <ControlGlyph
        name="format-list-checks"
        size={16}
        color={palette[statusTone(node) ?? "textFaint"]}
      />
    </Interactive>
  );
}

export function LiveWorkRow(props: LiveWorkRowProps): ReactElement {
  const { node, project, depth, showsProject, expanded, toggle, onOpen } = props;
  const palette = useZodaTheme();
  // The project id is part of the key, so equal node keys in two projects do not expand together.
  const key = `${project.id}:${node.key}`;
  const isExpanded = expanded.has(key);
  // Used by the chevron and also by the title of a feature, so both carry the same name and do the
  // same thing.
  const disclosure = {
    "aria-label": `${isExpanded ? "Collapse" : "Expand"} ${node.title}`,
    onPress: () => toggle(key),
  };
  const hasContent = node.children.length > 0 || node.steps.length > 0;
  const isFeature = node.recordKind === "feature";
  // A feature is not openable here whatever canOpen would say, and canOpen is not asked about it.
  const isOpenable = !isFeature && (props.canOpen?.(node.id) ?? true);
  // Handed on to the steps as well. When it is undefined they become plain text.
  const open = isOpenable ? () => onOpen(node.id, project.id) : undefined;
  // Has no label of its own, so the button is named by the title and the status line inside it.
  const toggling = { "aria-expanded": isExpanded, onPress: disclosure.onPress };
  // An openable node opens and a feature toggles. Any other node toggles if it has children or
  // steps; otherwise the value is false and PressableIf draws a plain view.
  const press = isOpenable
    ? { "aria-label": `Open ${node.title}`, onPress: open }
    : isFeature
      ? disclosure
      : hasContent && toggling;
  // Also given as the accessibility hint, because the label "Open …" takes the place of the
  // visible text for a screen reader.
  const statusLine = subtitle(node, showsProject ? project.title : null);
  // At depth 2 this is 20, which puts the row's padding at 32 and that of its steps at 56.
  const indent = depth * INDENT_PER_LEVEL;
  // The row renders its children by calling itself with the same props, replacing only the node,
  // the depth and showsProject. Children come before the node's own steps, and neither is rendered
  // while the row is collapsed.
  return (
    <View testID={`pi-live-work-${key}`}>
      <View style={[styles.line, { paddingLeft: NODE_INDENT + indent }]}>
        {hasContent ? (
          <Interactive
            role="button"
            aria-expanded={isExpanded}
            style={styles.disclosure}
            {...disclosure}
          >
            <LineIcon
              name={isExpanded ? "chevron-down" : "chevron-right"}
              size={CHEVRON_SIZE}
              color={palette.textFaint}
            />
          </Interactive>
        ) : (
          <View style={styles.noDisclosure} />
        )}
        <StatusDot node={node} />
        <PressableIf
          press={press}
          style={styles.main}
          accessibilityHint={press ? statusLine : undefined}
        >
          <Text numberOfLines={1} style={[styles.title, { color: palette.text }]}>
            {node.title}
          </Text>
          <Text numberOfLines={1} style={[styles.subtitle, { color: palette.muted }]}>
            {statusLine}
          </Text>
        </PressableIf>
      </View>
      {isExpanded && (
        <>
          {node.children.map((child) => (
            <LiveWorkRow
              key={child.key}
              {...props}
              node={child}
              depth={depth + 1}
              showsProject={false}
            />
          ))}
          {node.steps.map((step) => (
            <StepRow
              key={step.stepId}
              owner={node}
              step={step}
              indent={STEP_INDENT + indent}
              onPress={open}
            />
          ))}
        </>
      )}
    </View>
  );
}

/** A button only where a press does something. */
function PressableIf({
  press,
  ...view
}: ViewProps & {
  readonly press:
    | Pick<ComponentProps<typeof Interactive>, "aria-label" | "aria-expanded" | "onPress">
    | false;
}): ReactElement {
  if (!press) return <View {...view} />;
  // The press props are spread last, so they win over view props of the same name.
  return <Interactive role="button" hoverFill="soft" {...view} {...press} />;
}

function StatusDot({ node }: { readonly node: LiveWorkNode }): ReactElement {
  const palette = useZodaTheme();
  const tone = statusTone(node);
  // The outline is drawn in any case, but the fill only for a node with a tone. Running and
  // achieved work thus shows a solid dot, other work a ring.
  const colors = {
    borderColor: palette[tone ?? "textFaint"],
    backgroundColor: tone && palette[tone],
  };
  return <View style={[styles.dot, colors]} />;
}

/**
 * Pressing a step opens the work item that owns it, since a step has no page of its own to open
 * here. The label names both.
 */
function StepRow({
  owner,
  step,
  indent,
  onPress,
}: {
  readonly owner: LiveWorkNode;
  readonly step: ProjectProgressStep;
  readonly indent: number;
  readonly onPress: (() => void) | undefined;
}): ReactElement {
  const palette = useZodaTheme();
  const { marker, tone } =
    lookUp<{ marker: string; tone: "success" | "accentText" }>(
      STEP_MARKERS,
      step.executionStatus,
    ) ?? OPEN_STEP_MARKER;
  return (
    <PressableIf
      press={
        onPress !== undefined && {
          "aria-label": `Open ${owner.title} todo ${step.title}`,
          onPress,
        }
      }
      style={[styles.step, { paddingLeft: indent }]}
    >
      <Text style={[styles.title, styles.marker, { color: palette[tone] }]}>{marker}</Text>
      <Text style={[styles.title, styles.stepTitle, { color: palette.muted }]}>{step.title}</Text>
    </PressableIf>
  );
}

/** Undefined for work that is neither running nor achieved. */
function statusTone({ status }: LiveWorkNode): "success" | "accent" | undefined {
  return lookUp(STATUS_TONES, status);
}

function subtitle(node: LiveWorkNode, projectTitle: string | null): string {
  const { taskCount, completedSteps, totalSteps } = node;
  return [
    node.status.replaceAll("_", " "),
    taskCount > 0 && !isTaskKind(node.kind) && `${taskCount} ${taskCount === 1 ? "task" : "tasks"}`,
    totalSteps > 0 && `${completedSteps}/${totalSteps} todos`,
    projectTitle,
  ]
    .filter(Boolean)
    .join(" · ");
}

/**
 * The negative margins of the disclosure cancel all of its width except the chevron's 12, which is
 * also the width of noDisclosure. Titles therefore line up with or without a chevron, and a change
 * to one of these sums must be matched in the other. The dot ignores pointer events, so a press on
 * it reaches the disclosure that extends beneath it.
 */
const styles = StyleSheet.create({
  iconRow: { height: 40, alignItems: "center", justifyContent: "center", borderRadius: RADIUS.xs },
  line: {
    flexDirection: "row",
    alignItems: "flex-start",
    gap: SPACING.s,
    paddingRight: SPACING.sm,
  },
  // The chevron alone is too narrow for a finger, so its target also covers the indent and the dot.
  disclosure: {
    alignSelf: "stretch",
    width: NODE_INDENT + CHEVRON_SIZE + SPACING.s + DOT_SIZE,
    marginLeft: -NODE_INDENT,
    marginRight: -(SPACING.s + DOT_SIZE),
    paddingLeft: NODE_INDENT,
    paddingTop: SPACING.s,
    outlineOffset: -2,
  },
  noDisclosure: { width: CHEVRON_SIZE },
  dot: {
    width: DOT_SIZE,
    height: DOT_SIZE,
    borderRadius: DOT_SIZE / 2,
    borderWidth: 1,
    marginTop: SPACING.m,
    pointerEvents: "none",
  },
  main: {
    flex: 1,
    minWidth: 0,
    minHeight: touchHeight(36, 44),
    paddingVertical: SPACING.xs,
    paddingHorizontal: SPACING.xxs,
    borderRadius: RADIUS.xs,
  },
  title: { ...Typography.default(), fontSize: 11, lineHeight: TITLE_LINE_HEIGHT },
  subtitle: { ...Typography.default(), fontSize: 10 },
  step: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.s,
    minHeight: touchHeight(24, 44),
    paddingRight: SPACING.sm,
  },
  marker: { width: 12, textAlign: "center" },
  stepTitle: { flexShrink: 1 },
});
