/** A waiting request: what the agent wants to do, and all that an approval would cover. */
import {
  useAgentTranscriptReaderIntent,
  useAgentUiTheme,
  useCodeStyle,
} from "@zanvo/zoda/agentChat";
import { DiffHunks } from "@zanvo/zoda/agentChat/shared/diffContainer";
import { KindLabel, LineCounts } from "@zanvo/zoda/agentTools/disclosures/changeLabels";
import { OrderedText } from "@zanvo/zoda/agentTools/disclosures/commandText";
import { clamp } from "@zanvo/zoda/lib/numbers";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useState } from "react";
import { type LayoutChangeEvent, StyleSheet, Text, useWindowDimensions, View } from "react-native";
import { CommandLines } from "../calls/commandLines";
import { FieldList } from "../calls/fieldList";
import { FoldToggle } from "../foldToggle";
import { InRequest } from "../markdown/markdownText";
import { MarkdownView } from "../markdown/markdownView";
import { byPosition } from "../markdown/nodeParts";
import type { RequestContent, RequestedEdit } from "./requestContent";

/** With its title and buttons, a request of this size is in sight as a whole. */
const MAX_LINES = 20;
const MAX_HEIGHT = 400;
/** The part of the window's height that the app's bars and the request's buttons need. */
const OTHER_HEIGHT = 400;
/** In a low window they wrap less, and take no more than this. */
const LEAST_OTHER_HEIGHT = 290;
/** How high an unfolded request may be at least: in the lowest window, and in one that is high enough. */
const LEAST_HEIGHTS = [44, 120] as const;
const FOLDED_SHARE = 0.6;

export interface RequestFold {
  readonly maxHeight: number;
  readonly isLong: boolean;
  readonly isFolded: boolean;
  readonly toggle: () => void;
  readonly onLayout: (event: LayoutChangeEvent) => void;
}

/** A longer request is folded, and nobody can allow it before it was unfolded. */
export function useRequestFold(content: RequestContent | null): RequestFold {
  const [isUnfolded, setUnfolded] = useState(false);
  const [height, setHeight] = useState(0);
  const signalReaderIntent = useAgentTranscriptReaderIntent();
  const windowHeight = useWindowDimensions().height || Number.POSITIVE_INFINITY;
  const leastHeight = clamp(windowHeight - LEAST_OTHER_HEIGHT, ...LEAST_HEIGHTS);
  const maxHeight = clamp(windowHeight - OTHER_HEIGHT, leastHeight, MAX_HEIGHT);
  const isLong = content !== null && (content.lines > MAX_LINES || height > maxHeight);
  const isFolded = isLong && !isUnfolded;
  return {
    maxHeight,
    isLong,
    isFolded,
    toggle() {
      if (!isUnfolded) signalReaderIntent();
      setUnfolded(!isUnfolded);
    },
    onLayout: ({ nativeEvent }) => setHeight(nativeEvent.layout.height),
  };
}

export function RequestView({
  content,
  fold,
}: {
  readonly content: RequestContent;
  readonly fold: RequestFold;
}): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  const code = useCodeStyle();
  const { title, subject, command, plan, edits, stats, fields = [], lines } = content;
  const { isFolded, maxHeight } = fold;
  // What is below the fold can be so long that its layout alone would freeze the screen.
  const shownEdits = edits.filter(({ startLine }) => !isFolded || startLine <= MAX_LINES);
  const shownLines = isFolded ? MAX_LINES : lines;
  const divider = { borderColor: palette.borderStrong };
  return (
    <View style={styles.request}>
      <Text
        role="heading"
        // A request can arrive while the reader is elsewhere on the page.
        aria-live="polite"
        aria-level={3}
        style={[typography.label, styles.title, { color: palette.text }]}
      >
        {title}
      </Text>
      <View style={[styles.panel, divider, { backgroundColor: palette.editorSurface }]}>
        <View style={isFolded && [styles.clip, { maxHeight: maxHeight * FOLDED_SHARE }]}>
          <View onLayout={fold.onLayout}>
            {subject !== undefined && (
              <View style={[styles.subject, divider]}>
                <Text selectable style={[code, styles.subjectText, { color: palette.text }]}>
                  <OrderedText text={subject} />
                </Text>
                {stats && (
                  <LineCounts stats={stats} added={palette.success} removed={palette.danger} />
                )}
              </View>
            )}
            {byPosition(shownEdits, (edit) => (
              <Edit edit={edit} totalLines={lines} />
            ))}
            {(command ?? plan ?? fields[0]) !== undefined && (
              <View style={styles.body}>
                {command !== undefined && <CommandLines text={command} shownLines={shownLines} />}
                {plan !== undefined && (
                  <InRequest value={true}>
                    <MarkdownView text={plan} />
                  </InRequest>
                )}
                {fields.length > 0 && <FieldList fields={fields} shownLines={shownLines} />}
              </View>
            )}
          </View>
        </View>
        {fold.isLong && (
          <FoldToggle
            isFolded={isFolded}
            lines={lines}
            onPress={fold.toggle}
            style={[styles.toggle, divider]}
          />
        )}
      </View>
    </View>
  );
}

function Edit({
  edit,
  totalLines,
}: {
  readonly edit: RequestedEdit;
  readonly totalLines: number;
}): ReactElement {
  const { colors } = useAgentUiTheme();
  const { hunks, isWholeFile, replacesAll } = edit;
  return (
    <View style={styles.edit}>
      {replacesAll && (
        <View style={styles.replacesAll}>
          <KindLabel text="replace all" color={colors.warning} />
        </View>
      )}
      <DiffHunks hunks={hunks} showLineNumbers={isWholeFile} totalLines={totalLines} />
    </View>
  );
}

const styles = StyleSheet.create({
  request: { paddingHorizontal: SPACING.m, paddingBottom: SPACING.sm },
  // As high as a disclosure's header, so that the status mark stands beside it.
  title: { fontSize: 14, fontWeight: "600", lineHeight: 38 },
  panel: { borderWidth: 1, borderRadius: RADIUS.card - 2, overflow: "hidden" },
  clip: { overflow: "hidden" },
  subject: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.md,
    paddingHorizontal: SPACING.md,
    paddingVertical: SPACING.sm,
    borderBottomWidth: 1,
  },
  subjectText: { flex: 1, minWidth: 0, fontSize: 12.5, fontWeight: "600", lineHeight: 19 },
  body: { padding: SPACING.md, gap: SPACING.sm },
  edit: { paddingVertical: SPACING.sm, gap: SPACING.xs },
  replacesAll: { paddingHorizontal: SPACING.md },
  toggle: { paddingHorizontal: SPACING.md, borderTopWidth: 1 },
});
