/** Makes a text show what it holds, for a reader who has to judge it. */

/**
 * Characters that show nothing or reorder the text around them, and marks beyond the fourth on one
 * letter, which would cover the neighbouring lines. An emoji may keep its variation selector.
 */
const HIDDEN =
  /\p{Extended_Pictographic}\uFE0F|(?<=\p{M}{4})\p{M}|\r(?!\n)|[\p{Default_Ignorable_Code_Point}\u2028\u2029\u2800\uFFF9-\uFFFB]|(?![\t\n\r])\p{Cc}/gu;
/** Cyrillic, and Greek and phonetic letters and slashes that pass for common ones beside a Latin letter. */
const LOOK_ALIKE = "[\\p{Script=Cyrillic}ΑΒΕΖΗΙΚΜΝΟΡΤΥΧινορυɡɑ⁄∕⧸]";
const LOOK_ALIKES = new RegExp(
  `(?<=\\p{Script=Latin})${LOOK_ALIKE}|${LOOK_ALIKE}(?=\\p{Script=Latin})`,
  "gu",
);
const BLANK_LINES = /^(?:[^\S\n]*\n){3,}/gm;
const BLANKS = /[^\S\n]{40,}/g;

export function spellOutHidden(text: string): string {
  return text.replace(HIDDEN, (match) => {
    // Only an emoji with its selector is longer than one character.
    const [character = "", selector] = match;
    return selector ? match : spellOut(character);
  });
}

function spellOut(character: string): string {
  const code = character.codePointAt(0)?.toString(16).toUpperCase() ?? "";
  return `<U+${code.padStart(4, "0")}>`;
}

/**
 * Also spells out letters that pass for others, as in an address, and writes long runs of blanks as a
 * count: they would push what follows out of sight.
 */
export function visibleText(text: string): string {
  return spellOutHidden(text)
    .replace(LOOK_ALIKES, spellOut)
    .replace(BLANK_LINES, (lines) => `[${lines.split("\n").length - 1} blank lines]\n`)
    .replace(BLANKS, ({ length }) => `[${length} blanks]`);
}
