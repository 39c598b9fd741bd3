/** The status mark to the left of a tool call, and the chevron that all its disclosures share. */
import { type AgentChevronRenderer, AgentToolRailIndicator } from "@zanvo/zoda/agentChat";
import { lookUp } from "@zanvo/zoda/lib/records";
import { ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import type { ReactElement, ReactNode } from "react";
import { StyleSheet, View } from "react-native";

/**
 * The mark is centred in this fixed height and not in the whole row, so it stays beside the header
 * when the content below opens.
 */
const DISCLOSURE_HEADER_HEIGHT = 38;

/** A status without a glyph gets the tool views' own indicator. */
const MARKS: Readonly<Record<string, { readonly label: string; readonly glyph?: string }>> = {
  running: { label: "Running" },
  error: { label: "Failed" },
  completed: { label: "Completed", glyph: "check" },
  waiting: { label: "Waiting for permission", glyph: "shield" },
  asking: { label: "Waiting for your answer", glyph: "circle-question-mark" },
  denied: { label: "Denied", glyph: "circle-minus" },
  stopped: { label: "Stopped", glyph: "circle-stop" },
  plan: { label: "Plan", glyph: "list-checks" },
  work: { label: "Finished work", glyph: "layers" },
};
/**
 * Used for any status that has no entry above, so an unexpected one still gets a label and a
 * glyph.
 */
const UNKNOWN_MARK = { label: "Outcome unknown", glyph: "circle-question-mark" };

/**
 * Puts the mark in a narrow column and lets the children fill the rest. The status can be any
 * string: "running" and "error" have a label but no glyph, so they go on to
 * AgentToolRailIndicator, which gets the status itself.
 */
export function ToolRail({
  status,
  children,
}: {
  readonly status: string;
  readonly children: ReactNode;
}): ReactElement {
  const palette = useZodaTheme();
  const { label, glyph } = lookUp(MARKS, status) ?? UNKNOWN_MARK;
  // Only these three statuses choose a colour here; "denied" or "plan", for example, do not.
  const colors = { completed: palette.success, waiting: palette.warn, asking: palette.warn };
  return (
    <View style={styles.row}>
      <View role="img" aria-label={label} style={styles.mark}>
        {glyph ? (
          <ControlGlyph name={glyph} size={14} color={lookUp(colors, status)} />
        ) : (
          <AgentToolRailIndicator
            status={status}
            size={16}
            runningColor={palette.muted}
            errorColor={palette.danger}
          />
        )}
      </View>
      <View style={styles.content}>{children}</View>
    </View>
  );
}

/**
 * It uses no hook, so it can be called as a plain function, as EditedFilesCard does. A disabled
 * disclosure gets no chevron.
 */
export const renderChevron: AgentChevronRenderer = ({ expanded, disabled }) =>
  disabled ? null : <ControlGlyph name={expanded ? "chevron-down" : "chevron-right"} size={13} />;

const styles = StyleSheet.create({
  row: { flexDirection: "row" },
  mark: {
    width: 18,
    height: DISCLOSURE_HEADER_HEIGHT,
    alignItems: "center",
    justifyContent: "center",
  },
  // The disclosures' right inset would otherwise leave them short of the text above.
  content: { flex: 1, minWidth: 0, marginRight: -10 },
});
