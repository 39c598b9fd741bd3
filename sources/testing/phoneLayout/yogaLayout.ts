/** Lays out DOM elements with Yoga, the layout engine of React Native. */
import type { Size } from "@zanvo/zoda/platform/windowSize";
import Yoga, { Direction, Errata, MeasureMode, type Node } from "yoga-layout";
import { type GivenStyle, givenStyle, renderedBy } from "./givenStyle";
import { textSize } from "./textSize";
import { applyStyle } from "./yogaStyle";

export interface Box extends Size {
  /** Relative to the window. */
  readonly left: number;
  readonly top: number;
}

export interface LaidOut {
  readonly element: Element;
  readonly style: GivenStyle;
  readonly box: Box;
  /** The content of a text or an input; null for other elements. */
  readonly text: string | null;
  readonly children: readonly LaidOut[];
}

// Configured as in React Native, except that nothing is rounded to whole pixels.
const config = Yoga.Config.create();
config.setErrata(Errata.All);
config.setPointScaleFactor(0);

/** Lays out an element that fills the window, such as a page or a modal. */
export function layOutWindow(element: Element, { width, height }: Size): LaidOut {
  const window = styled(element);
  window.node.calculateLayout(width, height, Direction.LTR);
  const laidOut = placed(window, 0, 0);
  window.node.freeRecursive();
  return laidOut;
}

interface Styled extends Pick<LaidOut, "element" | "style" | "text"> {
  readonly node: Node;
  readonly children: readonly Styled[];
}

function styled(element: Element): Styled {
  const node = Yoga.Node.create(config);
  const style = givenStyle(element);
  applyStyle(node, style);
  const text = lettersOf(element);
  if (text !== null) {
    node.setMeasureFunc((width, mode) =>
      textSize(text, style, mode === MeasureMode.Undefined ? Number.POSITIVE_INFINITY : width),
    );
    return { element, style, text, node, children: [] };
  }
  const children = [...element.children].map(styled);
  for (const [index, child] of children.entries()) node.insertChild(child.node, index);
  return { element, style, text, node, children };
}

function lettersOf(element: Element): string | null {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    return element.value || element.placeholder;
  }
  return renderedBy(element) === "Text" ? element.textContent : null;
}

function placed({ node, children, ...rest }: Styled, left: number, top: number): LaidOut {
  const inParent = node.getComputedLayout();
  const { width, height } = inParent;
  const box = { left: left + inParent.left, top: top + inParent.top, width, height };
  return { ...rest, box, children: children.map((child) => placed(child, box.left, box.top)) };
}
