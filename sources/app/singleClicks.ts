import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import type { RefCallback } from "react";
import type { View } from "react-native";

/**
 * The ref of a view in which a double click presses once. Its second click would land on whatever the
 * first one put there: Stop in place of Send, or the Allow of a request that the user has not read.
 */
export const singleClicksRef: RefCallback<View> = (view) => {
  const page = pageWindow();
  if (!page || !(view instanceof page.HTMLElement)) return;
  view.addEventListener("pointerdown", keepFocus, true);
  view.addEventListener("mousedown", dropRepeatedPress, true);
  view.addEventListener("click", dropRepeatedPress, true);
  return () => {
    view.removeEventListener("pointerdown", keepFocus, true);
    view.removeEventListener("mousedown", dropRepeatedPress, true);
    view.removeEventListener("click", dropRepeatedPress, true);
  };
};

/** A press on a disabled button would take the keyboard focus out of the field beside it. */
function keepFocus(event: PointerEvent): void {
  if (event.target instanceof Element && event.target.closest(":disabled")) event.preventDefault();
}

function dropRepeatedPress(event: MouseEvent): void {
  if (event.detail < 2 || !(event.target instanceof Element)) return;
  // Opening and closing something in quick succession is harmless, and often meant.
  if (!event.target.closest("[role=button]:not([aria-expanded])")) return;
  event.stopPropagation();
  // The second press would also move the keyboard focus there.
  event.preventDefault();
}
