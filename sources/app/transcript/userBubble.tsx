import { AgentMessageBody, useAgentDisclosure } from "@zanvo/zoda/agentChat";
import { cutText } from "@zanvo/zoda/lib/text";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, Text } from "react-native";
import { FoldToggle } from "./foldToggle";
import { BodyText } from "./markdown/markdownText";

const MAX_LINES = 20;
const MAX_LENGTH = 2000;
/** How many lines of a folded text show. Folding must hide more than its toggle takes. */
const START_LINES = 10;
const END_LINES = 5;
/**
 * From how many lines on the toggle names their number. The part that shows can wrap into dozens of lines on
 * a phone, and "Show all 22 lines" would look wrong below them.
 */
const MIN_COUNTED_LINES = 100;

/**
 * What the user wrote. A pasted log would fill many screens, so of a long text only the start and the end
 * show: people ask below what they have pasted.
 */
export function UserBubble({ text }: { readonly text: string }): ReactElement {
  const { isOpen, toggle } = useAgentDisclosure();
  const palette = useZodaTheme();
  const written = text.trimEnd();
  const lines = written.split("\n");
  const isLong = lines.length > MAX_LINES || written.length > MAX_LENGTH;
  const isFolded = isLong && !isOpen;
  // A text of few lines is folded within a line, and its two parts must not meet.
  const maxStart = lines.length > MAX_LINES ? MAX_LENGTH : MAX_LENGTH / 2;
  return (
    <AgentMessageBody
      variant="bubble"
      bubbleBackgroundColor={palette.selected}
      style={styles.bubble}
    >
      {isFolded ? (
        <BodyText>
          {cutText(lines.slice(0, START_LINES).join("\n"), maxStart)}
          {/* It belongs to the text, so that a copy does not pass for the whole. */}
          <Text style={[styles.gap, { color: palette.muted }]}>
            {"\n[… the middle is not shown …]\n"}
          </Text>
          {endOf(lines.slice(-END_LINES).join("\n"), maxStart / 2)}
        </BodyText>
      ) : (
        <BodyText>{written}</BodyText>
      )}
      {isLong && (
        <FoldToggle
          isFolded={isFolded}
          lines={lines.length < MIN_COUNTED_LINES ? undefined : lines.length}
          onPress={toggle}
        />
      )}
    </AgentMessageBody>
  );
}

/** At most `length` UTF-16 units, without splitting a surrogate pair. */
function endOf(text: string, length: number): string {
  return text.slice(-length).replace(/^[\uDC00-\uDFFF]/, "");
}

const styles = StyleSheet.create({
  bubble: { maxWidth: "100%", marginTop: SPACING.xs },
  gap: { fontStyle: "italic" },
});
