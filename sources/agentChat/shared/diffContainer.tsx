import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { Fragment, memo, useMemo } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useAgentUiTheme, useCodeStyle } from "../runtime/agentUiTheme";
import { calculateUnifiedDiff, type DiffLine, type UnifiedDiff } from "./unifiedDiff";

const SYMBOLS = { added: "+", removed: "-", context: " " } as const;
/** Each line takes several views, and more lines than this would freeze the screen. */
export const MAX_STYLED_LINES = 2000;

export interface AgentDiffContainerProps {
  readonly oldText: string;
  readonly newText: string;
  readonly showLineNumbers?: boolean;
  readonly showPlusMinusSymbols?: boolean;
}

interface DiffLook extends Omit<AgentDiffContainerProps, "oldText" | "newText"> {
  /** Roughly how many lines all diffs have that are shown together, if there are others. */
  readonly totalLines?: number;
}

/** The unified diff of two texts. */
export const AgentDiffContainer = memo(function AgentDiffContainer({
  oldText,
  newText,
  ...look
}: AgentDiffContainerProps & DiffLook) {
  const { hunks } = useMemo(() => calculateUnifiedDiff(oldText, newText), [oldText, newText]);
  return <DiffHunks hunks={hunks} {...look} />;
});

/**
 * The lines of a diff, or one plain text when there are too many. Long lines wrap, so that nothing is
 * hidden on a narrow screen.
 */
export const DiffHunks = memo(function DiffHunks({
  hunks,
  showLineNumbers = true,
  showPlusMinusSymbols = true,
  totalLines = 0,
}: Pick<UnifiedDiff, "hunks"> & DiffLook) {
  const { colors } = useAgentUiTheme();
  const { successTint, dangerTint } = useZodaTheme();
  const tints = { added: successTint, removed: dangerTint, context: undefined };
  const face = [useCodeStyle(), styles.code];
  const gutter = [face, styles.gutter, { color: colors.textSecondary }];
  const code = [face, { color: colors.text }];
  if (Math.max(totalLines, hunks.flat().length) > MAX_STYLED_LINES) {
    return (
      <Text selectable style={[code, styles.note]}>
        {hunks.map(plainHunk).join("\n⋯\n")}
      </Text>
    );
  }
  return (
    <View>
      {hunks.length === 0 && <Text style={[gutter, styles.note]}>No changes</Text>}
      {hunks.map((lines, index) => (
        <Fragment key={`${lines[0]?.kind}:${lines[0]?.number}`}>
          {index > 0 && <Text style={[gutter, styles.note]}>⋯</Text>}
          {lines.map(({ kind, text, number }) => (
            <View key={`${kind}:${number}`} style={[styles.line, { backgroundColor: tints[kind] }]}>
              {showLineNumbers && <Text style={[gutter, styles.number]}>{number}</Text>}
              {showPlusMinusSymbols && (
                <Text style={[code, styles.gutter, styles.symbol]}>{SYMBOLS[kind]}</Text>
              )}
              <Text selectable style={[code, styles.text]}>
                {text || " "}
              </Text>
            </View>
          ))}
        </Fragment>
      ))}
    </View>
  );
});

function plainHunk(lines: readonly DiffLine[]): string {
  return lines.map(({ kind, text }) => `${SYMBOLS[kind]} ${text}`).join("\n");
}

const styles = StyleSheet.create({
  line: { flexDirection: "row", gap: 8, paddingHorizontal: 10 },
  code: { fontSize: 12, lineHeight: 19 },
  gutter: { userSelect: "none" },
  number: { minWidth: 24, textAlign: "right" },
  symbol: { minWidth: 8 },
  // Without a least width, a long word would push the end of its line out of sight.
  text: { flex: 1, minWidth: 0 },
  note: { paddingHorizontal: 10, paddingVertical: 2 },
});
