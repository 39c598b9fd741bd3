import { pageWindow } from "@zanvo/zoda/platform/browser/page";
import type { RefCallback } from "react";
import type { View } from "react-native";
import { hasTouchKeyboard } from "./composer/composerInput";

/**
 * The ref of a view with two rules for the mouse. A double click presses once: its second click would land
 * on whatever the first one put there, such as Stop in place of Send, or the Allow of a request that the user
 * has not read. And a press on a button does not end the writing in a composer.
 */
export const mousePressesRef: RefCallback<View> = (view) => {
  const page = pageWindow();
  if (!page || !(view instanceof page.HTMLElement)) return;
  view.addEventListener("pointerdown", keepFocus, true);
  view.addEventListener("mousedown", keepFocus, true);
  view.addEventListener("click", dropRepeatedPress, true);
  return () => {
    view.removeEventListener("pointerdown", keepFocus, true);
    view.removeEventListener("mousedown", keepFocus, true);
    view.removeEventListener("click", dropRepeatedPress, true);
  };
};

/** A disabled button gets no `mousedown`, but passes the focus on to the pane around it. */
function keepFocus(event: MouseEvent): void {
  const isWriting = document.activeElement?.tagName === "TEXTAREA" && !hasTouchKeyboard();
  const button = event.type === "mousedown" ? "[role=button]" : ":disabled";
  if (isWriting && event.target instanceof Element && event.target.closest(button))
    event.preventDefault();
}

/** Whether one of the last clicks in quick succession met something that takes presses. */
let hasPressed = false;

function dropRepeatedPress(event: MouseEvent): void {
  if (!(event.target instanceof Element)) return;
  if (event.detail < 2 || !hasPressed) {
    // A button that still waits has taken no press, so the next click can be the first one that counts.
    hasPressed = !event.target.closest('[aria-disabled="true"]');
    return;
  }
  // Opening and closing something in quick succession is harmless, and often meant.
  if (event.target.closest("[role=button]:not([aria-expanded])")) event.stopPropagation();
}
