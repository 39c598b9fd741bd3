/*
 * Shows a shell command as a small console inside a collapsible tool panel. The working directory
 * comes first if there is one, then the command after a prompt sign, then the texts that have
 * content in one scrolling area, or a placeholder if none has. The same texts choose the default
 * tone of the header, so a failure can be seen while the panel is shut.
 */
import { useAgentUiTheme, useCodeStyle } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { isFilledText } from "@zanvo/zoda/lib/records";
import { memo } from "react";
import { StyleSheet, Text, View } from "react-native";
import { ScrollingOutput } from "../scrollingOutput";
import { CommandText } from "./commandText";
import { panelStyles } from "./panelStyles";
import { AgentToolDisclosure, type AgentToolDisclosureProps } from "./toolDisclosure";

export interface AgentCommandDisclosureProps
  extends Pick<AgentToolDisclosureProps, "defaultExpanded" | "tone" | "renderChevron"> {
  /** The header's title. */
  readonly summary?: string;
  readonly command?: string | null;
  readonly cwd?: string | null;
  readonly stdout?: string | null;
  /**
   * Filled text here is enough to make the default tone "error", even without a failure text. A
   * tone from the caller wins.
   */
  readonly stderr?: string | null;
  /** The failure text of the call. */
  readonly error?: string | null;
  /**
   * Stands in when stdout, stderr and error are all unfilled. Nothing here tells a running command
   * from a finished one, so the wording is up to the caller.
   */
  readonly emptyText?: string;
}

/** One shell command with its output. */
export const AgentCommandDisclosure = memo(function AgentCommandDisclosure({
  summary = "",
  command,
  cwd,
  stdout,
  stderr,
  error,
  tone = isFilledText(error) || isFilledText(stderr) ? "error" : "neutral",
  emptyText = "Command completed with no output",
  ...disclosure
}: AgentCommandDisclosureProps) {
  const { colors } = useAgentUiTheme();
  const codeStyle = useCodeStyle();
  const code = (color: string) => [codeStyle, panelStyles.code, { color }];
  // The streams follow one another in this fixed order and are not interleaved as they were
  // written. The stream name is the React key, so it must stay unique.
  const outputs = [
    { stream: "stdout", text: stdout, color: colors.text },
    { stream: "stderr", text: stderr, color: colors.warning },
    { stream: "error", text: error, color: colors.danger },
  ].filter(({ text }) => isFilledText(text));
  const fill = { backgroundColor: colors.surface, borderColor: colors.border };
  // The prompt sign is a separate text that cannot be selected, so copying the line yields the
  // command alone.
  return (
    <AgentToolDisclosure {...disclosure} title={summary} tone={tone}>
      <View style={[panelStyles.panel, styles.console, fill]}>
        {cwd ? <Text style={code(colors.textSecondary)}>{`cwd ${cwd}`}</Text> : null}
        <View style={styles.commandLine}>
          <Text style={[code(colors.accent), styles.prompt]}>$</Text>
          <Text selectable style={[code(colors.text), styles.command]}>
            <CommandText command={command ?? ""} />
          </Text>
        </View>
        {outputs.length > 0 ? (
          <ScrollingOutput label="Output" style={styles.output}>
            {outputs.map(({ stream, text, color }) => (
              <Text key={stream} selectable style={code(color)}>
                {text}
              </Text>
            ))}
          </ScrollingOutput>
        ) : (
          <Text selectable={false} style={[code(colors.textSecondary), styles.empty]}>
            {emptyText}
          </Text>
        )}
      </View>
    </AgentToolDisclosure>
  );
});

/**
 * The output grows with its text up to 300 and scrolls beyond that. minWidth 0 lets a long command
 * shrink and wrap beside the prompt.
 */
const styles = StyleSheet.create({
  console: { padding: 10, gap: 6 },
  commandLine: { flexDirection: "row", gap: 8 },
  prompt: { fontWeight: "700", userSelect: "none" },
  command: { flex: 1, minWidth: 0 },
  output: { maxHeight: 300, flexGrow: 0 },
  empty: { fontStyle: "italic" },
});
