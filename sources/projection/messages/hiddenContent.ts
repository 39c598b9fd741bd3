/** Removes the JSON blocks that agent text may carry and that are never shown. */
import { isRecord, parseJson } from "@zanvo/zoda/lib/records";

export const HIDDEN_CONTENT_OPEN = "<zn-hide>";
export const HIDDEN_CONTENT_CLOSE = "</zn-hide>";

const OPEN_TAG_START = HIDDEN_CONTENT_OPEN.slice(0, -1);

export function stripHiddenContent(text: string): string {
  if (!text.includes(HIDDEN_CONTENT_OPEN)) return text;
  return withoutHiddenBlocks(text)
    .replace(/(?<![ \t])[ \t]+\n/g, "\n")
    .replace(/\n{2,}/g, "\n")
    .trim();
}

/** The part of a growing text that may be shown now: an open tag may be only half written. */
export function visibleStreamingText(text: string): string {
  let visible = withoutHiddenBlocks(text);
  const brokenTag = visible.indexOf(OPEN_TAG_START);
  if (brokenTag >= 0) visible = visible.slice(0, brokenTag);
  for (let length = OPEN_TAG_START.length; length > 0; length -= 1) {
    if (visible.endsWith(OPEN_TAG_START.slice(0, length))) return visible.slice(0, -length);
  }
  return visible;
}

/** A block that never ends hides the rest of the text. */
function withoutHiddenBlocks(text: string): string {
  let visible = "";
  let cursor = 0;
  for (;;) {
    const open = text.indexOf(HIDDEN_CONTENT_OPEN, cursor);
    if (open < 0) return visible + text.slice(cursor);
    visible += text.slice(cursor, open);
    const close = findBlockClose(text, open + HIDDEN_CONTENT_OPEN.length);
    if (close < 0) return visible;
    cursor = close + HIDDEN_CONTENT_CLOSE.length;
  }
}

/**
 * The position of the close tag that ends the block, or -1. JSON has no "<" outside its strings, so
 * only the first one there can be that tag, and one parse is enough however many tags follow.
 */
function findBlockClose(text: string, start: number): number {
  let inString = false;
  for (let index = start; index < text.length; index += 1) {
    const character = text[index];
    if (character === '"') inString = !inString;
    else if (inString && character === "\\") index += 1;
    else if (!inString && character === "<") {
      const closes =
        text.startsWith(HIDDEN_CONTENT_CLOSE, index) &&
        isRecord(parseJson(text.slice(start, index).trim()));
      return closes ? index : -1;
    }
  }
  return -1;
}
