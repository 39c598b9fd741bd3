import { useAgentUiTheme, useCodeStyle } from "@zanvo/zoda/agentChat";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { CodeText } from "../markdown/codeBlock";
import { byPosition } from "../markdown/nodeParts";
import { isAddedLine, isRemovedLine } from "./patches";

/** Each line is a view of its own, so a longer patch is plain text. */
const MAX_LINES = 1000;

/** A patch as the agent wrote it, with its added and removed lines in colour. */
export function PatchView({ patch }: { readonly patch: string }): ReactElement {
  const { colors } = useAgentUiTheme();
  const code = useCodeStyle();
  const { successTint, dangerTint } = useZodaTheme();
  const lines = patch.split("\n");
  if (lines.length > MAX_LINES) return <CodeText text={patch} />;
  return (
    <View>
      {byPosition(lines, (line, index) => (
        <Text
          selectable
          style={[
            code,
            styles.line,
            { color: colors.text },
            isAddedLine(line, index, lines) && { backgroundColor: successTint },
            isRemovedLine(line, index, lines) && { backgroundColor: dangerTint },
          ]}
        >
          {line || " "}
        </Text>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { fontSize: 12, lineHeight: 18, paddingHorizontal: SPACING.m },
});
