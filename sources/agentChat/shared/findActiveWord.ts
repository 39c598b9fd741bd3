export interface TextSelection {
  readonly start: number;
  readonly end: number;
}

export interface ActiveWordMatch {
  /** From the prefix, which it includes, up to the caret. */
  readonly activeWord: string;
  /** The range that a chosen suggestion replaces. It ends at the caret: what follows was not asked about. */
  readonly offset: number;
  readonly endOffset: number;
}

/**
 * The word at the caret, if it begins with one of the prefixes. Only white space separates words,
 * so "@src/app.ts" is one word and neither "a@b.example" nor "12:30" is active.
 */
export function findActiveWord(
  text: string,
  selection: TextSelection,
  prefixes: readonly string[],
): ActiveWordMatch | undefined {
  if (selection.start !== selection.end) return undefined;
  const caret = Math.min(selection.start, text.length);
  const isWordCharacter = (index: number) => /\S/.test(text.charAt(index));
  let offset = caret;
  while (isWordCharacter(offset - 1)) offset -= 1;
  const activeWord = text.slice(offset, caret);
  if (!prefixes.some((prefix) => prefix && activeWord.startsWith(prefix))) return undefined;
  return { activeWord, offset, endOffset: caret };
}
