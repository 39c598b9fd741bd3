/** The rules by which a host that tracks scrolling collapses a page's header. */

export interface PageScrollState {
  readonly scrolled: boolean;
  readonly collapsed: boolean;
}

export const PAGE_SCROLL_AT_REST: PageScrollState = { scrolled: false, collapsed: false };

export const PAGE_HEADER_MOTION = {
  transitionProperty: "max-height, opacity, margin, padding, font-size, box-shadow",
  transitionDuration: "160ms",
} as const;

const COLLAPSE_OFFSET = 24;
const MIN_SPARE_LENGTH = 96;
const OVERLAP_TOLERANCE = 8;
const MIN_REGION_HEIGHT = 200;

/**
 * `spare` is how far the page can scroll. On a short page, collapsing would remove the very room that
 * was scrolled, and the header would flicker. A collapsed header expands only at the top.
 */
export function nextPageScroll(
  previous: PageScrollState,
  top: number,
  spare: number,
): PageScrollState {
  return {
    scrolled: top > 0,
    collapsed: previous.collapsed ? top > 0 : top > COLLAPSE_OFFSET && spare > MIN_SPARE_LENGTH,
  };
}

type Bounds = Pick<DOMRect, "left" | "right" | "top" | "bottom" | "width" | "height">;

export function isUnderHeader(header: Bounds, candidate: Bounds): boolean {
  const overlap = Math.min(header.right, candidate.right) - Math.max(header.left, candidate.left);
  return (
    header.width > 0 &&
    overlap >= header.width / 2 &&
    candidate.top >= header.bottom - OVERLAP_TOLERANCE &&
    candidate.height >= MIN_REGION_HEIGHT
  );
}

/** Whether nothing visible stands above or beside the element within `root`. For browsers only. */
export function leadsPage(element: Element, root: Element): boolean {
  const parent = element.parentElement;
  if (element === root || !parent) return true;
  const siblings = [...parent.children];
  const { display, flexDirection } = getComputedStyle(parent);
  if (display.includes("flex") && flexDirection.startsWith("row") && siblings.length > 1)
    return false;
  const earlier = siblings.slice(0, siblings.indexOf(element));
  return (
    earlier.every((sibling) => sibling.getBoundingClientRect().height <= 0) &&
    leadsPage(parent, root)
  );
}
