/** Renders long texts and lists in parts, so that more at the end costs no more than the last part. */
import { Fragment, memo, type ReactElement, type ReactNode } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";

const NODES_IN_PART = 32;
const TEXT_IN_PART = 2000;

/** Keys the rendered nodes by position, which is the only identity that parsed nodes have. */
export function byPosition<Node>(
  nodes: readonly Node[],
  render: (node: Node, index: number) => ReactNode,
): ReactElement {
  const keyed = nodes.map((node, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: see above
    <Fragment key={index}>{render(node, index)}</Fragment>
  ));
  return <>{keyed}</>;
}

interface PartProps<Node> {
  readonly nodes: readonly Node[];
  readonly render: (node: Node) => ReactNode;
  readonly style?: StyleProp<ViewStyle>;
}

/**
 * A part renders again only for other nodes or another `render`, which must therefore be stable. Each
 * part but the first gets a view of its own, which needs the `style` of the view around all parts.
 */
export function inParts<Node>(
  nodes: readonly Node[],
  render: PartProps<Node>["render"],
  style?: StyleProp<ViewStyle>,
): ReactElement[] {
  const starts = Array.from(
    { length: Math.ceil(nodes.length / NODES_IN_PART) },
    (_, index) => index * NODES_IN_PART,
  );
  return starts.map((start) => (
    <Part
      key={start}
      nodes={nodes.slice(start, start + NODES_IN_PART)}
      render={render}
      style={start > 0 && style}
    />
  ));
}

function PlainPart<Node>({ nodes, render, style }: PartProps<Node>): ReactNode {
  const content = byPosition(nodes, render);
  return style ? <View style={style}>{content}</View> : content;
}

/** `memo` drops the type parameter. */
const Part = memo(
  PlainPart,
  (previous, next) =>
    previous.render === next.render &&
    previous.nodes.length === next.nodes.length &&
    previous.nodes.every((node, index) => node === next.nodes[index]),
) as typeof PlainPart;

/**
 * Cuts a long text at line breaks, which take their place again when the parts stand one below the
 * other. What is appended to the text changes only the last part.
 */
export function textParts(text: string): string[] {
  const parts: string[] = [];
  let start = 0;
  // A cut after an empty line would lose that line.
  const lineEnd = /[^\n]\n/g;
  while (text.length - start > TEXT_IN_PART) {
    lineEnd.lastIndex = start + TEXT_IN_PART;
    if (!lineEnd.test(text)) break;
    parts.push(text.slice(start, lineEnd.lastIndex - 1));
    start = lineEnd.lastIndex;
  }
  return [...parts, text.slice(start)];
}
