/** Parses the text inside a block into styled spans and links, in linear time. */
import { createEmphasisReader, type EmphasisMark } from "./emphasis";
import { readInlineCode } from "./inlineCode";
import { type Link, readAddress, readLink } from "./links";
import type { MarkdownSpan, MarkdownSpanStyle } from "./markdownTypes";

type Styles = readonly MarkdownSpanStyle[];

const PLAIN: Styles = [];
const BOLD: Styles = ["bold"];
const ITALIC: Styles = ["italic"];
const CODE: Styles = ["zoda"];

const MARKUP_START = /[`[]|\*+|https?:\/\//g;

/** Code or a link, and where the text has it. */
interface SpanMarkup {
  readonly start: number;
  readonly end: number;
  readonly span: MarkdownSpan;
  readonly emphasis?: undefined;
}

type Markup = SpanMarkup | EmphasisMark;

/** In a heading, bold and italic markers are removed without giving a style. */
export function parseMarkdownSpans(text: string, heading: boolean): MarkdownSpan[] {
  const spans: MarkdownSpan[] = [];
  const isOn = { bold: false, italic: false };
  let styles = PLAIN;
  let position = 0;
  for (const markup of readMarkup(text)) {
    const { start, end, emphasis } = markup;
    // A span has one style at most, so the text of a bold one contains the marks of its code.
    const isText = emphasis ? markup.isText : markup.span.styles === CODE && styles !== PLAIN;
    if (isText) continue;
    if (start > position) spans.push({ styles, text: text.slice(position, start), url: null });
    position = end;
    if (emphasis) {
      isOn[emphasis] = !isOn[emphasis];
      if (!heading) styles = isOn.bold ? BOLD : isOn.italic ? ITALIC : PLAIN;
    } else {
      spans.push(styles === PLAIN ? markup.span : { ...markup.span, styles });
    }
  }
  if (position < text.length) spans.push({ styles, text: text.slice(position), url: null });
  return spans;
}

function readMarkup(text: string): Markup[] {
  const found: Markup[] = [];
  const readEmphasis = createEmphasisReader(text, (mark) => found.push(mark));
  let lastLink: number | undefined;
  MARKUP_START.lastIndex = 0;
  for (let match = MARKUP_START.exec(text); match; match = MARKUP_START.exec(text)) {
    const { 0: marks, index } = match;
    if (marks.startsWith("*")) {
      readEmphasis(index, marks.length);
      continue;
    }
    if (marks === "[") {
      // Most brackets belong to no link, and a text can consist of them.
      lastLink ??= text.lastIndexOf("](");
      if (index > lastLink) continue;
    }
    const markup = readSpan(text, index);
    if (!markup) continue;
    found.push(markup);
    MARKUP_START.lastIndex = markup.end;
  }
  return found;
}

function readSpan(text: string, start: number): SpanMarkup | null {
  if (text[start] === "`") {
    const code = readInlineCode(text, start);
    return { start, end: code.end, span: { styles: CODE, text: code.text, url: null } };
  }
  const link = text[start] === "[" ? readLink(text, start) : readAddress(text, start);
  return link && { start, end: link.end, span: linkSpan(link) };
}

/** The label can be bold or italic as a whole. */
function linkSpan({ label, url }: Link): MarkdownSpan {
  const [span, ...others] = label === url ? [] : parseMarkdownSpans(label, false);
  const isEmphasized = span?.styles === BOLD || span?.styles === ITALIC;
  return isEmphasized && others.length === 0
    ? { ...span, url }
    : { styles: PLAIN, text: label, url };
}
