import { useEffect, useRef, useState } from "react";
import type { TextInputState } from "../shared/multiTextInput";

const MAX_TYPED_VALUES = 64;

export interface TextMirror {
  /** Keeps its identity until the text or the selection changes. */
  readonly state: TextInputState;
  onStateChange(next: TextInputState): void;
  onChangeText(text: string): void;
}

/**
 * The text and selection as the input last reported them. The host may echo a typed value late,
 * which must not move the caret; a value of the host's own puts the caret at its end.
 */
export function useTextMirror(value: string, onChangeText: (text: string) => void): TextMirror {
  const [state, setState] = useState<TextInputState>({
    text: value,
    selection: { start: 0, end: 0 },
  });
  const typed = useRef({ count: 0, values: [] as string[] }).current;
  const countAtRender = typed.count;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new value is reconciled
  useEffect(() => {
    if (typed.count !== countAtRender) return;
    const echoed = typed.values.lastIndexOf(value);
    typed.values = echoed < 0 ? [] : typed.values.slice(echoed + 1);
    if (echoed >= 0) return;
    const selection = { start: value.length, end: value.length };
    setState((current) => (current.text === value ? current : { text: value, selection }));
  }, [value]);

  return {
    state,
    onStateChange: (next) => setState((current) => (isSameState(current, next) ? current : next)),
    onChangeText(text) {
      typed.count += 1;
      typed.values = [...typed.values, text].slice(-MAX_TYPED_VALUES);
      onChangeText(text);
    },
  };
}

function isSameState(left: TextInputState, right: TextInputState): boolean {
  return (
    left.text === right.text &&
    left.selection.start === right.selection.start &&
    left.selection.end === right.selection.end
  );
}
