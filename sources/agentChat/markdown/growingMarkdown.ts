/** Parses a growing text. A new piece costs only the parsing of the last blocks. */
import { lineStart, nextFilledLine, splitLines } from "./lines";
import type { MarkdownBlock } from "./markdownTypes";
import { parseBlock } from "./parseMarkdown";

type Blocks = readonly MarkdownBlock[];

/**
 * Each call returns what `parseMarkdown` would. Nodes that have not changed stay the same
 * objects, so that their views need not render again.
 */
export function createGrowingMarkdownParser(): (text: string) => Blocks {
  /** The beginning of the last text whose blocks stay as they are, whatever follows. */
  let settledText = "";
  let settled: Blocks = [];
  let all: Blocks = [];

  return (text) => {
    if (!text.startsWith(settledText)) {
      settledText = "";
      settled = [];
    }
    const rest = text.slice(settledText.length);
    const lines = splitLines(rest);
    const blocks = [...settled];
    let settledCount = blocks.length;
    let settledLines = 0;
    let index = nextFilledLine(lines, 0);
    while (index < lines.length) {
      const { node, end } = parseBlock(lines, index, 0);
      for (const block of node) blocks.push(keepEqual(all[blocks.length], block));
      index = nextFilledLine(lines, end);
      // The next block's first two lines decide where this one ends. The text's last line can still grow.
      if (nextFilledLine(lines, index + 1) < lines.length - 1) {
        settledCount = blocks.length;
        settledLines = index;
      }
    }
    all = blocks;
    settled = blocks.slice(0, settledCount);
    settledText = text.slice(0, settledText.length + lineStart(rest, settledLines));
    return blocks;
  };
}

/** The previous value where they are equal. Otherwise the new one, with its parts replaced likewise. */
function keepEqual<Value>(previous: unknown, next: Value): Value {
  if (previous === next) return next;
  const [known, fields] = [asFields(previous), asFields(next)];
  if (!known || !fields) return next;
  const names = Object.keys(fields);
  let isEqual = names.length === Object.keys(known).length;
  for (const name of names) {
    const value = keepEqual(known[name], fields[name]);
    fields[name] = value;
    isEqual &&= value === known[name];
  }
  return isEqual ? (previous as Value) : next;
}

/** The fields of a list are its items. */
function asFields(value: unknown): Record<string, unknown> | null {
  return typeof value === "object" ? (value as Record<string, unknown> | null) : null;
}
