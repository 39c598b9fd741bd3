import { useCodeStyle } from "@zanvo/zoda/agentChat";
import { MAX_STYLED_LINES } from "@zanvo/zoda/agentChat/shared/diffContainer";
import { MAX_UNCOPIED_MARKS, OrderedText } from "@zanvo/zoda/agentTools/disclosures/commandText";
import { LEFT_TO_RIGHT_MARK } from "@zanvo/zoda/lib/textDirection";
import { isNativeBuild } from "@zanvo/zoda/platform/target";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, Text, View } from "react-native";
import { byPosition } from "../markdown/nodeParts";

/** A browser's copy leaves out an element without text. On the phone, a line break would add a line. */
const EMPTY_LINE = isNativeBuild ? "" : "\n";

/**
 * A command with a prompt before each line. Without them, a line that a shell runs would look like the rest
 * of a long comment above it.
 */
export function CommandLines({
  text,
  shownLines,
}: {
  readonly text: string;
  /**
   * How many lines the screen shows, together with those of other texts. The command's further lines are left
   * out, and if there are too many for a row each, the command becomes one text.
   */
  readonly shownLines: number;
}): ReactElement {
  const palette = useZodaTheme();
  const code = useCodeStyle();
  const lines = text.split("\n").slice(0, shownLines);
  const hasManyMarks = text.split(LEFT_TO_RIGHT_MARK).length > MAX_UNCOPIED_MARKS;
  const rows = shownLines > MAX_STYLED_LINES ? [lines.join("\n> ")] : lines;
  return (
    <View>
      {byPosition(rows, (row, index) => (
        <View style={styles.line}>
          <Text aria-hidden style={[code, styles.prompt, { color: palette.muted }]}>
            {index === 0 ? "$" : ">"}
          </Text>
          <Text selectable style={[code, styles.text, { color: palette.text }]}>
            {hasManyMarks ? row || EMPTY_LINE : <OrderedText text={row || EMPTY_LINE} />}
          </Text>
        </View>
      ))}
    </View>
  );
}

const size = { fontSize: 12.5, lineHeight: 19 };
const styles = StyleSheet.create({
  line: { flexDirection: "row", gap: SPACING.sm },
  prompt: { ...size, userSelect: "none" },
  text: { ...size, flex: 1, minWidth: 0 },
});
