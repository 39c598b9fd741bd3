import { createStore } from "@zanvo/zoda/lib/store";

/** Safari ends a composition before the Enter that confirms it, and marks that key only by this code. */
const COMPOSITION_KEY_CODE = 229;

/** Whether a key press belongs to an input method's composition. The phone reports neither field. */
export function isCompositionKey(press: {
  readonly isComposing?: boolean;
  readonly keyCode?: number;
}): boolean {
  return press.isComposing === true || press.keyCode === COMPOSITION_KEY_CODE;
}

const isComposing = createStore(false);

/** Follows the compositions in an input until the signal is aborted. */
export function watchComposition(area: HTMLElement, signal: AbortSignal): void {
  let ending: ReturnType<typeof setTimeout> | undefined;
  // Korean syllables are compositions that follow one another without a pause.
  function compose(): void {
    clearTimeout(ending);
    isComposing.set(true);
  }
  // Firefox reports the composed text only after the end.
  function end(): void {
    ending = setTimeout(endComposition);
  }
  area.addEventListener("compositionupdate", compose, { signal });
  area.addEventListener("compositionend", end, { signal });
  signal.addEventListener("abort", end);
}

/** Makes the changes that wait, for whoever needs the text as it then is. */
export function endComposition(): void {
  isComposing.set(false);
}

/** Waits with a change of an input's text, which would repeat what has been composed so far. */
export function afterComposition(change: () => void): void {
  if (!isComposing.getSnapshot()) {
    change();
    return;
  }
  const stop = isComposing.subscribe(() => {
    stop();
    change();
  });
}
