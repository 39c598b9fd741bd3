/*
 * Computes where a picker opens and how large it may grow, from its pill's position and the screen
 * size. Width and left edge are settled first; the vertical side then depends on the anchor.
 */
import type { ChromePickerLayout, ChromePickerTarget } from "./pickerTypes";

export const PICKER_SIZES = {
  model: { width: 500, height: 650 },
  reasoning: { width: 380, height: 460 },
  permission: { width: 380, height: 620 },
} as const;

const MARGIN = 8;
const MIN_WIDTH = 196;
const MIN_HEIGHT = 96;
const ASSUMED_PILL_HEIGHT = 28;
const UNANCHORED_BOTTOM = 72;
/** A pill whose centre is in this upper share of the screen opens its picker downward. */
const OPENS_BELOW_SHARE = 0.45;

export interface ChromePickerPlacement {
  readonly target: ChromePickerTarget;
  readonly anchor?: { readonly x: number; readonly y: number; readonly height?: number } | null;
  readonly screenWidth: number;
  readonly screenHeight: number;
  readonly shrinkWrapPermission?: boolean;
}

export function computeChromePickerLayout(placement: ChromePickerPlacement): ChromePickerLayout {
  const { target, anchor, screenWidth, screenHeight } = placement;
  const size = PICKER_SIZES[target];
  // On a 400 wide screen the model picker gets min(500, 400 - 16) = 384.
  const maxWidth = Math.min(size.width, Math.max(MIN_WIDTH, screenWidth - 2 * MARGIN));
  const horizontal = {
    maxWidth,
    width: target === "permission" && placement.shrinkWrapPermission ? undefined : maxWidth,
    left: Math.max(MARGIN, Math.min(anchor?.x ?? MARGIN, screenWidth - maxWidth - MARGIN)),
  };
  // Never below 96, even where less room is available.
  const limitHeight = (available: number) => Math.min(size.height, Math.max(MIN_HEIGHT, available));

  if (!anchor) {
    return {
      ...horizontal,
      bottom: UNANCHORED_BOTTOM,
      maxHeight: limitHeight(screenHeight - MIN_HEIGHT),
    };
  }
  // On an 800 high screen the limit is 360: a pill without height at y 359 opens downward, at 360
  // upward.
  if (anchor.y + (anchor.height ?? 0) / 2 >= screenHeight * OPENS_BELOW_SHARE) {
    const bottom = Math.max(MARGIN, screenHeight - anchor.y + MARGIN);
    return { ...horizontal, bottom, maxHeight: limitHeight(anchor.y - 2 * MARGIN) };
  }
  // `||` also replaces a height of 0: y 359 gives 359 + 28 + 8 = 395.
  const below = anchor.y + (anchor.height || ASSUMED_PILL_HEIGHT) + MARGIN;
  // Keeps at least 96 between the picker's top and the screen's lower edge.
  const top = Math.max(MARGIN, Math.min(below, screenHeight - MIN_HEIGHT));
  return { ...horizontal, top, maxHeight: limitHeight(screenHeight - below - MARGIN) };
}
