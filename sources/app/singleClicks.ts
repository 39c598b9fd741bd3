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
  view.addEventListener("click", dropRepeatedPress, true);
  return () => view.removeEventListener("click", dropRepeatedPress, true);
};

function dropRepeatedPress(event: MouseEvent): void {
  if (event.detail < 2 || !(event.target instanceof Element)) return;
  // Opening and closing something in quick succession is harmless, and often meant.
  if (event.target.closest("[role=button]:not([aria-expanded])")) event.stopPropagation();
}
