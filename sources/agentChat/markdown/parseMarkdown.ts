/**
 * The line-based parser for the markdown dialect of agent answers. It never throws and takes linear
 * time, since streaming hands it every prefix of a text that nobody has vetted.
 */
import {
  countIndent,
  type FenceLine,
  IMAGE_LINK,
  isBlank,
  isBlockStart,
  type Lines,
  type ListItemLine,
  looksLikeStandaloneImagePath,
  MAX_NESTING,
  nextFilledLine,
  OPTIONS_OPEN,
  quotedText,
  RULE,
  readFence,
  readListItem,
  splitLines,
  withoutIndent,
} from "./lines";
import { parseListAtIndent } from "./lists";
import type { MarkdownBlock, Parsed } from "./markdownTypes";
import { parseMarkdownSpans } from "./spans";
import { parseTable } from "./tables";

const HEADING = /^(#{1,6}) /;
const CODE_INDENT = 4;

export function parseMarkdown(text: string): MarkdownBlock[] {
  return parseMarkdownBlock(text);
}

export function parseMarkdownBlock(text: string): MarkdownBlock[] {
  return parseBlocks(splitLines(text), 0);
}

function parseBlocks(lines: Lines, depth: number): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  let index = nextFilledLine(lines, 0);
  while (index < lines.length) {
    const { node, end } = parseBlock(lines, index, depth);
    blocks.push(...node);
    index = nextFilledLine(lines, end);
  }
  return blocks;
}

/** Parses what starts on this filled line: one block, none if it has nothing to show, or an item and its code. */
export function parseBlock(
  lines: Lines,
  index: number,
  depth: number,
): Parsed<readonly MarkdownBlock[]> {
  const line = lines[index] ?? "";
  const trimmed = line.trim();
  const mayNest = depth < MAX_NESTING;

  if (mayNest && quotedText(line) !== null) return single(parseQuote(lines, index, depth));
  const fence = readFence(trimmed);
  if (fence) return single(parseCode(lines, index, fence, countIndent(line)));
  if (trimmed.startsWith(OPTIONS_OPEN)) return parseOptions(lines, index);
  const node = parseSingleLine(trimmed);
  if (node) return { node: [node], end: index + 1 };
  const item = mayNest ? readListItem(line) : null;
  const itemFence = item && readFence(item.text);
  if (itemFence) return parseItemOfCode(lines, index, item, itemFence);
  if (item) return single(parseListAtIndent(lines, index, item, depth));
  return single(parseTable(lines, index) ?? parseParagraph(lines, index, trimmed));
}

function single({ node, end }: Parsed<MarkdownBlock>): Parsed<MarkdownBlock[]> {
  return { node: [node], end };
}

/** A heading, a rule or an image. */
function parseSingleLine(trimmed: string): MarkdownBlock | null {
  const level = HEADING.exec(trimmed)?.[1]?.length;
  if (level) {
    const content = parseMarkdownSpans(trimmed.slice(level).trim(), true);
    return { type: "header", level, content };
  }
  if (trimmed === RULE) return { type: "horizontal-rule" };
  const image = IMAGE_LINK.exec(trimmed);
  if (image) return { type: "image", alt: image[1] ?? "", url: image[2]?.trim() ?? "" };
  const path = looksLikeStandaloneImagePath(trimmed);
  return path === null ? null : { type: "image", alt: "", url: path };
}

function parseQuote(lines: Lines, start: number, depth: number): Parsed<MarkdownBlock> {
  const texts: string[] = [];
  // A lazy quote goes on over lines that lack the marker.
  let isLazy = false;
  let index = start;
  while (index < lines.length) {
    const line = lines[index] ?? "";
    const quoted = quotedText(line);
    if (quoted !== null) {
      texts.push(quoted);
      isLazy = continuesParagraph(texts, texts.length - 1);
      index += 1;
    } else if (isBlank(line)) {
      const next = nextFilledLine(lines, index);
      if (quotedText(lines[next] ?? "") === null) break;
      texts.push("");
      index = next;
    } else if (isLazy && continuesParagraph(lines, index)) {
      texts.push(line);
      index += 1;
    } else {
      break;
    }
  }
  return { node: { type: "blockquote", content: parseBlocks(texts, depth + 1) }, end: index };
}

function continuesParagraph(lines: Lines, index: number): boolean {
  const line = lines[index] ?? "";
  return !isBlank(line) && !isBlockStart(lines, index) && countIndent(line) < CODE_INDENT;
}

/** The lines after `start` up to the closing line, or to the end of the text without one. */
function linesUntil(
  isClosing: (line: string) => boolean,
  lines: Lines,
  start: number,
): Parsed<Lines> {
  let close = start + 1;
  while (close < lines.length && !isClosing(lines[close] ?? "")) close += 1;
  return { node: lines.slice(start + 1, close), end: close + 1 };
}

/**
 * The code ends at a fence that is at least as long as the first one, and does not include its indentation,
 * unless some of its lines have less. A fence further in is the code's own, as in a docstring.
 */
function parseCode(
  lines: Lines,
  start: number,
  { marks, language }: FenceLine,
  indent: number,
): Parsed<MarkdownBlock> {
  const isClosing = (line: string) =>
    line.includes(marks) &&
    readFence(line.trim())?.language === "" &&
    countIndent(line) < indent + CODE_INDENT;
  const { node: body, end } = linesUntil(isClosing, lines, start);
  const shared = body.reduce(
    (least, line) => (isBlank(line) ? least : Math.min(least, countIndent(line))),
    indent,
  );
  const content = body.map((line) => withoutIndent(line, shared)).join("\n");
  if (language === "mermaid") return { node: { type: "mermaid", content }, end };
  return { node: { type: "zoda-block", language: language || null, content }, end };
}

/** A list holds no code, so the code behind a marker follows the marker's own, empty item. */
function parseItemOfCode(
  lines: Lines,
  start: number,
  item: ListItemLine,
  fence: FenceLine,
): Parsed<MarkdownBlock[]> {
  const marker = lines[start]?.slice(0, -item.text.length) ?? "";
  const { node, end } = parseCode(lines, start, fence, item.indent + marker.trimStart().length);
  const { node: list } = parseListAtIndent([marker], 0, { ...item, text: "" }, 0);
  return { node: [list, node], end };
}

function parseOptions(lines: Lines, start: number): Parsed<MarkdownBlock[]> {
  const { node: body, end } = linesUntil((line) => line.trim() === "</options>", lines, start);
  const items = body.flatMap((line) => {
    const open = line.indexOf("<option>");
    const close = open === -1 ? -1 : line.indexOf("</option>", open);
    return close === -1 ? [] : [line.slice(open + "<option>".length, close)];
  });
  return { node: items.length > 0 ? [{ type: "options", items }] : [], end };
}

function parseParagraph(lines: Lines, start: number, first: string): Parsed<MarkdownBlock> {
  const texts = [first];
  let end = start + 1;
  for (; end < lines.length; end += 1) {
    const trimmed = lines[end]?.trim();
    if (!trimmed || isBlockStart(lines, end)) break;
    texts.push(trimmed);
  }
  return { node: { type: "text", content: parseMarkdownSpans(texts.join(" "), false) }, end };
}
