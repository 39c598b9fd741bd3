import { AgentReasoningText } from "@zanvo/zoda/agentChat";
import type { ReactElement } from "react";
import { StyleSheet, Text } from "react-native";
import { byPosition } from "./markdown/nodeParts";

/** A line like "**Checking the totals**". The last one may still be growing. */
const HEADLINE = /^\*\*([^\s*][^*\n]*)(?:\*\*$|\*?$(?![\s\S]))/m;

/** What an agent thinks is plain text, apart from the headlines that some models write into it. */
export function ReasoningText({ text }: { readonly text: string }): ReactElement {
  const parts = text.trim().split(HEADLINE);
  return (
    <AgentReasoningText>
      {byPosition(parts, (part, index) =>
        index % 2 === 1 ? <Text style={styles.headline}>{part}</Text> : part,
      )}
    </AgentReasoningText>
  );
}

const styles = StyleSheet.create({ headline: { fontWeight: "600" } });
