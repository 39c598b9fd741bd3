import { AgentMessageBody, useAgentDisclosure } from "@zanvo/zoda/agentChat";
import { cutText } from "@zanvo/zoda/lib/text";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet } from "react-native";
import { FoldToggle } from "./foldToggle";
import { BodyText } from "./markdown/markdownText";

const MAX_LINES = 20;
const MAX_LENGTH = 2000;
/** Folding must hide more than its toggle takes. */
const FOLDED_SHARE = 0.75;

/** What the user wrote. A pasted log would fill many screens, so of a long text only the beginning shows. */
export function UserBubble({ text }: { readonly text: string }): ReactElement {
  const { isOpen, toggle } = useAgentDisclosure();
  const lines = text.split("\n");
  const isLong = lines.length > MAX_LINES || text.length > MAX_LENGTH;
  const isFolded = isLong && !isOpen;
  const beginning = lines.slice(0, MAX_LINES * FOLDED_SHARE).join("\n");
  return (
    <AgentMessageBody
      variant="bubble"
      bubbleBackgroundColor={useZodaTheme().selected}
      style={styles.bubble}
    >
      <BodyText>{isFolded ? `${cutText(beginning, MAX_LENGTH * FOLDED_SHARE)}…` : text}</BodyText>
      {isLong && <FoldToggle isFolded={isFolded} lines={lines.length} onPress={toggle} />}
    </AgentMessageBody>
  );
}

const styles = StyleSheet.create({
  bubble: { maxWidth: "100%", marginTop: SPACING.xs },
});
