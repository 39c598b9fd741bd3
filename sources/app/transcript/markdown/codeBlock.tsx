/*
 * Shows code as wrapping monospace text, either bare or inside a bordered panel with an optional
 * language label. `CodeBlock` puts its text into the panel, which takes any children and so can
 * frame other content as well. Long text is cut into pieces at line breaks and rendered in groups,
 * so that appended text leaves the earlier groups alone.
 */
import { useAgentUiTheme, useCodeStyle } from "@zanvo/zoda/agentChat";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { inParts, textParts } from "./nodeParts";

/** Monospace text that wraps, so that no part of a command or a file is out of sight. */
export function CodeText({ text }: { readonly text: string }): ReactElement {
  // The pieces have lost the line break at each cut, so they must stand one below the other.
  // Groups after the first 32 pieces, beyond some 64,000 characters, get a view of their own with
  // the `lines` style.
  return <View style={styles.padded}>{inParts(textParts(text), renderLines, styles.lines)}</View>;
}

/**
 * It stands outside the component to stay the same function on each render. A new one would make
 * every group render again.
 */
function renderLines(text: string): ReactElement {
  return <CodeLines text={text} />;
}

function CodeLines({ text }: { readonly text: string }): ReactElement {
  const { colors } = useAgentUiTheme();
  return (
    <Text selectable style={[useCodeStyle(), styles.code, { color: colors.text }]}>
      {text}
    </Text>
  );
}

export interface CodePanelProps {
  /**
   * Null, undefined and an empty string all leave the label out.
   */
  readonly language?: string | null;
  readonly children: ReactNode;
}

export function CodeBlock({
  text,
  ...panel
}: Omit<CodePanelProps, "children"> & { readonly text: string }): ReactElement {
  return (
    <CodePanel {...panel}>
      <CodeText text={text} />
    </CodePanel>
  );
}

export function CodePanel({ language, children }: CodePanelProps): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  return (
    <View
      style={[
        styles.block,
        { backgroundColor: palette.editorSurface, borderColor: palette.borderStrong },
      ]}
    >
      {language ? (
        <Text
          numberOfLines={1}
          style={[typography.label, styles.language, { color: palette.muted }]}
        >
          {language}
        </Text>
      ) : null}
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  block: { borderWidth: 1, borderRadius: RADIUS.card - 2, overflow: "hidden" },
  language: {
    fontSize: 11,
    paddingHorizontal: SPACING.m,
    paddingTop: SPACING.sm,
    // It would be copied along with the code.
    userSelect: "none",
  },
  padded: { padding: SPACING.m },
  lines: { flexDirection: "column" },
  code: { fontSize: 12.5, lineHeight: 19 },
});
