/**
 * The line-based parser for the markdown dialect of agent answers. It never throws and takes linear
 * time, since streaming hands it every prefix of a text that nobody has vetted.
 */
import {
  countIndent,
  FENCE,
  IMAGE_LINK,
  isBlank,
  isBlockStart,
  type Lines,
  looksLikeStandaloneImagePath,
  MAX_NESTING,
  nextFilledLine,
  OPTIONS_OPEN,
  quotedText,
  RULE,
  readListItem,
  splitLines,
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
    if (node) blocks.push(node);
    index = nextFilledLine(lines, end);
  }
  return blocks;
}

/** Parses the block that starts on this filled line. Its node is null when it has nothing to show. */
export function parseBlock(
  lines: Lines,
  index: number,
  depth: number,
): Parsed<MarkdownBlock | null> {
  const line = lines[index] ?? "";
  const trimmed = line.trim();
  const mayNest = depth < MAX_NESTING;

  if (mayNest && quotedText(line) !== null) return parseQuote(lines, index, depth);
  if (trimmed.startsWith(FENCE)) return parseFence(lines, index, trimmed);
  if (trimmed.startsWith(OPTIONS_OPEN)) return parseOptions(lines, index);
  const single = parseSingleLine(trimmed);
  if (single) return { node: single, end: index + 1 };
  const item = mayNest ? readListItem(line) : null;
  if (item) return parseListAtIndent(lines, index, item, depth);
  return parseTable(lines, index) ?? parseParagraph(lines, index, trimmed);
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
function linesUntil(lines: Lines, start: number, closing: string): Parsed<Lines> {
  let close = start + 1;
  while (close < lines.length && lines[close]?.trim() !== closing) close += 1;
  return { node: lines.slice(start + 1, close), end: close + 1 };
}

function parseFence(lines: Lines, start: number, opening: string): Parsed<MarkdownBlock> {
  const language = opening.slice(FENCE.length).trim() || null;
  const { node: body, end } = linesUntil(lines, start, FENCE);
  const content = body.join("\n");
  if (language === "mermaid") return { node: { type: "mermaid", content }, end };
  return { node: { type: "zoda-block", language, content }, end };
}

function parseOptions(lines: Lines, start: number): Parsed<MarkdownBlock | null> {
  const { node: body, end } = linesUntil(lines, start, "</options>");
  const items = body.flatMap((line) => {
    const open = line.indexOf("<option>");
    const close = open === -1 ? -1 : line.indexOf("</option>", open);
    return close === -1 ? [] : [line.slice(open + "<option>".length, close)];
  });
  return { node: items.length > 0 ? { type: "options", items } : null, end };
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
