import { useAgentUiTheme } from "@zanvo/zoda/agentChat/runtime/agentUiTheme";
import { isCompositionKey } from "@zanvo/zoda/agentChat/shared/composition";
import { fitTextArea, textAreaOf } from "@zanvo/zoda/agentChat/shared/textArea";
import { controlFocusStyle } from "@zanvo/zoda/ui/controls/text/controlText";
import { type ReactElement, useLayoutEffect, useRef } from "react";
import { StyleSheet, TextInput, type TextInputKeyPressEvent } from "react-native";

export interface ReplyFieldProps {
  readonly label: string;
  readonly value: string;
  readonly placeholder: string;
  readonly editable: boolean;
  readonly maxLength?: number;
  readonly onChangeText: (text: string) => void;
  readonly onSend: () => void;
  readonly onCancel: () => void;
}

const MIN_HEIGHT = 60;

/** The phone reports only the key. */
interface KeyPress {
  readonly key: string;
  readonly shiftKey?: boolean;
  readonly isComposing?: boolean;
  readonly keyCode?: number;
  readonly repeat?: boolean;
}

/** The field in which the user writes to an agent that waits for an answer. */
export function ReplyField({ label, onSend, onCancel, ...input }: ReplyFieldProps): ReactElement {
  const { colors, typography } = useAgentUiTheme();
  const field = useRef<TextInput>(null);

  function fit(): void {
    const area = textAreaOf(field.current);
    if (!area) return;
    const { offsetHeight } = area;
    fitTextArea(area, MIN_HEIGHT);
    if (area.offsetHeight > offsetHeight && area.matches(":focus")) revealWithButtons(area);
  }

  // Whatever rendered this anew may also have changed the width, and with it the number of lines.
  useLayoutEffect(fit);

  function onKeyPress(event: TextInputKeyPressEvent): void {
    const press: KeyPress = event.nativeEvent;
    const { key, shiftKey } = press;
    if (isCompositionKey(press)) return;
    if (key === "Escape") {
      event.preventDefault();
      if (input.editable) onCancel();
    } else if (key === "Enter" && !shiftKey) {
      event.preventDefault();
      // The Enter that opened this field can still be down.
      if (!press.repeat) onSend();
    }
  }

  const look = {
    color: colors.text,
    backgroundColor: colors.surfaceHigh,
    borderColor: colors.border,
  };
  return (
    <TextInput
      {...input}
      ref={field}
      multiline
      // The row of a text that was begun before can return while the user writes elsewhere.
      autoFocus={input.value === ""}
      // The ref is still empty when a new field gets the focus.
      onFocus={({ target }) => revealWithButtons(target)}
      onLayout={fit}
      aria-label={label}
      placeholderTextColor={colors.textSecondary}
      onKeyPress={onKeyPress}
      // The phone cannot cancel a key press, so there Enter is taken as a submit instead.
      submitBehavior="submit"
      onSubmitEditing={onSend}
      style={[typography.label, styles.field, look, controlFocusStyle(), styles.focusRing]}
    />
  );
}

/** A browser scrolls only to the field itself, which can leave the buttons below it out of sight. */
function revealWithButtons(field: unknown): void {
  textAreaOf(field)?.parentElement?.scrollIntoView?.({ block: "nearest" });
}

const styles = StyleSheet.create({
  field: {
    minHeight: MIN_HEIGHT,
    maxHeight: 160,
    paddingHorizontal: 10,
    paddingVertical: 8,
    borderWidth: 1,
    borderRadius: 6,
    fontSize: 13,
    textAlignVertical: "top",
  },
  focusRing: { outlineOffset: -1 },
});
