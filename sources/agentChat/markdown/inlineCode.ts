/** Inline code, which ends at a run of as many backticks as it begins with. */

/** These blanks only keep the backticks inside apart from those around the code. */
const PADDED = /^ (`.*|.*`) $/;

export interface InlineCode {
  readonly text: string;
  /** The position after it. */
  readonly end: number;
  readonly isClosed: boolean;
}

/**
 * Reads the code at `start`. Without an end it takes the rest of the text, which may still be growing,
 * but two backticks alone stand for an empty piece of code.
 */
export function readInlineCode(text: string, start: number): InlineCode {
  const from = skipBackticks(text, start);
  const marks = text.slice(start, from);
  let close = text.indexOf(marks, from);
  let end = skipBackticks(text, close);
  while (close !== -1 && end - close !== marks.length) {
    close = text.indexOf(marks, end);
    end = skipBackticks(text, close);
  }
  if (close === -1) {
    const rest = marks === "``" ? "" : text.slice(from);
    return { text: rest, end: from + rest.length, isClosed: false };
  }
  const code = text.slice(from, close);
  return { text: PADDED.exec(code)?.[1] ?? code, end, isClosed: true };
}

function skipBackticks(text: string, from: number): number {
  let end = from;
  while (text[end] === "`") end += 1;
  return end;
}

/** Cuts a text into plain text and code by turns, beginning with plain text. */
export function splitAtCode(text: string): string[] {
  const pieces: string[] = [];
  let position = 0;
  for (let start = text.indexOf("`"); start !== -1; start = text.indexOf("`", position)) {
    const code = readInlineCode(text, start);
    pieces.push(text.slice(position, start), code.text);
    position = code.end;
  }
  return [...pieces, text.slice(position)];
}
