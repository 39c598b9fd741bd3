/** Arabic, Hebrew and other scripts that run from right to left, beside text that does not. */

const RIGHT_TO_LEFT =
  "[\\u0590-\\u08FF\\uFB1D-\\uFDFF\\uFE70-\\uFEFC\\u{10800}-\\u{10FFF}\\u{1E800}-\\u{1EFFF}]";
const FIRST_LETTER = new RegExp(`^\\P{L}*${RIGHT_TO_LEFT}`, "u");
const WORD = `${RIGHT_TO_LEFT}+`;
const PHRASE = `${WORD}(?:[ ,.:!?-]+${WORD})*`;
const PHRASES = new RegExp(PHRASE, "gu");
/** Outside quotes, every word of a command is an argument of its own. */
const ARGUMENTS = new RegExp(`(["'])${PHRASE}\\1|${WORD}`, "gu");
export const LEFT_TO_RIGHT_MARK = "\u200E";

export function startsRightToLeft(text: string): boolean {
  return FIRST_LETTER.test(text);
}

/**
 * Keeps what stands between such words in its place. "cat א > ב" would otherwise be displayed as if the
 * two names were exchanged, because a browser reverses everything from the first to the last of them.
 */
export function inWrittenOrder(code: string, kind?: "command"): string {
  const words = kind === "command" ? ARGUMENTS : PHRASES;
  return code.replace(words, `$&${LEFT_TO_RIGHT_MARK}`);
}
