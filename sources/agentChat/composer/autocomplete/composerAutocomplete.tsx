/** Connects the composer's text to the suggestion source, the keys and the popup. */
import { useLatest } from "@zanvo/zoda/lib/useLatest";
import { createElement, type ReactElement, type RefObject, useCallback, useState } from "react";
import { StyleSheet, Text, type View } from "react-native";
import type {
  MultiTextInputHandle,
  MultiTextInputKeyEvent,
  TextInputState,
} from "../../shared/multiTextInput";
import type { AgentInputProps } from "../composerTypes";
import { AgentInputAutocomplete, agentInputAutocompleteRowCount } from "./agentInputAutocomplete";
import { NativeAutocompletePortal, type PopupRenderer } from "./nativeAutocomplete";
import { SUGGESTION_ROW_HEIGHT } from "./popupPlacement";
import {
  type AgentInputSuggestion,
  applySuggestion,
  DEFAULT_AUTOCOMPLETE_PREFIXES,
  EMPTY_AUTOCOMPLETE_SUGGESTIONS,
  useActiveSuggestions,
  useActiveWord,
} from "./suggestions";

export interface ComposerAutocomplete {
  readonly suggestions: readonly AgentInputSuggestion[];
  /**
   * A negative value means no row is highlighted; Enter and Tab then take the first.
   */
  readonly selected: number;
  apply(index: number): void;
  /** True when the suggestion list took the key. */
  handleKey(event: MultiTextInputKeyEvent): boolean;
}

export function useComposerAutocomplete(
  props: AgentInputProps,
  mirror: TextInputState,
  input: RefObject<MultiTextInputHandle | null>,
): ComposerAutocomplete {
  // The defaults are shared constants, so a host that passes neither prop does not hand the hooks
  // below a new array or function on every render.
  const {
    autocompletePrefixes: prefixes = DEFAULT_AUTOCOMPLETE_PREFIXES,
    autocompleteSuggestions: source = EMPTY_AUTOCOMPLETE_SUGGESTIONS,
  } = props;
  // The mirror keeps its identity until the text or the caret changes, and so does a dismissal.
  const [dismissedAt, setDismissedAt] = useState<TextInputState | null>(null);
  const word = useActiveWord(mirror.text, mirror.selection, prefixes);
  // Compared by identity: Escape stores the current mirror state, which closes the list for
  // exactly that text and caret. The next edit or caret move makes a new state that no longer
  // matches, and the word is looked up again.
  const query = dismissedAt === mirror ? null : word;
  const [suggestions, selected, moveUp, moveDown] = useActiveSuggestions(query, source);

  function apply(index: number): void {
    const suggestion = suggestions[index];
    // An index without an entry, or an input that is not mounted, leaves everything untouched,
    // including the entry's `onSelect`, which otherwise runs before the text changes.
    if (!suggestion || !input.current) return;
    suggestion.onSelect?.();
    const { text, cursorPosition: caret } = applySuggestion(
      mirror.text,
      mirror.selection,
      suggestion.text,
      prefixes,
      suggestion.text !== "",
    );
    input.current.setTextAndSelection(text, { start: caret, end: caret });
    // In a browser, clicking the row took the focus out of the input.
    input.current.focus();
    props.onLightInteraction?.();
  }

  function handleKey({ key, shiftKey }: MultiTextInputKeyEvent): boolean {
    // With no list open each key falls through, so arrows move the caret and Enter and Escape are
    // free for the composer.
    if (suggestions.length === 0) return false;
    if (key === "ArrowUp") moveUp();
    else if (key === "ArrowDown") moveDown();
    else if (key === "Enter" || (key === "Tab" && !shiftKey)) apply(Math.max(0, selected));
    else if (key === "Escape") setDismissedAt(mirror);
    else return false;
    // Reached only by keys the list used. Shift+Tab and ordinary characters have already returned
    // false.
    return true;
  }

  return { suggestions, selected, apply, handleKey };
}

export interface SuggestionPopupProps {
  readonly autocomplete: ComposerAutocomplete;
  readonly anchorRef: RefObject<View | null>;
  readonly horizontalInset: number;
}

export function SuggestionPopup({
  autocomplete,
  ...placement
}: SuggestionPopupProps): ReactElement {
  const { suggestions, selected } = autocomplete;
  // Read when the row is pressed, so `apply` works with the text and caret of the latest render,
  // not those the renderer was built with. `isCurrent` first rejects a press on a popup that has
  // lost its turn.
  const latest = useLatest(autocomplete);
  // A new renderer remounts the popup, which would swallow a press that is under way.
  const renderList = useCallback<PopupRenderer>(
    (maxHeight, isCurrent) => (
      <AgentInputAutocomplete
        suggestions={suggestions.map(({ component, key }) => createElement(component, { key }))}
        headings={suggestions.map(({ heading }) => heading)}
        heights={suggestions.map(({ height }) => height)}
        enterHints={suggestions.map(({ enterHint }) => enterHint)}
        keyLegend={suggestions.some(({ heading }) => heading)}
        selectedIndex={selected}
        itemHeight={SUGGESTION_ROW_HEIGHT}
        maxHeight={maxHeight}
        onSelect={(index) => isCurrent() && latest.current.apply(index)}
      />
    ),
    [suggestions, selected, latest],
  );
  // Has to use the same headings, heights and row height as the list above, or the space reserved
  // for the popup would not fit its content.
  const rows = agentInputAutocompleteRowCount(
    suggestions.length,
    SUGGESTION_ROW_HEIGHT,
    suggestions.map(({ heading }) => heading),
    suggestions.map(({ height }) => height),
  );
  return (
    <NativeAutocompletePortal {...placement} rows={rows}>
      {renderList}
    </NativeAutocompletePortal>
  );
}

/** The focus stays in the input, so only this announces the highlight to a screen reader. */
export function SuggestionAnnouncement({
  suggestions,
  selected,
}: ComposerAutocomplete): ReactElement {
  // An index outside the list gives undefined, which leaves the live region mounted but empty.
  const highlighted = suggestions[selected];
  return (
    <Text aria-live="polite" style={styles.offscreen}>
      {highlighted &&
        `${highlighted.text || highlighted.key}, suggestion ${selected + 1} of ${suggestions.length}`}
    </Text>
  );
}

/**
 * Hidden by size and opacity, because `display: "none"` would take the text away from screen
 * readers too.
 */
const styles = StyleSheet.create({
  offscreen: { position: "absolute", width: 1, height: 1, overflow: "hidden", opacity: 0 },
});
