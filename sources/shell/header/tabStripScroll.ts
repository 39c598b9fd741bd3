/** The scroll arithmetic of the tab strip. */

import { clamp } from "@zanvo/zoda/lib/numbers";

const EDGE_MARGIN = 6;
/**
 * Differences of up to 2 pixels count as no overflow, so fractional layout widths do not bring up
 * a chevron.
 */
const OVERFLOW_TOLERANCE = 2;
/**
 * A share below 1 keeps part of the previous view on screen: a view 200 wide moves by 130.
 */
const CHEVRON_STEP = 0.65;

export interface StripScroll {
  readonly visibleWidth: number;
  readonly contentWidth: number;
  readonly offset: number;
}

export interface TabBounds {
  readonly x: number;
  readonly width: number;
}

export function hiddenTabSides({ visibleWidth, contentWidth, offset }: StripScroll): {
  readonly before: boolean;
  readonly after: boolean;
} {
  const excess = contentWidth - visibleWidth;
  const overflows = visibleWidth > 0 && excess > OVERFLOW_TOLERANCE;
  return {
    before: overflows && offset > OVERFLOW_TOLERANCE,
    after: overflows && offset < excess - OVERFLOW_TOLERANCE,
  };
}

export function offsetAfterStep(scroll: StripScroll, direction: -1 | 1): number {
  return withinContent(scroll, scroll.offset + direction * scroll.visibleWidth * CHEVRON_STEP);
}

/** The offset that brings a tab into view, or null when no scrolling is needed. */
export function offsetRevealing(scroll: StripScroll, tab: TabBounds): number | null {
  const { offset, visibleWidth } = scroll;
  if (visibleWidth === 0) return null;
  // In a view 200 wide at offset 0 with content 500 wide, a tab at 250 with width 80 gives an
  // `atEnd` of 136, and the view moves there.
  const atStart = tab.x - EDGE_MARGIN;
  const atEnd = tab.x + tab.width - visibleWidth + EDGE_MARGIN;
  const target = withinContent(scroll, atStart < offset ? atStart : Math.max(offset, atEnd));
  return Math.abs(target - offset) > 1 ? target : null;
}

function withinContent({ contentWidth, visibleWidth }: StripScroll, offset: number): number {
  // The inner maximum keeps the upper bound at 0 when the content is narrower than the view.
  return clamp(offset, 0, Math.max(0, contentWidth - visibleWidth));
}
