/*
 * Shows a card with a counted title, line totals, a list of file rows and, while some rows are
 * hidden, a line that reveals them. Two pieces of state drive it: whether all rows show, and the
 * key of the one open diff. A press on a row moves or clears that key, while the review button
 * reveals all rows and makes sure that a diff is open if there is one. Colors are resolved once
 * here and passed down to the rows.
 */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { useAgentTranscriptReaderIntent } from "@zanvo/zoda/agentChat/transcript/readerIntent";
import { useAgentDisclosure } from "@zanvo/zoda/agentChat/transcript/transcriptReader";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { memo, type ReactNode, useMemo, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { LineCounts } from "./changeLabels";
import {
  type AgentEditedFileRow,
  EditedFile,
  type EditedFileOptions,
  editedFileStyles,
  hasDiff,
} from "./editedFileRow";
import { type AgentEditedFilesColors, editedFilesColors } from "./editedFilesColors";

export interface AgentEditedFilesSummaryProps<Row> extends EditedFileOptions<Row> {
  /**
   * Shown in the given order. The totals are computed again when the array itself changes, so a
   * list edited in place would keep its old sums.
   */
  readonly files: readonly Row[];
  /**
   * With 4 files and a count of 3, one row is hidden. A count of at least the number of files
   * hides none and leaves out the "show more" line.
   */
  readonly initialVisibleCount?: number;
  /** Replaces the counted title. */
  readonly title?: string;
  readonly showReviewButton?: boolean;
  /** Opens the first row with a diff when the summary first shows. */
  readonly initiallyExpanded?: boolean;
  readonly reviewLabel?: string;
  /**
   * Gets the number of hidden rows, which is at least 1.
   */
  readonly showMoreLabel?: (hiddenCount: number) => string;
  readonly colors?: Partial<AgentEditedFilesColors>;
}

function EditedFilesSummary<Row extends AgentEditedFileRow>({
  files,
  initialVisibleCount = 3,
  title = `Edited ${files.length} ${fileNoun(files.length)}`,
  showReviewButton = true,
  initiallyExpanded = true,
  reviewLabel = "Review",
  showMoreLabel = (count) => `Show ${count} more ${fileNoun(count)}`,
  colors: givenColors,
  ...rowOptions
}: AgentEditedFilesSummaryProps<Row>): ReactNode {
  const theme = useAgentUiTheme();
  const colors = editedFilesColors(theme.colors, givenColors);
  // Searches hidden rows too, and gives null if no file has a diff.
  const firstDiffKey = () => files.find(hasDiff)?.key ?? null;
  // `showAll` is really a toggle and would hide the rows again on a second call. Both callers use
  // it only while rows are still hidden.
  const { isOpen: showsAll, toggle: showAll } = useAgentDisclosure(false, "all edited files");
  const signalReaderIntent = useAgentTranscriptReaderIntent();
  // The initial key is chosen once, on the first render. Files that arrive later do not open by
  // themselves.
  const [openKey, setOpenKey] = useState(() => (initiallyExpanded ? firstDiffKey() : null));
  // Sums cover all files, including those behind the "show more" line.
  const totals = useMemo(
    () => ({
      additions: files.reduce((sum, file) => sum + file.additions, 0),
      deletions: files.reduce((sum, file) => sum + file.deletions, 0),
    }),
    [files],
  );
  // Has to stay below the hooks, since React needs the same hooks on each render even when the
  // list changes between empty and filled.
  if (files.length === 0) return null;

  function toggleDiff(key: string): void {
    // Pressing the open row closes it; pressing another one replaces the open key, which is how at
    // most one diff stays open.
    const isOpening = key !== openKey;
    // Only opening is reported as a reader's action; closing is not.
    if (isOpening) signalReaderIntent();
    setOpenKey(isOpening ? key : null);
  }

  function review(): void {
    if (!showsAll) showAll();
    // Looks the key up in the current files instead of testing for null, so the key of a file that
    // has since left the list counts as nothing open. A diff that is open stays as it is.
    if (!files.some((file) => file.key === openKey)) setOpenKey(firstDiffKey());
  }

  // The open key may belong to a row that is cut off here; its diff then appears once all rows
  // show.
  const visible = showsAll ? files : files.slice(0, initialVisibleCount);
  const hiddenCount = files.length - visible.length;
  // Shared by the title, the review button and the "show more" line. The title adds its own color
  // after it, and the later entry wins.
  const label = [theme.typography.label, { color: colors.text }];
  return (
    <View style={[styles.card, { backgroundColor: colors.cardBackground }]}>
      <View style={[styles.header, { borderColor: colors.headerBorder }]}>
        <View style={styles.heading}>
          <Text style={[label, styles.title, { color: colors.title }]}>{title}</Text>
          <LineCounts stats={totals} added={colors.added} removed={colors.removed} />
        </View>
        {showReviewButton && (
          <ControlPressable
            role="button"
            onPress={review}
            style={({ pressed }) => [
              styles.review,
              { backgroundColor: colors.reviewBackground, borderColor: colors.reviewBorder },
              pressed && styles.dimmed,
            ]}
          >
            <Text style={[label, styles.reviewLabel]}>{reviewLabel}</Text>
          </ControlPressable>
        )}
      </View>
      <View style={{ backgroundColor: colors.listBackground }}>
        {visible.map((row) => (
          <EditedFile
            key={row.key}
            {...rowOptions}
            row={row}
            colors={colors}
            expanded={row.key === openKey}
            onToggle={() => toggleDiff(row.key)}
          />
        ))}
      </View>
      {hiddenCount > 0 && (
        <ControlPressable
          role="button"
          onPress={showAll}
          style={({ pressed }) => [
            editedFileStyles.row,
            styles.showMore,
            {
              backgroundColor: pressed ? colors.rowPressedBackground : colors.showMoreBackground,
              borderColor: colors.showMoreBorder,
            },
          ]}
        >
          <Text style={[label, editedFileStyles.label]}>{showMoreLabel(hiddenCount)}</Text>
          <View aria-hidden style={editedFileStyles.chevron}>
            {rowOptions.renderChevron?.({ expanded: false, kind: "showMore" }) ?? (
              <Text style={{ color: colors.textSecondary }}>v</Text>
            )}
          </View>
        </ControlPressable>
      )}
    </View>
  );
}

/** A card that sums up edited files, with at most one diff open. `memo` drops the type parameter. */
export const AgentEditedFilesSummary = memo(EditedFilesSummary) as typeof EditedFilesSummary;

/**
 * Used for the title and the hidden count: 1 gives "Edited 1 file", 4 gives "Edited 4 files".
 */
function fileNoun(count: number): string {
  return count === 1 ? "file" : "files";
}

/**
 * The hidden overflow clips row backgrounds and diffs to the rounded corners of the card.
 */
const styles = StyleSheet.create({
  card: { borderRadius: 10, overflow: "hidden" },
  header: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    padding: 10,
    borderBottomWidth: 1,
  },
  heading: { flex: 1, gap: 2 },
  title: { fontSize: 13, fontWeight: "600" },
  review: {
    minHeight: 30,
    justifyContent: "center",
    paddingHorizontal: 12,
    borderWidth: 1,
    borderRadius: 6,
  },
  reviewLabel: { fontSize: 12, fontWeight: "600" },
  dimmed: { opacity: 0.7 },
  showMore: { borderTopWidth: 1 },
});
