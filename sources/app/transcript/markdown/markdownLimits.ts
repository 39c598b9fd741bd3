/** Decides whether agent text can be shown formatted without freezing the screen or hiding the text. */
import type { MarkdownBlock, MarkdownSpans } from "@zanvo/zoda/agentChat";
import { createGrowingMarkdownParser } from "@zanvo/zoda/agentChat/markdown/growingMarkdown";

const MAX_LENGTH = 1_000_000;
/** A table needs only two characters for each cell, so the length alone does not bound the views. */
const MAX_VIEWS = 10_000;
/** Each level is indented: much deeper, a phone has no width left for the text. */
const MAX_DEPTH = 8;

/** Returns null for a text that has to be shown as it is. The text can grow from call to call. */
export function createLimitedParser(): (text: string) => readonly MarkdownBlock[] | null {
  const parse = createGrowingMarkdownParser();
  const viewsByBlock = new WeakMap<MarkdownBlock, number>();
  const countOnce = (block: MarkdownBlock): number => {
    const known = viewsByBlock.get(block);
    if (known !== undefined) return known;
    const views = countViews([block], 0);
    viewsByBlock.set(block, views);
    return views;
  };
  return (text) => {
    if (text.length > MAX_LENGTH) return null;
    const blocks = parse(text);
    return sum(blocks, countOnce) > MAX_VIEWS ? null : blocks;
  };
}

function countViews(blocks: readonly MarkdownBlock[], depth: number): number {
  if (depth > MAX_DEPTH) return Number.POSITIVE_INFINITY;
  return sum(blocks, (block) => 1 + countInnerViews(block, depth));
}

function countInnerViews(block: MarkdownBlock, depth: number): number {
  switch (block.type) {
    case "text":
    case "header":
      return countSpanViews(block.content);
    case "options":
      return block.items.length;
    case "blockquote":
      return countViews(block.content, depth + 1);
    case "list":
    case "numbered-list":
      return sum(
        block.items,
        ({ spans, children }) => 1 + countSpanViews(spans) + countViews(children, depth + 1),
      );
    case "table":
      return sum([block.headers, ...block.rows].flat(), (spans) => 1 + countSpanViews(spans));
    default:
      return 0;
  }
}

/** Each piece of code inside a span is a view of its own, too. */
function countSpanViews(spans: MarkdownSpans): number {
  return sum(spans, ({ text }) => text.split("`").length);
}

function sum<Item>(items: readonly Item[], count: (item: Item) => number): number {
  return items.reduce((total, item) => total + count(item), 0);
}
