/*
 * Translates React Native style properties into calls on a Yoga node. Each property is looked up
 * in one table of setters, partly generated for the edges and partly written out, and keyword
 * values are first turned into Yoga constants. Properties that have no setter, such as colours,
 * are skipped.
 */
import Yoga, { Edge, Gutter, type Node, Overflow } from "yoga-layout";
import type { GivenStyle } from "./givenStyle";

/** Applies a style's layout properties to a Yoga node. */
export function applyStyle(node: Node, style: GivenStyle): void {
  // The order of properties matters only where two set the same thing, as overflow and overflowX
  // do: the last one wins. Yoga stores margin and marginLeft separately and prefers the specific
  // edge.
  for (const [property, value] of Object.entries(style)) {
    if (value !== null) SETTERS[property]?.(node, value as never);
  }
}

/**
 * With never as the value type, setters for numbers, lengths and keywords fit into one table.
 * Nothing checks the value at run time, hence the cast in applyStyle.
 */
type Setter = (node: Node, value: never) => void;
type Length = number | `${number}%`;

/** The Yoga constant for a style keyword, such as ALIGN_FLEX_START for "flex-start". */
function constant(group: string, word: string): never {
  // Yoga spells this one with a separator: "nowrap" becomes WRAP_NO_WRAP. The replacement below
  // changes only the first hyphen, which suffices for keywords like "space-between".
  const name = word === "nowrap" ? "no-wrap" : word;
  const key = `${group}_${name.replace("-", "_").toUpperCase()}` as keyof typeof Yoga;
  return Yoga[key] as never;
}

/**
 * Each name serves both as a key of Edge and as part of the property names, so the spelling must
 * match both.
 */
const SIDES = ["Left", "Top", "Right", "Bottom", "Start", "End", "Horizontal", "Vertical"] as const;

/**
 * "Left" gives marginLeft, paddingLeft, borderLeftWidth and left; the empty name gives margin,
 * padding, borderWidth and inset.
 */
function edgeSetters(name: string, edge: Edge): [string, Setter][] {
  return [
    [`margin${name}`, (node, value: Length) => node.setMargin(edge, value)],
    [`padding${name}`, (node, value: Length) => node.setPadding(edge, value)],
    [`border${name}Width`, (node, value: number) => node.setBorder(edge, value)],
    [name.toLowerCase() || "inset", (node, value: Length) => node.setPosition(edge, value)],
  ];
}

const SETTERS: Readonly<Record<string, Setter>> = {
  ...Object.fromEntries(SIDES.flatMap((side) => edgeSetters(side, Edge[side]))),
  ...Object.fromEntries(edgeSetters("", Edge.All)),
  width: (node, value: Length) => node.setWidth(value),
  height: (node, value: Length) => node.setHeight(value),
  minWidth: (node, value: Length) => node.setMinWidth(value),
  minHeight: (node, value: Length) => node.setMinHeight(value),
  maxWidth: (node, value: Length) => node.setMaxWidth(value),
  maxHeight: (node, value: Length) => node.setMaxHeight(value),
  aspectRatio: (node, value: number) => node.setAspectRatio(value),
  // Yoga derives grow, shrink and basis from this number where they are not set themselves.
  flex: (node, value: number) => node.setFlex(value),
  flexGrow: (node, value: number) => node.setFlexGrow(value),
  flexShrink: (node, value: number) => node.setFlexShrink(value),
  flexBasis: (node, value: Length) => node.setFlexBasis(value),
  flexDirection: (node, value: string) => node.setFlexDirection(constant("FLEX_DIRECTION", value)),
  flexWrap: (node, value: string) => node.setFlexWrap(constant("WRAP", value)),
  justifyContent: (node, value: string) => node.setJustifyContent(constant("JUSTIFY", value)),
  alignContent: (node, value: string) => node.setAlignContent(constant("ALIGN", value)),
  alignItems: (node, value: string) => node.setAlignItems(constant("ALIGN", value)),
  alignSelf: (node, value: string) => node.setAlignSelf(constant("ALIGN", value)),
  // Sets both directions; a rowGap or columnGap takes precedence in its own.
  gap: (node, value: Length) => node.setGap(Gutter.All, value),
  rowGap: (node, value: Length) => node.setGap(Gutter.Row, value),
  columnGap: (node, value: Length) => node.setGap(Gutter.Column, value),
  position: (node, value: string) => node.setPositionType(constant("POSITION_TYPE", value)),
  display: (node, value: string) => node.setDisplay(constant("DISPLAY", value)),
  overflow: (node, value: string) => node.setOverflow(constant("OVERFLOW", value)),
  // Only scroll views set overflow per axis.
  overflowX: (node) => node.setOverflow(Overflow.Scroll),
};
