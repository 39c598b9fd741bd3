/**
 * Tells the asterisks of bold and italic text from those that are text themselves, as in "*.ts",
 * "src/**", "n*m", "2 ** 3", "COUNT(*)", "price*" and "****1234".
 */

export type Emphasis = "italic" | "bold";

/** Asterisks at which emphasis begins or ends. */
export interface EmphasisMark {
  readonly start: number;
  readonly end: number;
  readonly emphasis: Emphasis;
  /** A mark that lacks its counterpart is text, except for the beginning of bold text, which may still grow. */
  isText: boolean;
}

/** What one, two and three asterisks in a row stand for. */
const MEANINGS: readonly (readonly Emphasis[])[] = [[], ["italic"], ["bold"], ["italic", "bold"]];

/** Beside a slash, bold text looks like "**this**\/**that**" and "**\/help**", but a pattern like "**\/*.ts". */
const BOLD_START = /(?<![\w)\]\\]|\/(?!\*\*\w))\*\*(?![\s),;\]]|\/(?![\w/-]*\w\*\*(?![\w/])))/y;
/** Behind any ASCII character but "(" and a blank, single asterisks belong to the text. */
const START = /(?<![!-')-~])\*+(?!$|[\s*),/:;=\]|]|\.(?!\.))/y;
const END = {
  // "**" between slashes stands for any folders.
  bold: /(?<![\s(]|\/(?=\*\*\/))\*/y,
  italic: /(?<![\s(/\\])\*+(?![\w/*]|\.\w)/y,
};

/**
 * Returns a reader for runs of asterisks, which has to get all of them in their order, except for those in
 * code.
 */
export function createEmphasisReader(text: string, onMark: (mark: EmphasisMark) => void) {
  const open: Partial<Record<Emphasis, EmphasisMark>> = {};
  return (start: number, length: number): void => {
    for (const emphasis of MEANINGS[length] ?? []) {
      const opening = open[emphasis];
      const isEnd = opening !== undefined && matchesAt(END[emphasis], text, start);
      if (!isEnd && !matchesAt(length === 2 ? BOLD_START : START, text, start)) continue;
      if (opening) opening.isText = !isEnd;
      const mark = {
        start: emphasis === "bold" ? start + length - 2 : start,
        end: emphasis === "bold" ? start + length : start + 1,
        emphasis,
        isText: !isEnd && length !== 2,
      };
      open[emphasis] = isEnd ? undefined : mark;
      onMark(mark);
    }
  };
}

function matchesAt(pattern: RegExp, text: string, position: number): boolean {
  pattern.lastIndex = position;
  return pattern.test(text);
}
