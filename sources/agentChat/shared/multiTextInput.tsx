/** A controlled text input that grows with its content and reports its text and selection together. */
import { clamp } from "@zanvo/zoda/lib/numbers";
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import { frameShowsFocus } from "@zanvo/zoda/ui/controls/fields/textFields";
import {
  type ReactElement,
  type Ref,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from "react";
import { StyleSheet, TextInput, type TextInputKeyPressEvent } from "react-native";
import { useAgentUiTheme } from "../runtime/agentUiTheme";
import { isCompositionKey, watchComposition } from "./composition";
import type { TextSelection } from "./findActiveWord";
import { fitTextArea, textAreaOf } from "./textArea";

export const MULTI_TEXT_INPUT_LINE_HEIGHT = 22;

export interface TextInputState {
  readonly text: string;
  readonly selection: TextSelection;
}

export interface MultiTextInputKeyEvent {
  readonly key: string;
  readonly shiftKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  /** The key is held down, perhaps since before the input had the focus. */
  readonly repeat: boolean;
}

export interface MultiTextInputHandle {
  focus(): void;
  /** What is typed next follows the text. The phone's caret stays where it is. */
  moveToEnd(): void;
  /** Replaces both, and reports them as a user's edit would. */
  setTextAndSelection(text: string, selection: TextSelection): void;
}

export interface MultiTextInputProps {
  readonly ref?: Ref<MultiTextInputHandle>;
  readonly value: string;
  readonly placeholder?: string;
  readonly paddingTop?: number;
  readonly paddingBottom?: number;
  readonly lineHeight?: number;
  readonly fontSize?: number;
  readonly maxHeight?: number;
  readonly onChangeText: (text: string) => void;
  readonly onStateChange?: (state: TextInputState) => void;
  /** The content's height with its paddings. */
  readonly onContentHeightChange?: (height: number) => void;
  /** True keeps the key from the input. */
  readonly onKeyPress?: (event: MultiTextInputKeyEvent) => boolean;
  readonly onFocus?: () => void;
  readonly onBlur?: () => void;
  /**
   * Called in a browser, for files that are dropped on the page, or pasted without a text. The input
   * does not take them.
   */
  readonly onFilesAttached?: (files: readonly File[]) => void;
}

export function MultiTextInput(props: MultiTextInputProps): ReactElement {
  const { value, paddingTop = 0, paddingBottom = 0, maxHeight = 120, fontSize = 16 } = props;
  const { lineHeight = MULTI_TEXT_INPUT_LINE_HEIGHT } = props;
  const minHeight = lineHeight + paddingTop + paddingBottom;
  const { colors, typography } = useAgentUiTheme();
  const latest = useLatest(props);
  const input = useRef<TextInput>(null);
  const atEnd = { start: value.length, end: value.length };
  const state = useRef<TextInputState>({ text: value, selection: atEnd });
  /** A selection can only be set once the text it refers to has been rendered. */
  const pendingState = useRef<TextInputState | null>(null);
  /** The text at a handled Enter, until the phone has reported that key's line break. */
  const textAtEnter = useRef<string | null>(null);

  function report(next: TextInputState): void {
    state.current = next;
    latest.current.onStateChange?.(next);
  }

  function edit(next: TextInputState): void {
    latest.current.onChangeText(next.text);
    report(next);
  }

  function handleChangeText(text: string): void {
    const atEnter = textAtEnter.current;
    textAtEnter.current = null;
    // The line break may never come, and pasted or dictated text has no key press of its own.
    if (atEnter !== null && [atEnter, value].some((base) => addsLineBreak(base, text))) return;
    // The phone reports the selection in a later event; until then the caret follows the edit.
    const { selection, text: before } = state.current;
    const caret =
      textAreaOf(input.current)?.selectionEnd ??
      clamp(selection.end + text.length - before.length, 0, text.length);
    edit({ text, selection: { start: caret, end: caret } });
  }

  function handleKeyPress(event: TextInputKeyPressEvent): void {
    const native: { key: string } & Partial<KeyboardEvent> = event.nativeEvent;
    const { key, shiftKey = false, ctrlKey = false, metaKey = false, repeat = false } = native;
    const handled =
      !isCompositionKey(native) && props.onKeyPress?.({ key, shiftKey, ctrlKey, metaKey, repeat });
    if (handled) event.preventDefault();
    // The phone ignores preventDefault, so the line break of a handled Enter is dropped later.
    textAtEnter.current = handled && key === "Enter" && !textAreaOf(input.current) ? value : null;
  }

  function fit(): void {
    const area = textAreaOf(input.current);
    if (area) latest.current.onContentHeightChange?.(fitTextArea(area, minHeight));
  }

  useImperativeHandle(props.ref, () => ({
    focus: () => input.current?.focus(),
    moveToEnd() {
      const area = textAreaOf(input.current);
      area?.setSelectionRange(area.value.length, area.value.length);
    },
    setTextAndSelection(text, selection) {
      pendingState.current = { text, selection };
      edit(pendingState.current);
    },
  }));

  // A browser puts the caret in front of the text that a field begins with.
  useLayoutEffect(() => {
    const { start, end } = state.current.selection;
    textAreaOf(input.current)?.setSelectionRange(start, end);
  }, []);

  useEffect(() => {
    const area = textAreaOf(input.current);
    // React repeats each text in this property, and in Chromium that limits every undo to one letter.
    if (area) Object.defineProperty(area, "defaultValue", { value: "", writable: true });
    function reportFiles({ clipboardData }: ClipboardEvent): void {
      // An office program adds a picture of the text that it copies.
      if (!clipboardData?.files.length || clipboardData.getData("text/plain")) return;
      latest.current.onFilesAttached?.([...clipboardData.files]);
    }
    // Dropped anywhere on the page, a file would open in the browser.
    function reportDrop(event: DragEvent): void {
      const { type, dataTransfer } = event;
      if (!dataTransfer?.types.includes("Files")) return;
      event.preventDefault();
      if (type === "drop") latest.current.onFilesAttached?.([...dataTransfer.files]);
    }
    const listening = new AbortController();
    if (area) watchComposition(area, listening.signal);
    area?.addEventListener("paste", reportFiles, listening);
    for (const type of ["dragover", "drop"] as const)
      pageWindow()?.addEventListener(type, reportDrop, listening);
    return () => listening.abort();
  }, [latest]);

  // Whatever rendered this anew may also have changed the width, and with it the number of lines.
  useLayoutEffect(fit);

  useLayoutEffect(() => {
    const area = textAreaOf(input.current);
    const { text, selection } = state.current;
    if (text !== value) {
      const start = placeAfterChange(selection.start, text, value);
      const end = placeAfterChange(selection.end, text, value);
      state.current = { text: value, selection: { start, end } };
      // A browser puts the caret behind a text that it is given, also while the user types elsewhere in it.
      if (area?.matches(":focus")) area.setSelectionRange(start, end);
    }
    if (pendingState.current?.text !== value) return;
    const { start, end } = pendingState.current.selection;
    pendingState.current = null;
    if (area) area.setSelectionRange(start, end);
    else input.current?.setSelection(start, end);
  });

  return (
    <TextInput
      ref={input}
      multiline
      aria-label="Message"
      value={value}
      placeholder={props.placeholder}
      placeholderTextColor={colors.textSecondary}
      onChangeText={handleChangeText}
      onSelectionChange={({ nativeEvent: { selection } }) =>
        report({ text: state.current.text, selection })
      }
      onContentSizeChange={({ nativeEvent: { contentSize } }) => {
        if (!textAreaOf(input.current)) props.onContentHeightChange?.(contentSize.height);
      }}
      onLayout={fit}
      onKeyPress={handleKeyPress}
      onFocus={props.onFocus}
      onBlur={props.onBlur}
      style={[
        styles.input,
        frameShowsFocus,
        typography.body,
        { color: colors.text, fontSize, lineHeight, paddingTop, paddingBottom, maxHeight },
        { minHeight },
      ]}
    />
  );
}

/** A place keeps what stands before it, or else its distance from the end. */
function placeAfterChange(place: number, before: string, after: string): number {
  const isKept = place < before.length && after.startsWith(before.slice(0, place));
  return isKept ? place : Math.max(0, after.length - (before.length - place));
}

function addsLineBreak(before: string, after: string): boolean {
  return (
    after.length === before.length + 1 && after.replaceAll("\n", "") === before.replaceAll("\n", "")
  );
}

const styles = StyleSheet.create({
  input: { width: "100%", paddingHorizontal: 0, textAlignVertical: "top" },
});
