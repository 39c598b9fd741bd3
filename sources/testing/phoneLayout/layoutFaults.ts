import { letterWidth, textSize } from "./textSize";
import type { Box, LaidOut } from "./yogaLayout";

/** Tolerance in pixels, because text is measured only approximately. */
const SLACK = 1;
/** A longer word, such as a URL, may break across lines. */
const LONGEST_WHOLE_WORD = 14;
/** The fewest letters that a truncated text must still show. */
const FEWEST_LETTERS = 3;
const SMALLEST_TARGET = 16;

interface Edges {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** The context that an element inherits from its ancestors. */
interface Surroundings {
  /** The part of the window in which the element is visible. */
  readonly sight: Edges;
  /** The nearest scrolling ancestor. */
  readonly scroller: Element | null;
  /** The ancestors' labels. */
  readonly path: readonly string[];
}

/** A visible text or pressable element. */
interface Shown extends LaidOut, Surroundings {
  readonly name: string;
  /** The area that the content covers, which for a text is often smaller than its box. */
  readonly contentEdges: Edges;
}

/** Lists every text in a window that cannot be read and every control that cannot be pressed. */
export function layoutFaults(window: LaidOut): string[] {
  const sight = edgesOf(window.box);
  const shown = [...whatShows(window, { sight, scroller: null, path: [] })];
  return shown.flatMap((part, index) => [
    ...(isWithin(edgesOf(part.box), part.sight) ? [] : [`${part.name} is out of sight`]),
    ...(isCut(part) ? [`${part.name} has too little room`] : []),
    ...(isTooSmall(part) ? [`${part.name} is too small to press`] : []),
    // Later elements are painted on top.
    ...shown
      .slice(index + 1)
      .filter((later) => covers(later, part))
      .map((later) => `${later.name} covers ${part.name}`),
  ]);
}

function* whatShows(part: LaidOut, around: Surroundings): Generator<Shown> {
  const { element, style, box, text, children } = part;
  if (style.display === "none" || style.opacity === 0) return;
  const label = element.getAttribute("aria-label") ?? element.getAttribute("data-testid");
  if (text === null ? isPressable(element) && children.length > 0 : hasLetters(text)) {
    const [left, top, width, height] = [box.left, box.top, box.width, box.height].map(Math.round);
    const place = [...around.path, `${left},${top} ${width}×${height}`].join(" > ");
    const name = `"${short(text ?? label ?? element.textContent ?? "")}" (${place})`;
    yield { ...part, ...around, name, contentEdges: contentEdgesOf(part) };
  }
  const inside = {
    sight: sightInside(part, around.sight),
    scroller: isScroller(part) ? element : around.scroller,
    path: label ? [...around.path, short(label)] : around.path,
  };
  for (const child of children) yield* whatShows(child, inside);
}

const short = (text: string): string => (text.length > 40 ? `${text.slice(0, 40)}…` : text);

/** Some texts are invisible placeholders that only reserve a line. */
const hasLetters = (text: string): boolean => /[^\s\u200B]/.test(text);

const isPressable = (element: Element): boolean => element.matches("a, button, [tabindex]");

const isScroller = ({ style }: LaidOut): boolean => "overflowX" in style;

/** A scroll view makes all its content reachable, provided that it is visible itself. */
function sightInside(part: LaidOut, sight: Edges): Edges {
  const { style, box } = part;
  const edges = edgesOf(box);
  const isClipping = style.overflow === "hidden" || style.overflow === "scroll";
  if (!isScroller(part)) return isClipping ? common(edges, sight) : sight;
  if (!isWithin(edges, sight)) return common(edges, sight);
  return style.overflowX === "auto"
    ? { ...edges, left: Number.NEGATIVE_INFINITY, right: Number.POSITIVE_INFINITY }
    : { ...edges, top: Number.NEGATIVE_INFINITY, bottom: Number.POSITIVE_INFINITY };
}

function isCut({ text, style, box, element }: Shown): boolean {
  if (text === null || element.matches("input, textarea")) return false;
  const words = text.split(/\s+|(?<=-)/).map(({ length }) => length);
  const letters = style.numberOfLines
    ? Math.min(text.length, FEWEST_LETTERS)
    : Math.max(...words.filter((length) => length <= LONGEST_WHOLE_WORD));
  const { height } = textSize(text, style, box.width);
  return box.width + SLACK < letters * letterWidth(style) || box.height + SLACK < height;
}

function isTooSmall({ element, box }: Shown): boolean {
  return isPressable(element) && Math.min(box.width, box.height) < SMALLEST_TARGET;
}

function covers(later: Shown, { text, contentEdges, scroller }: Shown): boolean {
  if (text === null || later.scroller !== scroller) return false;
  const { left, top, right, bottom } = common(later.contentEdges, contentEdges);
  return right - left > SLACK && bottom - top > SLACK;
}

function contentEdgesOf({ text, style, box }: LaidOut): Edges {
  const edges = edgesOf(box);
  if (text === null) return edges;
  const rest = Math.max(0, box.width - textSize(text, style, box.width).width);
  const before = { right: rest, center: rest / 2 }[String(style.textAlign)] ?? 0;
  return { ...edges, left: edges.left + before, right: edges.right - (rest - before) };
}

function edgesOf({ left, top, width, height }: Box): Edges {
  return { left, top, right: left + width, bottom: top + height };
}

function common(a: Edges, b: Edges): Edges {
  return {
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  };
}

function isWithin(inner: Edges, outer: Edges): boolean {
  return (
    inner.left >= outer.left - SLACK &&
    inner.top >= outer.top - SLACK &&
    inner.right <= outer.right + SLACK &&
    inner.bottom <= outer.bottom + SLACK
  );
}
