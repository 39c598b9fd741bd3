/** A question of the agent, which waits until the user has chosen or written an answer. */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat";
import { useApprovalPause } from "@zanvo/zoda/agentTools/permission/approvalPause";
import { ReplyField } from "@zanvo/zoda/agentTools/permission/replyField";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import type { UserInputAnswer } from "@zanvo/zoda/host/hostGroups";
import { visibleText } from "@zanvo/zoda/lib/visibleText";
import type {
  StructuredQuestion,
  StructuredQuestionChoice,
} from "@zanvo/zoda/projection/turns/structuredQuestion";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { ControlSpinner, isActiveState } from "@zanvo/zoda/ui/controls/text/controlText";
import { Badge, Button, ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { touchHeight } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useRef, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useFailureNotice } from "../composer/useFailureNotice";
import { RequestFrame } from "./requestFrame";
import { APPROVAL_PAUSE_MS, useTranscriptContext } from "./transcriptContext";
import { useFocusAfterAnswer } from "./useFocusAfterAnswer";

/** Mount it anew for another question, so that no press meant for this one answers the next. */
export function QuestionView({
  question,
}: {
  /**
   * Its state field picks between the form and the outcome below, while its other fields fill
   * whichever of the two is shown.
   */
  readonly question: StructuredQuestion;
}): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  const { header, state } = question;
  // Stays null until the host has accepted an answer given here. From then on it stands in for the
  // answer until the question itself carries one, and Outcome falls back on it.
  const [sent, setSent] = useState<UserInputAnswer | null>(null);
  // The first value goes to the frame as its view, the second is called when an answer has been
  // given.
  const [request, moveFocus] = useFocusAfterAnswer();
  // Both conditions are needed. When the state is still "pending" but sent is { choiceId: "a" },
  // isOpen is false, so the form does not come back while the transcript has yet to report the
  // answer.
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
        <AnswerForm
          question={question}
          onAnswered={(answer) => {
            // Comes before setSent, because that change takes the form off the screen, and with it
            // the control that the user has just pressed.
            moveFocus();
            setSent(answer);
          }}
        />
      ) : (
        <Outcome question={question} sent={sent} />
      )}
    </RequestFrame>
  );
}

interface AnswerFormProps {
  readonly question: StructuredQuestion;
  /**
   * Called after the host's call has resolved. A rejected call never gets here, so the parent
   * keeps the form open.
   */
  readonly onAnswered: (answer: UserInputAnswer) => void;
}

/**
 * A press on a choice and the sending of a draft both end in answer(), which lets one through at a
 * time and tells the parent about success. The form keeps the draft and the lock itself, so both
 * are lost when the parent swaps it for the outcome.
 */
function AnswerForm({ question, onAnswered }: AnswerFormProps): ReactElement {
  const { requestId, choices, recommendedChoiceId, allowCustomInput } = question;
  const { sessions } = useZanvoZodaHost();
  const { sessionId } = useTranscriptContext();
  const palette = useZodaTheme();
  const [notice, attempt] = useFailureNotice();
  // Null means that the field is closed, and an empty string that it is open with nothing written.
  // The pencil button sets "", while Cancel sets null and so discards the text.
  const [draft, setDraft] = useState<string | null>(null);
  /** A second press can arrive before the next render. */
  const isSending = useRef(false);
  // The answer under way, kept as state because the rendering depends on it: its choiceId tells
  // which row shows the spinner, its text whether the send button does.
  const [sending, setSending] = useState<UserInputAnswer | null>(null);
  const isPaused = useApprovalPause(true, APPROVAL_PAUSE_MS);
  // Two reasons hold an answer back: the pause, and another answer under way. Cancel looks at the
  // second alone, since closing the field answers nothing.
  const isLocked = isPaused || sending !== null;

  // Takes either a choiceId or a text and adds the state. The callers drop the promise with void,
  // so a failure has to become visible through the notice that attempt feeds.
  async function answer(fields: Omit<UserInputAnswer, "state">): Promise<void> {
    if (isSending.current) return;
    // Set before the first await. The ref changes at once, whereas sending keeps its old value in
    // this closure, so a check of the state would let two quick presses through.
    isSending.current = true;
    const given = { state: "answered", ...fields };
    setSending(given);
    // The lines after this await unlock the form for another try, so they count on attempt to
    // resolve even when the host's call fails.
    await attempt("Your answer", "sent", async () => {
      await sessions.answerUserInput(sessionId, requestId, given);
      // A rejection of the call above skips this line, which leaves the form open and the draft as
      // it was written.
      onAnswered(given);
    });
    isSending.current = false;
    setSending(null);
  }

  // Shared by the field and the send button. A closed field gives undefined and a draft of blanks
  // gives "", and neither is sent; " yes " goes out as { text: "yes" }.
  function sendDraft(): void {
    const text = draft?.trim();
    if (text) void answer({ text });
  }

  // Without choices the box is left out entirely, as it would otherwise show an empty border, and
  // the pencil button changes its label. That button and the field exclude each other, because one
  // needs a null draft and the other a written or empty one.
  return (
    <View style={styles.form}>
      {choices.length > 0 && (
        <View
          style={[
            styles.choices,
            { borderColor: palette.borderStrong, backgroundColor: palette.editorSurface },
          ]}
        >
          {choices.map((choice, index) => (
            <Choice
              key={choice.id}
              choice={choice}
              isFirst={index === 0}
              isRecommended={choice.id === recommendedChoiceId}
              isSending={sending?.choiceId === choice.id}
              disabled={isLocked}
              onPress={() => void answer({ choiceId: choice.id })}
            />
          ))}
        </View>
      )}
      {allowCustomInput && draft === null && (
        <Button
          label={choices.length > 0 ? "Answer in your own words…" : "Write an answer…"}
          icon="pencil"
          size="sm"
          disabled={isLocked}
          onPress={() => setDraft("")}
          style={styles.start}
        />
      )}
      {draft !== null && (
        <>
          <ReplyField
            label="Your answer"
            placeholder="Your answer"
            value={draft}
            editable={sending === null}
            onChangeText={setDraft}
            onSend={sendDraft}
            onCancel={() => setDraft(null)}
          />
          <View style={styles.buttons}>
            <Button
              label="Send answer"
              variant="primary"
              size="sm"
              loading={sending?.text !== undefined}
              disabled={isLocked || draft.trim() === ""}
              onPress={sendDraft}
            />
            <Button
              label="Cancel"
              variant="ghost"
              size="sm"
              disabled={sending !== null}
              onPress={() => setDraft(null)}
            />
          </View>
        </>
      )}
      {notice}
    </View>
  );
}

interface ChoiceProps {
  readonly choice: StructuredQuestionChoice;
  readonly isFirst: boolean;
  readonly isRecommended: boolean;
  /**
   * True for the one row whose id is in the answer under way. While a written answer is being sent
   * it is false for each row, since that answer has no choiceId.
   */
  readonly isSending: boolean;
  /**
   * Holds for all rows alike, whichever of them was pressed.
   */
  readonly disabled: boolean;
  readonly onPress: () => void;
}

/**
 * The whole row is one button. The spinner takes the place of the chevron at the same size, 14, so
 * the text does not shift when sending begins.
 */
function Choice({
  choice,
  isFirst,
  isRecommended,
  isSending,
  disabled,
  onPress,
}: ChoiceProps): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  return (
    <ControlPressable
      role="button"
      disabled={disabled}
      aria-busy={isSending}
      onPress={onPress}
      style={(state) => [
        styles.choice,
        !isFirst && { borderTopWidth: 1, borderColor: palette.borderStrong },
        isActiveState(state) && !disabled && { backgroundColor: palette.buttonQuietHover },
      ]}
    >
      <View style={styles.choiceText}>
        <View style={styles.label}>
          <Text style={[typography.label, styles.labelText, { color: palette.text }]}>
            {visibleText(choice.label)}
          </Text>
          {isRecommended && <Badge label="Recommended" />}
        </View>
        <Text style={[typography.body, styles.description, { color: palette.textSecondary }]}>
          {visibleText(choice.description)}
        </Text>
      </View>
      {isSending ? (
        <ControlSpinner size={14} color={palette.muted} />
      ) : (
        <ControlGlyph name="chevron-right" size={14} color={palette.muted} />
      )}
    </ControlPressable>
  );
}

/**
 * Outcome looks these up after comparing the state with both keys, so a further ending needs an
 * entry here and a condition there.
 */
const ENDINGS = {
  cancelled: "This question was withdrawn.",
  stale: "The agent no longer waits for an answer.",
};

/**
 * Joins what the question reports with what was sent from here, and prefers the question wherever
 * it has a value.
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
  // For a written answer both ids can be undefined; then no choice matches and chosen is
  // undefined.
  const chosen = choices.find(({ id }) => id === (selectedChoiceId ?? sent?.choiceId));
  // Missing parts are filtered out before joining: the label "Yes" with the text "but later" gives
  // "Yes – but later", and either one alone gives no dash.
  const answer = [chosen && visibleText(chosen.label), answerText ?? sent?.text]
    .filter(Boolean)
    .join(" – ");
  // The endings come first, so a question that turned out "stale" says so even if an answer was
  // sent from here. An empty answer falls through to plain "Answered".
  const text =
    state === "cancelled" || state === "stale"
      ? ENDINGS[state]
      : answer
        ? `You answered: ${answer}`
        : "Answered";
  return (
    <Text
      selectable
      style={[typography.body, styles.description, { color: palette.textSecondary }]}
    >
      {text}
    </Text>
  );
}

/**
 * The choices' box clips its rows to its rounded corners, which would also cut off a focus outline
 * around a row; the negative outlineOffset draws it inside instead. openText has to follow text in
 * the style array, since the later font size, 15 over 14, wins.
 */
const styles = StyleSheet.create({
  question: { gap: SPACING.xs, paddingHorizontal: SPACING.m, paddingBottom: SPACING.md },
  // As high as a disclosure's header, so that the status mark stands beside it.
  header: { fontSize: 12, fontWeight: "600", lineHeight: 38, marginBottom: -SPACING.sm },
  text: { fontSize: 14, lineHeight: 21 },
  openText: { fontSize: 15, fontWeight: "600" },
  form: { gap: SPACING.sm, paddingTop: SPACING.sm },
  choices: { borderWidth: 1, borderRadius: RADIUS.card - 2, overflow: "hidden" },
  choice: {
    flexDirection: "row",
    alignItems: "center",
    gap: SPACING.md,
    minHeight: touchHeight(44, 48),
    paddingHorizontal: SPACING.md,
    paddingVertical: SPACING.sm,
    outlineOffset: -2,
  },
  choiceText: { flex: 1, minWidth: 0, gap: SPACING.xxs },
  label: { flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: SPACING.sm },
  labelText: { flexShrink: 1, fontSize: 13.5, fontWeight: "600", lineHeight: 19 },
  description: { fontSize: 13, lineHeight: 19 },
  start: { alignSelf: "flex-start" },
  buttons: { flexDirection: "row", gap: SPACING.sm },
});
