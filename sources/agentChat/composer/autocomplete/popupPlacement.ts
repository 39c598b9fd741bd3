/*
 * Computes where the suggestion popup goes: it bounds the free band between the top inset and the
 * keyboard, fits the rows into it, then shifts the result from window to host coordinates.
 */
import type { LayoutRectangle } from "react-native";

export const SUGGESTION_ROW_HEIGHT = 48;
const MAX_POPUP_HEIGHT = 240;
const POPUP_BORDERS = 2;
const GAP_ABOVE_ANCHOR = 8;

export interface PopupConstraints {
  /** Both in window coordinates. */
  readonly host: LayoutRectangle;
  readonly anchor: LayoutRectangle;
  readonly rows: number;
  readonly horizontalInset: number;
  readonly keyboardTop: number | null;
  readonly topInset: number;
}

/** The popup's rectangle in the host: above the anchor and the keyboard. Null without room. */
export function placePopup(constraints: PopupConstraints): LayoutRectangle | null {
  const { host, anchor, rows, horizontalInset, keyboardTop, topInset } = constraints;
  if (keyboardTop !== null && !Number.isFinite(keyboardTop)) return null;
  const bottom = Math.min(host.y + host.height, keyboardTop ?? Number.POSITIVE_INFINITY);
  const top = Math.min(bottom, host.y + Math.max(0, topInset));
  const popupBottom = Math.max(top, Math.min(anchor.y, bottom)) - GAP_ABOVE_ANCHOR;
  const wanted = rows * SUGGESTION_ROW_HEIGHT + POPUP_BORDERS;
  // With host y 0 and height 800, keyboard 500, inset 50, anchor y 450 and 3 rows, the popup ends
  // at 442, wants 146 of the 392 free and gets y 296.
  const height = Math.min(MAX_POPUP_HEIGHT, wanted, popupBottom - top);
  const width = Math.min(anchor.width - 2 * horizontalInset, host.width);
  // Written as a negation so that a NaN size also gives null.
  if (!(height > POPUP_BORDERS && width > 0)) return null;
  const x = Math.max(0, Math.min(anchor.x - host.x + horizontalInset, host.width - width));
  return { x, y: popupBottom - host.y - height, width, height };
}
