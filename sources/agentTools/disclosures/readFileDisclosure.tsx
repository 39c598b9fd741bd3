/*
 * Shows the text of a file inside a tool disclosure, with a button that switches between preview
 * and whole text when the file is long. The open state and the file's limits go into the preview
 * function; its result decides which text the host's renderer gets, whether the toggle shows and
 * what it says. Header and toggle have separate open states, so closing one does not reset the
 * other.
 */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { useAgentDisclosure } from "@zanvo/zoda/agentChat/transcript/transcriptReader";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { memo, type ReactNode, useMemo } from "react";
import { StyleSheet, Text, View } from "react-native";
import {
  type AgentFilePreview,
  type AgentFilePreviewOptions,
  createAgentFilePreview,
} from "./filePreview";
import { panelStyles } from "./panelStyles";
import { type AgentChevronRenderer, AgentToolDisclosure } from "./toolDisclosure";

export interface AgentFileContent {
  /** What to show: the preview or the whole text. */
  readonly text: string;
  /**
   * The whole text, even while `text` holds only its first lines.
   */
  readonly content: string;
  readonly path?: string | null;
  /**
   * False for a short file, whose `text` is already complete.
   */
  readonly showingPreview: boolean;
}

export interface AgentReadFileDisclosureProps extends AgentFilePreviewOptions {
  readonly path?: string | null;
  readonly content: string;
  /**
   * Without it, the title names the path, or says "Read file" if the path is missing or empty.
   */
  readonly title?: string;
  /**
   * Its result is memoized. Pass a stable function, or it runs on each render; values it takes
   * from elsewhere do not refresh the body unless the function changes too.
   */
  readonly renderContent: (file: AgentFileContent) => ReactNode;
  /** Adds the open button. */
  readonly onOpenFullView?: () => void;
  readonly openFullViewLabel?: string;
  readonly renderOpenIcon?: (look: { readonly color: string }) => ReactNode;
  readonly renderToggleIcon?: (look: {
    readonly color: string;
    readonly expanded: boolean;
  }) => ReactNode;
  readonly renderChevron?: AgentChevronRenderer;
}

/** A file that the agent read, cut to a preview when it is long. */
export const AgentReadFileDisclosure = memo(function AgentReadFileDisclosure({
  path,
  content,
  title = `Read ${path || "file"}`,
  previewLines,
  collapseAfterLines,
  renderContent,
  onOpenFullView,
  openFullViewLabel = "Open file in full view",
  renderOpenIcon,
  renderToggleIcon,
  renderChevron,
}: AgentReadFileDisclosureProps) {
  const { colors, typography } = useAgentUiTheme();
  // Kept here rather than in the body, which is unmounted when the header closes. The part name
  // separates this state from that of the header.
  const { isOpen: showsAll, toggle } = useAgentDisclosure(false, "whole file");
  // The two limits are listed singly because the options object is new on each render and would
  // defeat the memo.
  const preview = useMemo(
    () => createAgentFilePreview(content, showsAll, { previewLines, collapseAfterLines }),
    [content, showsAll, previewLines, collapseAfterLines],
  );
  const { text, isLong } = preview;
  // `showsAll` starts out false for short files as well, so length has to be checked too.
  const showingPreview = isLong && !showsAll;
  const body = useMemo(
    () => renderContent({ text, content, path, showingPreview }),
    [renderContent, text, content, path, showingPreview],
  );
  const color = colors.textSecondary;
  return (
    <AgentToolDisclosure title={title} renderChevron={renderChevron}>
      <View style={[panelStyles.panel, { borderColor: colors.border }]}>
        {onOpenFullView && (
          <ControlPressable
            role="button"
            aria-label={openFullViewLabel}
            hitSlop={6}
            onPress={onOpenFullView}
            style={({ hovered }) => [
              styles.open,
              { backgroundColor: hovered ? colors.surfaceSelected : colors.surfacePressed },
            ]}
          >
            {renderOpenIcon?.({ color })}
          </ControlPressable>
        )}
        {body}
        {isLong && (
          <ControlPressable
            role="button"
            aria-expanded={showsAll}
            onPress={toggle}
            style={({ hovered }) => [styles.toggle, hovered && styles.faded]}
          >
            {renderToggleIcon?.({ color, expanded: showsAll })}
            <Text style={[typography.label, styles.toggleLabel, { color }]}>
              {toggleLabel(preview, showsAll)}
            </Text>
          </ControlPressable>
        )}
      </View>
    </AgentToolDisclosure>
  );
});

/**
 * With 17 lines and a preview of 12 it says "Show 5 more lines"; with a preview of 16, "Show 1
 * more line". Large numbers are grouped by locale.
 */
function toggleLabel({ totalLines, hiddenLineCount }: AgentFilePreview, showsAll: boolean): string {
  // Comes first because the hidden count is 0 once the whole text shows.
  if (showsAll) return `Collapse (showing all ${totalLines.toLocaleString()} lines)`;
  return `Show ${hiddenLineCount.toLocaleString()} more line${hiddenLineCount === 1 ? "" : "s"}`;
}

/**
 * The open button floats over the corner of the panel. It stands before the body in the tree, so
 * it needs the `zIndex` to stay on top.
 */
const styles = StyleSheet.create({
  open: {
    position: "absolute",
    top: 6,
    right: 6,
    zIndex: 1,
    width: 26,
    height: 26,
    borderRadius: 6,
    alignItems: "center",
    justifyContent: "center",
  },
  toggle: {
    minHeight: 32,
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    paddingHorizontal: 10,
    outlineOffset: -2,
  },
  toggleLabel: { fontSize: 12 },
  faded: { opacity: 0.75 },
});
