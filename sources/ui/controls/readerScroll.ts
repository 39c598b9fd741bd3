/** Tells the reader's own scrolling from what else moves a page. A phone app cannot tell, and counts nothing. */
import { pageWindow } from "@zanvo/zoda/platform/browser/page";

/** A page scrolls on for a while after the reader's gesture, with less than this between two steps. */
const LONGEST_GAP_MS = 100;
const LONGEST_COASTING_MS = 3000;
const GESTURES = ["wheel", "touchmove", "keydown"] as const;
/** Tab scrolls to what it reaches. */
const KEYS = new Set(["Tab", "PageUp", "PageDown", "Home", "End", "ArrowUp", "ArrowDown"]);
const PASSIVELY = { capture: true, passive: true };

let steps = 0;
let lastGestureAt = Number.NEGATIVE_INFINITY;
let lastStepAt = Number.NEGATIVE_INFINITY;

/** How many steps the reader has scrolled while `watchReaderScroll` was on. */
export function readerScrollSteps(): number {
  return steps;
}

/** Returns the function that ends it. */
export function watchReaderScroll(): () => void {
  const page = pageWindow();
  for (const name of GESTURES) page?.addEventListener(name, onGesture, PASSIVELY);
  page?.addEventListener("scroll", onScroll, PASSIVELY);
  return () => {
    for (const name of GESTURES) page?.removeEventListener(name, onGesture, PASSIVELY);
    page?.removeEventListener("scroll", onScroll, PASSIVELY);
  };
}

function onGesture(event: Event): void {
  if (event instanceof KeyboardEvent && !KEYS.has(event.key)) return;
  const { timeStamp } = event;
  lastGestureAt = timeStamp;
  lastStepAt = timeStamp;
}

function onScroll({ timeStamp }: Event): void {
  const isCoasting = timeStamp - lastGestureAt < LONGEST_COASTING_MS;
  if (!isCoasting || timeStamp - lastStepAt > LONGEST_GAP_MS) return;
  lastStepAt = timeStamp;
  steps += 1;
}
