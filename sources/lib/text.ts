/** At most `length` UTF-16 units, without splitting a surrogate pair. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text;
  return text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "");
}

/** Trims the text and replaces each run of white space by one space. */
export function collapseWhitespace(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** Behind the path of a file, as in "a.ts:42:7" and "a.ts#L3-L9". */
export const LINE_NUMBERS = /[#:]L?\d[\dL:-]{0,20}$/;

/** Orders by UTF-16 units, so the result does not depend on the locale. */
export function compareText(left: string, right: string): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}

/** Upper-cases the first character and leaves the rest as it is. */
export function capitalized(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
