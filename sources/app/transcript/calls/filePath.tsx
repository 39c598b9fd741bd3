/*
 * Draws a path as selectable text, followed by an arrow and the new path if the file was moved.
 * Both pass through inWrittenOrder before OrderedText draws them.
 */
import { useAgentUiTheme, useCodeStyle } from "@zanvo/zoda/agentChat";
import { OrderedText } from "@zanvo/zoda/agentTools/disclosures/commandText";
import { inWrittenOrder } from "@zanvo/zoda/lib/textDirection";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, Text } from "react-native";
import type { FilePatch } from "./patches";

/** The whole path of a file, of which its row shows the end. */
export function FilePath({ path, movePath }: Pick<FilePatch, "path" | "movePath">): ReactElement {
  const { colors } = useAgentUiTheme();
  // The arrow belongs to the second text, so a missing or empty movePath leaves no dangling arrow.
  return (
    <Text selectable style={[useCodeStyle(), styles.path, { color: colors.textSecondary }]}>
      <OrderedText text={inWrittenOrder(path)} />
      {movePath && <OrderedText text={inWrittenOrder(` → ${movePath}`)} />}
    </Text>
  );
}

const styles = StyleSheet.create({
  path: {
    fontSize: 12,
    lineHeight: 18,
    paddingHorizontal: SPACING.m,
    paddingVertical: SPACING.xs,
  },
});
