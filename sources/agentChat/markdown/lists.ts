/*
 * Collects the items of one list as drafts, calling itself for items indented deeper, and turns
 * the drafts into nodes only at the end. The levels share one line array: each hands back the
 * index of the first line it did not take, and its caller goes on from there. A line that no level
 * takes is left to the block parser.
 */
import {
  countIndent,
  isBlank,
  isBlockStart,
  type Lines,
  type ListItemLine,
  MAX_NESTING,
  nextFilledLine,
  readFence,
  readListItem,
} from "./lines";
import type { MarkdownList, MarkdownListItem, Parsed } from "./markdownTypes";
import { parseMarkdownSpans } from "./spans";

interface DraftItem {
  readonly number: number | null;
  readonly children: MarkdownList[];
  text: string;
}

/** Parses the list whose first item is `first`, on line `start`, with the lists nested in it. */
export function parseListAtIndent(
  lines: Lines,
  start: number,
  first: ListItemLine,
  depth: number,
): Parsed<MarkdownList> {
  const { indent } = first;
  const isNumbered = first.number !== null;
  let last = draftOf(first);
  const items = [last];
  let index = start + 1;

  while (index < lines.length) {
    const line = lines[index] ?? "";
    if (isBlank(line)) {
      const next = nextFilledLine(lines, index);
      const nextItem = readListItem(lines[next] ?? "");
      // Blank lines are bridged only when an item with this indent or a deeper one follows.
      if (!nextItem || nextItem.indent < indent) break;
      index = next;
      continue;
    }

    const item = readListItem(line);
    // Code is no part of a list.
    if (item && readFence(item.text)) break;
    if (!item) {
      // Text below nested points would move above them.
      if (countIndent(line) < indent || last.children.length > 0) break;
      if (isBlockStart(lines, index)) break;
      last.text += ` ${line.trim()}`;
    } else if (item.indent <= indent) {
      // Below "- a", the item "\t- b" has indent 4, so "  1. c" with indent 2 ends its list and
      // opens a second one inside "a".
      if (item.indent < indent || (item.number !== null) !== isNumbered) break;
      last = draftOf(item);
      items.push(last);
    } else if (depth + 1 < MAX_NESTING) {
      const nested = parseListAtIndent(lines, index, item, depth + 1);
      last.children.push(nested.node);
      index = nested.end;
      continue;
    } else {
      // Quotes around the list count towards the depth, too.
      last.text += ` ${line.trim()}`;
    }
    index += 1;
  }

  const node: MarkdownList = isNumbered
    ? {
        type: "numbered-list",
        items: items.map((item) => ({ number: item.number ?? 0, ...finish(item) })),
      }
    : { type: "list", items: items.map(finish) };
  return { node, end: index };
}

function draftOf({ number, text }: ListItemLine): DraftItem {
  return { number, text, children: [] };
}

function finish({ children, text }: DraftItem): MarkdownListItem {
  // Spans are read from the joined text, so that emphasis can reach over a line break.
  return { children, spans: parseMarkdownSpans(text, false) };
}
