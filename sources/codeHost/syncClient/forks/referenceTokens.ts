/** Finds what could be an address in Markdown prose: link destinations, autolinks and bare words. */

export interface Span {
  readonly start: number;
  /**
   * Exclusive, so slice(start, end) returns exactly the span.
   */
  readonly end: number;
}

const WHITESPACE = /\s/;
/**
 * A slash or a scheme with its colon must come first. A word that opens with a parenthesis or
 * quote is therefore no candidate.
 */
const ADDRESS_START = /^(?:\/|[a-z][a-z0-9+.-]*:)/i;

/** The candidates in text order. They never overlap. */
export function referenceTokens(prose: string): Span[] {
  const tokens: Span[] = [];
  // One mark per UTF-16 unit. Links claim their text first, then autolinks, then bare words, and a
  // later span that touches a mark is dropped whole.
  const covered = new Uint8Array(prose.length);
  const isFree = ({ start, end }: Span): boolean => !covered.subarray(start, end).includes(1);

  for (const { link, destination } of inlineLinks(prose)) {
    // Covers the label and title as well, so an address in them is not picked up as a bare word.
    covered.fill(1, link.start, link.end);
    if (destination) tokens.push(destination);
  }
  for (const autolink of matchSpans(prose, /<[^<>\s]+>/g).filter(isFree)) {
    covered.fill(1, autolink.start + 1, autolink.end - 1);
    tokens.push({ start: autolink.start + 1, end: autolink.end - 1 });
  }
  for (const word of matchSpans(prose, /\S+/g).filter(isFree)) {
    if (ADDRESS_START.test(prose.slice(word.start, word.end))) tokens.push(word);
  }
  // The three passes each append their own finds, so the text order that the caller's copying
  // needs is restored here.
  return tokens.sort((left, right) => left.start - right.start);
}

function matchSpans(text: string, pattern: RegExp): Span[] {
  return Array.from(text.matchAll(pattern), (match) => ({
    start: match.index,
    end: match.index + match[0].length,
  }));
}

function inlineLinks(prose: string): { link: Span; destination: Span | null }[] {
  const links = [];
  // The last "[" of the current line that no link has used.
  let start: number | null = null;
  for (let index = 0; index < prose.length; index += 1) {
    // A later bracket replaces an earlier one, so in "[a [b](x)" the link starts at the second.
    if (prose[index] === "[") start = index;
    else if (prose[index] === "\n") start = null;
    if (start === null || !prose.startsWith("](", index) || prose[index - 1] === "\\") continue;

    const close = closingParenthesis(prose, index + 2);
    links.push({
      link: { start, end: close === null ? prose.length : close + 1 },
      destination: close === null ? null : linkDestination(prose, index + 2, close),
    });
    // An unclosed link has claimed the rest of the text, so there is nothing left to search.
    if (close === null) break;
    index = close;
    start = null;
  }
  return links;
}

function closingParenthesis(prose: string, from: number): number | null {
  // Starts at 1 for the parenthesis already passed. In "x_(1)\))" the depth goes to 2 and back to
  // 1, the escaped one is skipped, and the last one reaches 0.
  let depth = 1;
  // The character that ends the title or angle destination we are in.
  let closer: string | null = null;
  for (let index = from; index < prose.length; index += 1) {
    const character = prose.charAt(index);
    if (character === "\\") index += 1;
    else if (closer) closer = character === closer ? null : closer;
    else if (character === "<") closer = ">";
    else if (`"'`.includes(character) && WHITESPACE.test(prose.charAt(index - 1))) {
      closer = character;
    } else if (character === "(") depth += 1;
    else if (character === ")") depth -= 1;
    if (depth === 0) return index;
  }
  return null;
}

function linkDestination(prose: string, from: number, close: number): Span | null {
  let start = from;
  while (start < close && WHITESPACE.test(prose.charAt(start))) start += 1;
  if (prose[start] === "<") {
    const end = prose.indexOf(">", start);
    // Empty angle brackets, or a ">" beyond the link's end, give no destination.
    return end > start + 1 && end < close ? { start: start + 1, end } : null;
  }
  let end = start;
  // Stops at the first whitespace outside nested parentheses, which leaves a title out: "x (y)"
  // gives just "x".
  for (let depth = 0; end < close; end += 1) {
    const character = prose.charAt(end);
    if (character === "\\") end += 1;
    else if (character === "(") depth += 1;
    else if (character === ")") depth -= 1;
    else if (depth === 0 && WHITESPACE.test(character)) break;
  }
  return end > start ? { start, end: Math.min(end, close) } : null;
}
