/** Parses the text inside a block into styled spans and links, in linear time. */
import type { MarkdownSpan, MarkdownSpanStyle } from "./markdownTypes";

type Styles = readonly MarkdownSpanStyle[];

const PLAIN: Styles = [];
const BOLD: Styles = ["bold"];
const ITALIC: Styles = ["italic"];
const CODE: Styles = ["zoda"];

/** An asterisk between two blanks is a multiplication sign or the like. */
const ASTERISK = "(?<!\\s)\\*|\\*(?!\\s)";
const FORM_START = new RegExp(`[[\`]|${ASTERISK}`, "g");
const ITALIC_END = new RegExp(ASTERISK, "g");
const WEB_ADDRESS = /https?:\/\/[^\s<>]+/g;
const TRAILING_PUNCTUATION = "),.;:!?";

/** In a heading, bold and italic markers are removed without giving a style. */
export function parseMarkdownSpans(text: string, heading: boolean): MarkdownSpan[] {
  const spans: MarkdownSpan[] = [];
  const nextBracket = forwardSearch(text, "]");
  const nextParenthesis = forwardSearch(text, ")");
  let plainStart = 0;

  FORM_START.lastIndex = 0;
  while (FORM_START.test(text)) {
    const start = FORM_START.lastIndex - 1;
    const isLink = text[start] === "[";
    const labelEnd = isLink ? nextBracket(start) : -1;
    if (isLink && labelEnd <= start + 1) continue;

    pushTextWithAutoLinks(spans, text.slice(plainStart, start), PLAIN);
    plainStart = isLink
      ? pushLink(spans, text, start, labelEnd, nextParenthesis)
      : pushMarked(spans, text, start, heading);
    FORM_START.lastIndex = plainStart;
  }
  pushTextWithAutoLinks(spans, text.slice(plainStart), PLAIN);
  return spans;
}

/** `indexOf` for rising positions. It caches its result, or a run of "[" would take quadratic time. */
function forwardSearch(text: string, character: string): (from: number) => number {
  let found = 0;
  return (from) => {
    if (found !== -1 && found <= from) found = text.indexOf(character, from);
    return found;
  };
}

/** Pushes the bold, italic or code span at `start` and returns the position after it. */
function pushMarked(spans: MarkdownSpan[], text: string, start: number, heading: boolean): number {
  const marker = text.startsWith("**", start) ? "**" : text.charAt(start);
  const close = indexOfMarker(text, marker, start + marker.length);
  const content = text.slice(start + marker.length, close === -1 ? undefined : close);
  if (marker === "`") spans.push({ styles: CODE, text: content, url: null });
  else if (heading) pushTextWithAutoLinks(spans, content, PLAIN);
  else pushTextWithAutoLinks(spans, content, marker === "**" ? BOLD : ITALIC);
  return close === -1 ? text.length : close + marker.length;
}

function indexOfMarker(text: string, marker: string, from: number): number {
  if (marker !== "*") return text.indexOf(marker, from);
  ITALIC_END.lastIndex = from;
  return ITALIC_END.exec(text)?.index ?? -1;
}

/** Pushes the link, or the bracketed label without a url, and returns the position after it. */
function pushLink(
  spans: MarkdownSpan[],
  text: string,
  start: number,
  labelEnd: number,
  nextParenthesis: (from: number) => number,
): number {
  const urlStart = labelEnd + 2;
  const urlEnd = text[labelEnd + 1] === "(" ? nextParenthesis(urlStart) : -1;
  if (urlEnd <= urlStart) {
    pushTextWithAutoLinks(spans, text.slice(start, labelEnd + 1), PLAIN);
    return labelEnd + 1;
  }
  const label = text.slice(start + 1, labelEnd);
  spans.push({ styles: PLAIN, text: label, url: text.slice(urlStart, urlEnd) });
  return urlEnd + 1;
}

function pushTextWithAutoLinks(spans: MarkdownSpan[], text: string, styles: Styles): void {
  let position = 0;
  WEB_ADDRESS.lastIndex = 0;
  for (let match = WEB_ADDRESS.exec(text); match; match = WEB_ADDRESS.exec(text)) {
    pushText(spans, text.slice(position, match.index), styles);
    position = WEB_ADDRESS.lastIndex;
    let end = position;
    while (TRAILING_PUNCTUATION.includes(text.charAt(end - 1))) end -= 1;
    const url = text.slice(match.index, end);
    spans.push({ styles, text: url, url });
    pushText(spans, text.slice(end, position), styles);
  }
  pushText(spans, text.slice(position), styles);
}

function pushText(spans: MarkdownSpan[], text: string, styles: Styles): void {
  if (text) spans.push({ styles, text, url: null });
}
