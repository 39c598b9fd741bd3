/*
 * Shows the answer to a request in one of two forms, chosen by the fields found in the untyped
 * content. With a plan, the outcome becomes the title of a tool block that holds the reason and
 * the plan. Without one, it is a divider label, and a reason follows behind a fold toggle of its
 * own. Both forms draw the reason through the same bubble.
 */
import {
  AgentInlineToolFrame,
  AgentMessageBody,
  AgentTimelineDivider,
  AgentToolGroupBlock,
  useAgentDisclosure,
} from "@zanvo/zoda/agentChat";
import { asRecord, textOf } from "@zanvo/zoda/lib/records";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import type { ReactElement } from "react";
import { StyleSheet, View } from "react-native";
import { FoldToggle } from "../foldToggle";
import { BodyText } from "../markdown/markdownText";
import { MarkdownView } from "../markdown/markdownView";
import { useTranscriptContext } from "../transcriptContext";
import { renderChevron, ToolRail } from "./toolRail";

/** What the user answered to a request, in a line that opens if there is more to read. */
export function RequestOutcome({
  text,
  content,
}: {
  readonly text: string;
  readonly content: unknown;
}): ReactElement {
  // The content has no fixed shape, so each field is read by name, and null means that its part is
  // left out.
  const fields = asRecord(content);
  const plan = textOf(fields, "plan");
  const reason = textOf(fields, "wholeReason");
  // The plan is tested first because its block takes the reason in; going on to the divider would
  // lose the plan.
  if (plan !== null) return <AnsweredPlan outcome={text} plan={plan} reason={reason} />;
  return (
    <>
      <AgentTimelineDivider label={text} numberOfLines={6} textStyle={styles.outcome} />
      {reason !== null && <FoldedReason reason={reason} />}
    </>
  );
}

/**
 * The open reason stands above the toggle, so the control to fold it again comes after the text.
 */
function FoldedReason({ reason }: { readonly reason: string }): ReactElement {
  const { isOpen, toggle } = useAgentDisclosure();
  return (
    <View style={styles.reason}>
      {isOpen && <Reason text={reason} />}
      <FoldToggle isFolded={!isOpen} lines={1} onPress={toggle} />
    </View>
  );
}

function Reason({ text }: { readonly text: string }): ReactElement {
  return (
    <AgentMessageBody variant="bubble" bubbleBackgroundColor={useZodaTheme().selected}>
      <BodyText>{text}</BodyText>
    </AgentMessageBody>
  );
}

/**
 * The reason comes before the plan, so a long plan does not push it out of sight.
 */
function AnsweredPlan({
  outcome,
  plan,
  reason,
}: {
  readonly outcome: string;
  readonly plan: string;
  readonly reason: string | null;
}): ReactElement {
  const { isCompact } = useTranscriptContext();
  // In a compact transcript the frame's left padding is 0. Otherwise the style is false, which
  // React Native ignores.
  return (
    <AgentInlineToolFrame contentStyle={isCompact && styles.notIndented}>
      <ToolRail status="plan">
        <AgentToolGroupBlock bare title={outcome} renderChevron={renderChevron}>
          <View style={styles.plan}>
            {reason !== null && <Reason text={reason} />}
            <MarkdownView text={plan} />
          </View>
        </AgentToolGroupBlock>
      </ToolRail>
    </AgentInlineToolFrame>
  );
}

const styles = StyleSheet.create({
  notIndented: { paddingLeft: 0 },
  plan: { gap: SPACING.m, paddingHorizontal: SPACING.m, paddingBottom: SPACING.m },
  // It can hold a reason of several lines. A single line stands in the middle all the same.
  outcome: { textAlign: "left" },
  reason: { alignSelf: "center", alignItems: "center", paddingHorizontal: SPACING.xl },
});
