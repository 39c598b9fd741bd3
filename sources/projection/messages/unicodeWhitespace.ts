/**
 * Trimming by the Unicode White_Space property, as the server and the daemon do it. Unlike
 * `String.prototype.trim` it removes U+0085 and keeps U+FEFF.
 */
const WHITE_SPACE = /[\t-\r \u0085\u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000]/;

export function trimUnicodeWhitespace(text: string): string {
  let start = 0;
  let end = text.length;
  while (start < end && WHITE_SPACE.test(text.charAt(start))) start += 1;
  while (end > start && WHITE_SPACE.test(text.charAt(end - 1))) end -= 1;
  return text.slice(start, end);
}

/** A text with at least one character outside Unicode White_Space. */
export function hasUnicodeContent(value: unknown): value is string {
  return typeof value === "string" && trimUnicodeWhitespace(value) !== "";
}
