/** Makes a text show what it holds, for a reader who has to judge it. */

/**
 * Ordinary writing has these too: the selector of an emoji or of a digit on a key, the joiner of two emoji,
 * the non-joiner between two Arabic letters, and both behind a letter of an Indic script, from Devanagari to Sinhala.
 */
const IN_ITS_PLACE = [
  "(?<=\\p{Extended_Pictographic})\\uFE0F|(?<=\\d)\\uFE0F(?=\\u20E3)",
  "(?<=[\\p{Extended_Pictographic}\\p{Emoji_Modifier}]\\uFE0F?)\\u200D(?=\\p{Extended_Pictographic})",
  "(?<=\\p{Script=Arabic})\\u200C(?=\\p{Script=Arabic})",
  "(?<=[\\u0900-\\u0DFF])[\\u200C\\u200D]",
].join("|");
/**
 * Characters that show nothing or reorder the text around them, and marks beyond the fourth on one
 * letter, which would cover the neighbouring lines.
 */
const HIDDEN = new RegExp(
  `(?<=\\p{M}{4})\\p{M}|\\r(?!\\n)|(?!${IN_ITS_PLACE})[\\p{Default_Ignorable_Code_Point}\\u2028\\u2029\\u2800\\uFFF9-\\uFFFC]|(?![\\t\\n\\r])\\p{Cc}`,
  "gu",
);
/** Letters and slashes that pass for common ones beside a Latin letter. */
const LOOK_ALIKE =
  "[\\p{Script=Cyrillic}\\p{Script=Armenian}\\p{Script=Cherokee}\\p{Script=Lisu}ΑΒΕΖΗΙΚΜΝΟΡΤΥΧινορυɡɑ⁄∕⧸]";
/** Code has "\\n" in front of a foreign word and "a-z" beside a foreign range, with no blank between them. */
const LOOK_ALIKES = new RegExp(
  `(?<=\\p{Script=Latin})(?<!\\\\[A-Za-z]|-[Zz])${LOOK_ALIKE}|${LOOK_ALIKE}(?=\\p{Script=Latin})(?![Aa]-[Zz])`,
  "gu",
);

/** Between these letters and an address, a sentence needs no blank. */
export const EAST_ASIAN =
  "\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}ー";
/** Where a host's name begins. In "@name" and "谢谢@name", the sign mentions a person instead. */
const ADDRESS = `://|[Pp][Ss]?:[\\\\/]{1,4}|(?![${EAST_ASIAN}])[\\p{L}\\p{N}!$%&)*+.:;=_}~-]@`;
/** Quotes can be part of it, because a shell removes them. */
const HOST =
  "(?:(?![\\p{White_Space}\\p{Ps}\\p{Pe}\\p{Pi}\\p{Pf}，、；！])[\\w.%~'\"\\x80-\\u{10FFFF}-])+";
const HOSTS = new RegExp(`(?<=${ADDRESS})${HOST}`, "gu");
/** All labels but the last one. A sentence that begins behind a full stop is not a label. */
const FIRST_LABELS = new RegExp(`^.*(?:^(?=[A-Za-z\\d])|[.․。．｡](?![${EAST_ASIAN}]|$))`, "u");
const FOREIGN_LETTERS = new RegExp(`(?![ -~${EAST_ASIAN}])[\\p{Alphabetic}\\p{N}]`, "gu");

const BLANK_LINES = /^(?:[^\S\n]*\n){3,}/gm;
const BLANKS = /[^\S\n]{40,}/g;

export function spellOutHidden(text: string): string {
  return text.replace(HIDDEN, spellOut);
}

export function spellOut(character: string): string {
  const code = character.codePointAt(0)?.toString(16).toUpperCase() ?? "";
  return `<U+${code.padStart(4, "0")}>`;
}

/** Also spells out letters that pass for others, above all in the address of a host. */
export function spellOutDisguised(text: string): string {
  return spellOutHidden(text.replace(HOSTS, spellOutHost)).replace(LOOK_ALIKES, spellOut);
}

/** Behind the last label, the next words of the sentence can follow. */
function spellOutHost(host: string): string {
  const [labels = host] = FIRST_LABELS.exec(host) ?? [];
  const rest = host.slice(labels.length);
  return labels.replace(/[^ -~]/gu, spellOut) + rest.replace(FOREIGN_LETTERS, spellOut);
}

/** Also writes long runs of blanks as a count: they would push what follows out of sight. */
export function visibleText(text: string): string {
  return spellOutDisguised(text)
    .replace(BLANK_LINES, (lines) => `[${lines.split("\n").length - 1} blank lines]\n`)
    .replace(BLANKS, ({ length }) => `[${length} blanks]`);
}
