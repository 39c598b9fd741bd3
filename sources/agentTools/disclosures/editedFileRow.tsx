/*
 * Draws one edited file as a pressable line with its path, labels and counts, and below it the
 * place it moved to and its diff. It keeps no open state: the parent passes `expanded` and changes
 * it through `onToggle`, which lets a list decide how many rows are open. The check for a diff and
 * the row styles are exported because the summary needs the same ones.
 */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import type { DiffStats } from "@zanvo/zoda/agentChat/shared/unifiedDiff";
import { ControlPressable, type ControlPressableProps } from "@zanvo/zoda/ui/controls/interaction";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { KindLabel, LineCounts, MovedTo } from "./changeLabels";
import type { AgentEditedFilesColors } from "./editedFilesColors";

/** A host may add fields of its own: its callbacks get the row back unchanged. */
export interface AgentEditedFileRow extends DiffStats {
  /**
   * Must be unique within a list, since the summary uses it both as the React key and to tell
   * which row is open.
   */
  readonly key: string;
  readonly filePath: string;
  readonly kindLabel?: string;
  readonly movePath?: string | null;
  /** Only false means that the row has no diff. */
  readonly hasDiff?: boolean;
}

/**
 * Goes by the literal false, so a row that leaves the field out can still be opened.
 */
export function hasDiff(row: AgentEditedFileRow): boolean {
  return row.hasDiff !== false;
}

/**
 * The summary hands these options on to its rows as they are, and itself uses only the chevron
 * renderer, for its last line.
 */
export interface EditedFileOptions<Row> {
  readonly showKindLabel?: boolean;
  /** Returning nothing falls back to the default glyph. */
  readonly renderChevron?: (state: {
    readonly expanded: boolean;
    /**
     * A "showMore" chevron is asked for only while rows are hidden, so its `expanded` is false.
     */
    readonly kind: "row" | "showMore";
  }) => ReactNode;
  /** The row's own press handler, enabled state and style win over these. */
  readonly rowGestureProps?: (row: Row) => ControlPressableProps | undefined;
  /**
   * Once this is given, the row loses its button role and its expanded mark, but a press on it
   * still toggles the diff.
   */
  readonly renderRowActions?: (args: { readonly row: Row }) => ReactNode;
  /**
   * Called only while the row is open and has a diff, so a costly diff is not built for closed
   * rows.
   */
  readonly renderDiff: (args: { readonly row: Row }) => ReactNode;
}

export function EditedFile<Row extends AgentEditedFileRow>({
  row,
  expanded,
  onToggle,
  colors,
  showKindLabel = true,
  renderChevron,
  rowGestureProps,
  renderRowActions,
  renderDiff,
}: EditedFileOptions<Row> & {
  readonly row: Row;
  /**
   * Has no effect on a row without a diff.
   */
  readonly expanded: boolean;
  readonly onToggle: () => void;
  readonly colors: AgentEditedFilesColors;
}): ReactElement {
  const { typography } = useAgentUiTheme();
  // A row that cannot open gets no toggle handler and no chevron. It is disabled only if the host
  // gives neither gesture props nor actions, because those have to keep working on it.
  const canOpen = hasDiff(row);
  const secondary = { color: colors.textSecondary };
  const snippet = { backgroundColor: colors.snippetBackground, borderColor: colors.headerBorder };
  return (
    <View>
      <ControlPressable
        // A button must not contain the host's action buttons.
        role={renderRowActions ? undefined : "button"}
        aria-expanded={canOpen && !renderRowActions ? expanded : undefined}
        {...rowGestureProps?.(row)}
        onPress={canOpen ? onToggle : undefined}
        disabled={!canOpen && !rowGestureProps && !renderRowActions}
        style={({ pressed }) => [
          editedFileStyles.row,
          pressed && canOpen && { backgroundColor: colors.rowPressedBackground },
        ]}
      >
        <Text
          numberOfLines={1}
          style={[typography.body, editedFileStyles.label, { color: colors.text }]}
        >
          {row.filePath}
        </Text>
        {showKindLabel && row.kindLabel ? <KindLabel text={row.kindLabel} {...secondary} /> : null}
        <LineCounts
          stats={row}
          added={colors.added}
          removed={colors.removed}
          style={editedFileStyles.counts}
        />
        {renderRowActions?.({ row })}
        <View aria-hidden style={editedFileStyles.chevron}>
          {canOpen &&
            (renderChevron?.({ expanded, kind: "row" }) ?? (
              <Text style={secondary}>{expanded ? "▾" : "›"}</Text>
            ))}
        </View>
      </ControlPressable>
      {row.movePath ? <MovedTo path={row.movePath} style={secondary} /> : null}
      {expanded && canOpen && (
        <View style={[editedFileStyles.snippet, snippet]}>{renderDiff({ row })}</View>
      )}
    </View>
  );
}

/**
 * The summary builds its "show more" line from the same row, label and chevron styles, so both
 * kinds of line stay aligned. The negative outline offset draws the focus ring inside the row,
 * where the clipping card cannot cut it off.
 */
export const editedFileStyles = StyleSheet.create({
  row: {
    minHeight: 38,
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 10,
    outlineOffset: -2,
  },
  label: { flex: 1, fontSize: 13 },
  counts: { width: 72, justifyContent: "flex-end" },
  chevron: { width: 16, alignItems: "center" },
  snippet: { borderTopWidth: StyleSheet.hairlineWidth },
});
