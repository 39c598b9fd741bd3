/** Makes a text show what it holds, for a reader who has to judge it. */

/**
 * Characters that show nothing or reorder the text around them, and marks beyond the fourth on one
 * letter, which would cover the neighbouring lines. An emoji may keep its variation selector.
 */
const HIDDEN =
  /\p{Extended_Pictographic}\uFE0F|(?<=\p{M}{4})\p{M}|\r(?!\n)|[\p{Default_Ignorable_Code_Point}\u2028\u2029\u2800\uFFF9-\uFFFB]|(?![\t\n\r])\p{Cc}/gu;
const BLANK_LINES = /^(?:[^\S\n]*\n){3,}/gm;
const BLANKS = /[^\S\n]{40,}/g;

export function spellOutHidden(text: string): string {
  return text.replace(HIDDEN, (match) => {
    // Only an emoji with its selector is longer than one character.
    const [character = "", selector] = match;
    if (selector) return match;
    const code = character.codePointAt(0)?.toString(16).toUpperCase() ?? "";
    return `<U+${code.padStart(4, "0")}>`;
  });
}

/** Writes long runs of blanks as a count, too: they would push what follows out of sight. */
export function visibleText(text: string): string {
  return spellOutHidden(text)
    .replace(BLANK_LINES, (lines) => `[${lines.split("\n").length - 1} blank lines]\n`)
    .replace(BLANKS, ({ length }) => `[${length} blanks]`);
}
