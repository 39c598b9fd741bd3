/*
 * Draws tasks as a list in the order given, with a status mark beside each text. The status picks
 * the mark's label, glyph and colour, and also changes the text: muted once completed, bold while
 * in progress.
 */
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { BodyText } from "../markdown/markdownText";
import { byPosition } from "../markdown/nodeParts";
import type { Task } from "./tasks";

/**
 * The keys have to match the statuses of Task, since the lookup below has no fallback. tasksOf
 * turns any other status into "pending". The label is what a screen reader gets in place of the
 * glyph.
 */
const MARKS = {
  completed: { label: "Done", glyph: "check" },
  in_progress: { label: "In progress", glyph: "arrow-right" },
  pending: { label: "To do", glyph: "circle" },
};

/** The agent's own plan for its turn, as it stood at one moment. */
export function TaskList({ tasks }: { readonly tasks: readonly Task[] }): ReactElement {
  const palette = useZodaTheme();
  // These colours come from the theme hook, so they cannot stand in the constant above.
  const colors = {
    completed: palette.success,
    in_progress: palette.accentText,
    pending: palette.muted,
  };
  return (
    <View role="list" style={styles.list}>
      {byPosition(tasks, ({ text, status }) => (
        <View role="listitem" style={styles.task}>
          <View role="img" aria-label={MARKS[status].label} style={styles.mark}>
            <ControlGlyph name={MARKS[status].glyph} size={13} color={colors[status]} />
          </View>
          <BodyText
            style={[
              styles.text,
              status === "completed" && { color: palette.muted },
              status === "in_progress" && styles.current,
            ]}
          >
            {text}
          </BodyText>
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  list: { gap: SPACING.xs },
  task: { flexDirection: "row", gap: SPACING.s },
  mark: { height: 22, justifyContent: "center" },
  text: { flex: 1, minWidth: 0 },
  current: { fontWeight: "600" },
});
