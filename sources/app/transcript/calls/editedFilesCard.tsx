/*
 * Gathers the file edits of a list of transcript items into one card that starts collapsed. The
 * items are flattened into calls, editedFilesOf turns these into file rows and a title, and the
 * summary component calls back into renderChanges for a row's content. Each change is then drawn
 * as a patch or as an old and a new text. The memo comparison goes item by item, so a new array
 * that holds the same item objects causes no new render.
 */
import {
  AgentDiffContainer,
  AgentDisclosureOwner,
  type AgentDisplayItem,
  AgentEditedFilesSummary,
  isTurnWork,
} from "@zanvo/zoda/agentChat";
import { ScrollingOutput } from "@zanvo/zoda/agentTools/scrollingOutput";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { memo, type ReactNode, useMemo } from "react";
import { StyleSheet, View } from "react-native";
import { byPosition } from "../markdown/nodeParts";
import { type EditedFile, editedFilesOf, type FileChange, isPatch } from "./editedFiles";
import { FilePath } from "./filePath";
import { PatchView } from "./patchView";
import { renderChevron } from "./toolRail";
import { callsOf, isLoneCall } from "./workCalls";

const MAX_DIFF_HEIGHT = 360;

/** The files that a finished turn changed. A lone edit is a line of its own, which says the same. */
export const EditedFilesCard = memo(
  function EditedFilesCard({ items }: { readonly items: readonly AgentDisplayItem[] }): ReactNode {
    const palette = useZodaTheme();
    const calls = useMemo(() => items.flatMap(callsOf), [items]);
    const { files, title } = useMemo(() => editedFilesOf(calls), [calls]);
    // With two or more calls the second test fails at once, so the card also appears when they all
    // edited one file.
    if (files.length === 0 || (calls.length === 1 && items.some(isLine))) return null;
    // The disclosure value is built from the first item's id, so it stays the same when items are
    // appended.
    return (
      <AgentDisclosureOwner value={`files:${items[0]?.id}`}>
        <View style={styles.card}>
          <AgentEditedFilesSummary
            files={files}
            title={title}
            initiallyExpanded={false}
            showReviewButton={false}
            colors={{ added: palette.success }}
            renderChevron={({ expanded }) => renderChevron({ expanded, disabled: false })}
            renderDiff={renderChanges}
          />
        </View>
      </AgentDisclosureOwner>
    );
  },
  (previous, next) =>
    previous.items.length === next.items.length &&
    previous.items.every((item, index) => item === next.items[index]),
);

/** Work without an answer does not fold, as when the turn was stopped. */
function isLine(item: AgentDisplayItem): boolean {
  return isTurnWork(item) ? !item.answer || isLoneCall(item.items) : isLoneCall([item]);
}

/**
 * The row's key doubles as the path above the changes, which share one scrolling area of limited
 * height.
 */
function renderChanges({ row }: { readonly row: EditedFile }): ReactNode {
  return (
    <>
      <FilePath path={row.key} />
      <ScrollingOutput label="Changes" style={styles.changes}>
        {byPosition(row.changes, (change) => renderChange(change, row))}
      </ScrollingOutput>
    </>
  );
}

function renderChange(change: FileChange, { additions, deletions }: EditedFile): ReactNode {
  // An empty patch, as patchesOf gives for a deletion without lines, draws no PatchView.
  if (isPatch(change)) return change.patch && <PatchView patch={change.patch} />;
  // The total is that of the whole row: if two changes add 3 lines and delete 2 between them, both
  // get 5.
  const { oldText, newText, isWholeFile } = change;
  return (
    <AgentDiffContainer
      oldText={oldText}
      newText={newText}
      showLineNumbers={isWholeFile}
      totalLines={additions + deletions}
    />
  );
}

const styles = StyleSheet.create({
  card: { marginVertical: SPACING.sm },
  changes: { maxHeight: MAX_DIFF_HEIGHT },
});
