/** A question of the agent, which waits until the user has chosen or written an answer. */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat";
import type { UserInputAnswer } from "@zanvo/zoda/host/hostGroups";
import { visibleText } from "@zanvo/zoda/lib/visibleText";
import type { StructuredQuestion } from "@zanvo/zoda/projection/turns/structuredQuestion";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useState } from "react";
import { StyleSheet, Text } from "react-native";
import { useFocusAfterAnswer } from "../useFocusAfterAnswer";
import { AnswerForm } from "./answerForm";
import { RequestFrame } from "./requestFrame";

/** Mount it anew for another question, so that no press meant for this one answers the next. */
export function QuestionView({
  question,
}: {
  readonly question: StructuredQuestion;
}): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  const { header, state } = question;
  // Set through the form's `onAnswered` and not reset here, so another question in the same mount
  // would show as answered at once.
  const [sent, setSent] = useState<UserInputAnswer | null>(null);
  // The ref goes to the frame, which stays mounted when the outcome replaces the form and the
  // form's controls disappear.
  const [request, passFocus] = useFocusAfterAnswer();
  // Once `sent` is set, the form closes even while the question's own state is still "pending".
  const isOpen = state === "pending" && sent === null;
  return (
    <RequestFrame view={request} label="Question" isWaiting={isOpen} style={styles.question}>
      <Text style={[typography.label, styles.header, { color: palette.muted }]}>
        {visibleText(header)}
      </Text>
      <Text
        role="heading"
        aria-level={3}
        // A question can arrive while the reader is elsewhere on the page.
        aria-live="polite"
        selectable
        style={[typography.body, styles.text, isOpen && styles.openText, { color: palette.text }]}
      >
        {visibleText(question.question)}
      </Text>
      {isOpen ? (
        <AnswerForm question={question} passFocus={passFocus} onAnswered={setSent} />
      ) : (
        <Outcome question={question} sent={sent} />
      )}
    </RequestFrame>
  );
}

const ENDINGS = {
  cancelled: "This question was withdrawn.",
  stale: "The agent no longer waits for an answer.",
};

/**
 * After a remount, or an answer from another device, `sent` is null and only the question's own
 * fields tell what was answered.
 */
function Outcome({
  question: { state, choices, selectedChoiceId, answerText },
  sent,
}: {
  readonly question: StructuredQuestion;
  readonly sent: UserInputAnswer | null;
}): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  // The recorded choice wins over the one sent from here. With neither, the search is for
  // undefined and finds no choice.
  const chosen = choices.find(({ id }) => id === (selectedChoiceId ?? sent?.choiceId));
  // Drops a missing part, so that no dash stands alone: the label "All" with the text "for now"
  // gives "All – for now", and the text alone gives "for now".
  const answer = [chosen && visibleText(chosen.label), answerText ?? sent?.text]
    .filter(Boolean)
    .join(" – ");
  // These two endings win even over an answer sent from here. The bare "Answered" remains for a
  // question with no text and no matching choice.
  const text =
    state === "cancelled" || state === "stale"
      ? ENDINGS[state]
      : answer
        ? `You answered: ${answer}`
        : "Answered";
  return (
    <Text selectable style={[typography.body, styles.outcome, { color: palette.textSecondary }]}>
      {text}
    </Text>
  );
}

const styles = StyleSheet.create({
  question: { gap: SPACING.xs, paddingHorizontal: SPACING.m, paddingBottom: SPACING.md },
  // As high as a disclosure's header, so that the status mark stands beside it.
  header: { fontSize: 12, fontWeight: "600", lineHeight: 38, marginBottom: -SPACING.sm },
  text: { fontSize: 14, lineHeight: 21 },
  openText: { fontSize: 15, fontWeight: "600" },
  outcome: { fontSize: 13, lineHeight: 19 },
});
