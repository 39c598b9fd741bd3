/** Takes the answer to an agent's question: one of its choices, or the user's own words. */
import { useAgentUiTheme } from "@zanvo/zoda/agentChat";
import { ReplyField } from "@zanvo/zoda/agentTools/permission/replyField";
import { trimWritten } from "@zanvo/zoda/drafts/writtenText";
import { useZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import type { UserInputAnswer } from "@zanvo/zoda/host/hostGroups";
import { visibleText } from "@zanvo/zoda/lib/visibleText";
import type {
  StructuredQuestion,
  StructuredQuestionChoice,
} from "@zanvo/zoda/projection/turns/structuredQuestion";
import { FocusReturn } from "@zanvo/zoda/ui/controls/focusReturn";
import { ControlPressable } from "@zanvo/zoda/ui/controls/interaction";
import { ControlSpinner, isActiveState } from "@zanvo/zoda/ui/controls/text/controlText";
import { Badge, Button, ControlGlyph } from "@zanvo/zoda/ui/controls/uiKit";
import { useZodaTheme } from "@zanvo/zoda/ui/theme/zodaThemeHooks";
import { touchHeight } from "@zanvo/zoda/ui/tokens/phoneDensity";
import { RADIUS, SPACING } from "@zanvo/zoda/ui/tokens/spacingTokens";
import { type ReactElement, useRef, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { useFailureNotice } from "../../composer/useFailureNotice";
import { useTranscriptContext } from "../transcriptContext";
import { useUnsentReply } from "./unsentReplies";

export interface AnswerFormProps {
  /**
   * Also written out as a string, which tells the buttons which version of the question a press
   * was aimed at.
   */
  readonly question: StructuredQuestion;
  /** Gives the keyboard focus to the composer once the answer is sent. */
  readonly passFocus: (answer: Promise<unknown>) => Promise<void>;
  /**
   * Called after the promise of passFocus has resolved, so not for an answer that failed.
   */
  readonly onAnswered: (answer: UserInputAnswer) => void;
}

/**
 * Choices and own words both end in answer(). The written text lives in two places, the state for
 * rendering and the unsent reply kept for this request, and write() keeps them in step.
 */
export function AnswerForm({ question, passFocus, onAnswered }: AnswerFormProps): ReactElement {
  const { requestId, choices, recommendedChoiceId, allowCustomInput } = question;
  const { sessions } = useZanvoZodaHost();
  const { sessionId } = useTranscriptContext();
  const palette = useZodaTheme();
  const [notice, attempt] = useFailureNotice();
  // Tied to the request's id: read supplies the first draft, write records each change, and follow
  // is handed the promise of the host's call.
  const unsent = useUnsentReply(requestId);
  // The function itself is passed, not its result, so React calls it just to set up the first
  // state and later renders do not read the kept reply again. Null is a closed field, "" an open
  // and empty one.
  const [draft, setDraft] = useState(unsent.read);
  /** A second press can arrive before the next render. */
  const isSending = useRef(false);
  // Unlike the ref, this drives the rendering: it locks the controls and picks the one that shows
  // progress.
  const [sending, setSending] = useState<UserInputAnswer | null>(null);
  // Covers the whole question, not just its id. If a choice gets another label under the same
  // requestId, the string changes as well. The choices and the send button receive it; the pencil
  // button and Cancel do not, as they answer nothing.
  const aimedAt = JSON.stringify(question);

  // Every change of the draft has to go through here. Calling setDraft alone would leave the kept
  // reply behind what is on screen. Null closes the field, and is recorded too.
  function write(text: string | null): void {
    setDraft(text);
    unsent.write(text);
  }

  async function answer(fields: Omit<UserInputAnswer, "state">): Promise<void> {
    if (isSending.current) return;
    // Takes effect at once, before the first await, so a second call within the same render
    // returns early.
    isSending.current = true;
    const given = { state: "answered", ...fields };
    setSending(given);
    // Unlocking happens after this await, so a retry depends on attempt resolving when the call
    // inside it fails.
    await attempt("Your answer", "sent", async () => {
      // Both wrappers get the promise while the call is still under way, not its result. The
      // callback goes on once the outermost promise has resolved, and a rejection of that one goes
      // to attempt.
      await passFocus(unsent.follow(sessions.answerUserInput(sessionId, requestId, given)));
      onAnswered(given);
    });
    isSending.current = false;
    setSending(null);
  }

  // The question's permission for own words is tested before the draft, so a kept draft does not
  // open the field of a question that takes choices alone.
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
              aimedAt={aimedAt}
              disabled={sending !== null}
              onPress={() => void answer({ choiceId: choice.id })}
            />
          ))}
        </View>
      )}
      {!allowCustomInput ? null : draft === null ? (
        <Button
          label={choices.length > 0 ? "Answer in your own words…" : "Write an answer…"}
          icon="pencil"
          size="sm"
          disabled={sending !== null}
          onPress={() => write("")}
          style={styles.start}
        />
      ) : (
        <OwnWords
          text={draft}
          aimedAt={aimedAt}
          sending={sending}
          onChange={write}
          onSend={(text) => void answer({ text })}
        />
      )}
      {notice}
    </View>
  );
}

interface OwnWordsProps {
  /**
   * Untrimmed, as typed; blanks at the ends stay in the field and are dropped from the answer.
   */
  readonly text: string;
  readonly aimedAt: string;
  readonly sending: UserInputAnswer | null;
  /** Called with null to close the field. */
  readonly onChange: (text: string | null) => void;
  /**
   * Receives the trimmed text. Neither the field nor the button passes on an empty one.
   */
  readonly onSend: (text: string) => void;
}

/**
 * Keeps no state: the text comes from the form and each change goes back to it. That way the form
 * can record the draft, and closing the field is simply a change to null.
 */
function OwnWords({ text, aimedAt, sending, onChange, onSend }: OwnWordsProps): ReactElement {
  // Trimmed in one place, so that the field, the button and its disabled state agree on what
  // counts as empty.
  const answer = trimWritten(text);
  const cancel = () => onChange(null);
  return (
    <FocusReturn style={styles.reply}>
      <ReplyField
        label="Your answer"
        placeholder="Your answer"
        value={text}
        editable={sending === null}
        onChangeText={onChange}
        onSend={() => answer !== "" && onSend(answer)}
        onCancel={cancel}
      />
      <View style={styles.buttons}>
        <Button
          label="Send answer"
          variant="primary"
          size="sm"
          loading={sending?.text !== undefined}
          disabled={sending !== null || answer === ""}
          aimedAt={aimedAt}
          onPress={() => onSend(answer)}
        />
        <Button
          label="Cancel"
          variant="ghost"
          size="sm"
          disabled={sending !== null}
          onPress={cancel}
        />
      </View>
    </FocusReturn>
  );
}

/**
 * The form works out these values, so a row needs to know neither the other choices nor the answer
 * under way.
 */
interface ChoiceProps {
  readonly choice: StructuredQuestionChoice;
  readonly isFirst: boolean;
  readonly isRecommended: boolean;
  readonly isSending: boolean;
  /**
   * The same string for all rows of a question, since it stands for the question rather than for
   * the single choice.
   */
  readonly aimedAt: string;
  readonly disabled: boolean;
  readonly onPress: () => void;
}

/**
 * Pressing anywhere in the row answers at once, without a separate step to confirm. While
 * disabled, the row also leaves out its hover colour, so it does not look as if it could be
 * pressed.
 */
function Choice({
  choice,
  isFirst,
  isRecommended,
  isSending,
  aimedAt,
  disabled,
  onPress,
}: ChoiceProps): ReactElement {
  const palette = useZodaTheme();
  const { typography } = useAgentUiTheme();
  return (
    <ControlPressable
      role="button"
      disabled={disabled}
      aimedAt={aimedAt}
      onPress={onPress}
      aria-busy={isSending}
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
 * In a choice, flex 1 with minWidth 0 lets the text take the free width and still shrink, so that
 * a long label wraps instead of pushing the glyph out of the row.
 */
const styles = StyleSheet.create({
  reply: { gap: SPACING.sm },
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
  labelText: { flexShrink: 1, minWidth: 0, fontSize: 13.5, fontWeight: "600", lineHeight: 19 },
  description: { fontSize: 13, lineHeight: 19 },
  start: { alignSelf: "flex-start" },
  buttons: { flexDirection: "row", gap: SPACING.sm },
});
