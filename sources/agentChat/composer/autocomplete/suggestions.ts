/** Finds the word to complete, runs the host's suggestion source for it and applies a choice. */
import { type ComponentType, useEffect, useMemo, useState } from "react";
import { findActiveWord, type TextSelection } from "../../shared/findActiveWord";

export interface SuggestionHeading {
  readonly title: string;
  readonly count?: number | string;
}

export interface AgentInputSuggestion {
  readonly key: string;
  /** Replaces the active word, prefix included. An empty text removes the word. */
  readonly text: string;
  readonly component: ComponentType;
  readonly heading?: SuggestionHeading;
  readonly height?: number;
  /** Shows an "Enter" key cap while the row is highlighted. */
  readonly enterHint?: boolean;
  readonly onSelect?: () => void;
}

/**
 * A rejection counts as no suggestions. Keep the function's identity stable: a new function starts
 * a new request and hides the current list until it resolves.
 */
export type SuggestionSource = (query: string) => Promise<readonly AgentInputSuggestion[]>;

export const DEFAULT_AUTOCOMPLETE_PREFIXES: readonly string[] = ["@", "/", ":"];
const NO_SUGGESTIONS: readonly AgentInputSuggestion[] = [];
export const EMPTY_AUTOCOMPLETE_SUGGESTIONS: SuggestionSource = async () => NO_SUGGESTIONS;

export function useActiveWord(
  text: string,
  { start, end }: TextSelection,
  prefixes = DEFAULT_AUTOCOMPLETE_PREFIXES,
): string | null {
  // The dependencies are the two offsets, so a new selection object with equal numbers does not
  // repeat the search.
  return useMemo(
    () => findActiveWord(text, { start, end }, prefixes)?.activeWord ?? null,
    [text, start, end, prefixes],
  );
}

export interface ActiveSuggestionState {
  readonly suggestions: readonly AgentInputSuggestion[];
  /** -1 when no entry is highlighted. */
  readonly selected: number;
  /** The request that produced `suggestions`. */
  readonly request?: object;
}

export interface SuggestionOptions {
  /** Carries the highlight over by index; false carries it over by key. */
  readonly clampSelection?: boolean;
  readonly autoSelectFirst?: boolean;
  readonly wrapAround?: boolean;
}

/**
 * Returns the same object when there is nothing to clear, which lets a React state setter skip the
 * update.
 */
export function clearSuggestionState(state: ActiveSuggestionState): ActiveSuggestionState {
  const isClear = state.suggestions.length === 0 && state.selected === -1;
  return isClear ? state : { suggestions: NO_SUGGESTIONS, selected: -1 };
}

/**
 * Keeps `request`, which the plain clear drops, and the identity of a state that is already clear.
 */
function clearResolvedSuggestionState(state: ActiveSuggestionState): ActiveSuggestionState {
  const cleared = clearSuggestionState(state);
  return cleared === state ? state : { ...state, ...cleared };
}

/** Reports nothing from the moment the query changes until its own suggestions arrive. */
export function useActiveSuggestions(
  query: string | null,
  source: SuggestionSource,
  { clampSelection = true, autoSelectFirst = true, wrapAround = true }: SuggestionOptions = {},
): readonly [
  suggestions: readonly AgentInputSuggestion[],
  selected: number,
  moveUp: () => void,
  moveDown: () => void,
] {
  // This object's identity ties a result to its query and source. Results stored under another
  // request are not reported.
  const request = useMemo(() => ({ query, source }), [query, source]);
  const [state, setState] = useState<ActiveSuggestionState>({
    suggestions: NO_SUGGESTIONS,
    selected: -1,
  });

  useEffect(() => {
    let superseded = false;
    async function run(word: string): Promise<void> {
      try {
        const suggestions = await request.source(word);
        // An answer that arrives after the cleanup belongs to an older run, and storing it could
        // overwrite newer suggestions.
        if (superseded) return;
        const highlight = clampSelection ? highlightByIndex : highlightByKey;
        setState((previous) => ({
          suggestions,
          selected: highlight(previous, suggestions, autoSelectFirst),
          request,
        }));
      } catch {
        // Handles a source that throws at once as well as a rejected promise.
        if (!superseded) setState(clearResolvedSuggestionState);
      }
    }
    // Both null and an empty query clear the list without calling the source.
    if (request.query) void run(request.query);
    else setState(clearResolvedSuggestionState);
    return () => {
      superseded = true;
    };
  }, [request, clampSelection, autoSelectFirst]);

  // Moves only within the list of the current request, so `last` is at least 0. The updater reads
  // the latest state, so two moves before a render both count.
  const move = (next: (selected: number, last: number) => number) => () =>
    setState((current) =>
      current.request === request && current.suggestions.length > 0
        ? { ...current, selected: next(current.selected, current.suggestions.length - 1) }
        : current,
    );
  // In a list of 3, moving up from 0 gives 2 with wrap-around and 0 without; from -1 the results
  // are the same.
  const moveUp = move((selected, last) => {
    if (selected > 0) return selected - 1;
    return wrapAround ? last : 0;
  });
  // From -1 this goes to 0, the first entry.
  const moveDown = move((selected, last) => {
    if (selected < last) return selected + 1;
    return wrapAround ? 0 : last;
  });

  return state.request === request
    ? [state.suggestions, state.selected, moveUp, moveDown]
    : [NO_SUGGESTIONS, -1, moveUp, moveDown];
}

function highlightByIndex(
  previous: ActiveSuggestionState,
  next: readonly AgentInputSuggestion[],
  autoSelectFirst: boolean,
): number {
  // A highlight of 4 over 3 new entries becomes 2. A highlight of -1 becomes 0 with
  // `autoSelectFirst` and stays -1 without it; an empty list gives -1.
  const index = Math.min(previous.selected, next.length - 1);
  return index < 0 && next.length > 0 && autoSelectFirst ? 0 : index;
}

function highlightByKey(
  previous: ActiveSuggestionState,
  next: readonly AgentInputSuggestion[],
  autoSelectFirst: boolean,
): number {
  // Index -1 reads undefined here. Without a highlight, or when its key is gone, the choice falls
  // back to the index rule.
  const highlighted = previous.suggestions[previous.selected];
  const index = highlighted ? next.findIndex(({ key }) => key === highlighted.key) : -1;
  return index >= 0 ? index : highlightByIndex(previous, next, autoSelectFirst);
}

/** Writes a suggestion over the active word, or over the selection when no word is active. */
export function applySuggestion(
  text: string,
  selection: TextSelection,
  replacement: string,
  prefixes = DEFAULT_AUTOCOMPLETE_PREFIXES,
  addSpace = true,
): { readonly text: string; readonly cursorPosition: number } {
  const match = findActiveWord(text, selection, prefixes);
  const before = text.slice(0, match?.offset ?? selection.start);
  const after = text.slice(match?.endOffset ?? selection.end);
  // With a match, a space that already follows is reused and the cursor lands before it. Without a
  // match a space is added even then.
  const space = addSpace && !(match && after.startsWith(" ")) ? " " : "";
  const head = before + replacement + space;
  return { text: head + after, cursorPosition: head.length };
}
