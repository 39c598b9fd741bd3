/** Classifies single lines of markdown. No test here may take more than linear time. */

export type Lines = readonly string[];

/** Quotes and lists nest at most this deep; anything deeper is read as paragraph text. */
export const MAX_NESTING = 50;

export const RULE = "---";
export const OPTIONS_OPEN = "<options>";
export const IMAGE_LINK = /^!\[([^\]]*)\]\(([^)]+)\)$/;

const RARE_LINE_BREAK = /\r\n|[\r\u0085\u2028\u2029]/g;
const SPACE = "[\\s\\u200B-\\u200D\\u2060\\uFEFF]";
const BULLET =
  "[-*+\\u2022\\u058A\\u1806\\u2010-\\u2013\\u2043\\u207B\\u208B\\u2212" +
  "\\u2E17\\u2E1A\\u2E3A\\u2E3B\\u2E40\\u2E5D\\uFE58\\uFE63\\uFF0D]";
const INDENT = new RegExp(`^${SPACE}*`);
/** A bullet can stand alone, because the text of its item may still come. */
const LIST_MARKER = new RegExp(`^${SPACE}*(?:(\\d+)\\.${SPACE}+|${BULLET}(?:${SPACE}+|$))`);
const QUOTE_MARKER = /^ {0,3}>[ \t]?/;
/** Inline code can begin with three backticks, too, but it has more of them behind it. */
const FENCE = /^(`{3,})([^`]*)$/;
const HEADING_START = /^#{1,6}\s/;
const TABLE_SEPARATOR = /^[|\s:=-]+$/;

/** Matches what stands before a path, and only where a path follows. */
const PATH_OPENERS = /^[\s"'`([{<]*(?=\/|\.\.?\/|~\/|[A-Za-z]:[\\/]|(?:file|https?):\/\/)/;
const PATH_CLOSER = /[\s"'`)\]}>.,;!?]/;
const IMAGE_EXTENSION = /\.(?:png|jpe?g|gif|bmp|svg|ico|webp)$/i;

export function splitLines(text: string): string[] {
  // Splitting at a string is several times faster than at a pattern.
  return text.replace(RARE_LINE_BREAK, "\n").split("\n");
}

/** The position at which the line of this index starts. */
export function lineStart(text: string, index: number): number {
  const lineBreak = new RegExp(`${RARE_LINE_BREAK.source}|\n`, "g");
  for (let line = 0; line < index; line += 1) lineBreak.exec(text);
  return lineBreak.lastIndex;
}

export function isBlank(line: string): boolean {
  return line.trim() === "";
}

/** The index of the first non-blank line from `from` on, or the number of lines. */
export function nextFilledLine(lines: Lines, from: number): number {
  let index = from;
  while (index < lines.length && isBlank(lines[index] ?? "")) index += 1;
  return index;
}

/** A tab counts 4; any other white space or zero-width character counts 1. */
export function countIndent(line: string): number {
  let indent = 0;
  for (const character of INDENT.exec(line)?.[0] ?? "") indent += widthOf(character);
  return indent;
}

function widthOf(blank?: string): number {
  return blank === "\t" ? 4 : 1;
}

/** The line without as much of its indentation. A tab that is wider than the rest stays. */
export function withoutIndent(line: string, indent: number): string {
  let position = 0;
  let rest = indent;
  while (rest > 0 && (line[position] === " " || line[position] === "\t")) {
    rest -= widthOf(line[position]);
    position += 1;
  }
  return line.slice(rest < 0 ? position - 1 : position);
}

/** The text after the quote marker, or null when the line is not a quote line. */
export function quotedText(line: string): string | null {
  const marker = QUOTE_MARKER.exec(line);
  return marker && line.slice(marker[0].length);
}

export interface FenceLine {
  readonly marks: string;
  /** Empty where a code block ends. */
  readonly language: string;
}

/** Reads a line on which a code block begins or ends. */
export function readFence(trimmed: string): FenceLine | null {
  if (!trimmed.startsWith("```")) return null;
  const [, marks = "", language = ""] = FENCE.exec(trimmed) ?? [];
  return marks ? { marks, language: language.trim() } : null;
}

export interface ListItemLine {
  readonly indent: number;
  /** Null for a bullet item. */
  readonly number: number | null;
  readonly text: string;
}

export function readListItem(line: string): ListItemLine | null {
  const marker = LIST_MARKER.exec(line);
  if (!marker) return null;
  return {
    indent: countIndent(line),
    number: marker[1] === undefined ? null : Number(marker[1]),
    text: line.slice(marker[0].length),
  };
}

/** The path without surrounding quotes, brackets and punctuation, when the text is only an image path. */
export function looksLikeStandaloneImagePath(text: string): string | null {
  const openers = PATH_OPENERS.exec(text);
  if (!openers) return null;
  let end = text.length;
  while (PATH_CLOSER.test(text.charAt(end - 1))) end -= 1;
  const path = text.slice(openers[0].length, end);
  return IMAGE_EXTENSION.test(path) ? path : null;
}

/** Looks only at the header and the separator, so that a long log with "|" in it stays linear. */
export function startsTable(lines: Lines, index: number): boolean {
  const header = lines[index] ?? "";
  if (!header.includes("|") || header.trim() === "|") return false;
  const separator = lines[nextFilledLine(lines, index + 1)] ?? "";
  return separator.includes("|") && separator.includes("-") && TABLE_SEPARATOR.test(separator);
}

/** Whether the line ends a paragraph, a list item's text or a lazy quote. */
export function isBlockStart(lines: Lines, index: number): boolean {
  const line = lines[index] ?? "";
  const trimmed = line.trim();
  if (trimmed === "") return false;
  return (
    QUOTE_MARKER.test(line) ||
    HEADING_START.test(trimmed) ||
    readFence(trimmed) !== null ||
    trimmed === RULE ||
    trimmed.startsWith(OPTIONS_OPEN) ||
    IMAGE_LINK.test(trimmed) ||
    LIST_MARKER.test(trimmed) ||
    looksLikeStandaloneImagePath(trimmed) !== null ||
    startsTable(lines, index)
  );
}
