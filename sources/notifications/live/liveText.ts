/** Cleans the texts that leave the app for a notification, the lock screen or a widget. */
import { collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import { visibleCommand } from "@zanvo/zoda/lib/visibleCommand";
import { SENSITIVE_VALUE_MASK } from "@zanvo/zoda/projection/turns/previewText";
import { containsSensitiveValue } from "@zanvo/zoda/projection/turns/sensitiveValues";

export const ZANVO_LIVE_MAX_APPROVAL_TEXT = 120;
const MAX_LIVE_ID_LENGTH = 160;

const MAX_LIVE_TEXT = 80;
const INVISIBLE_CHARACTERS = /[\p{Cc}\u200B-\u200D\u2060\uFEFF]/gu;
/**
 * A Latin letter in one word with a character that may pass for another one: a letter of another
 * script, a phonetic "ɡ", or a "∕" that does not end a host's name.
 */
const MIXED_WORD = /(?=\S*\p{Script=Latin})\S*[^\s!-~À-ÖØ-öø-ƿǄ-ɏḀ-ỿ]/u;

export function isLiveId(id: string): boolean {
  return id.length <= MAX_LIVE_ID_LENGTH && /^[\w.:-]+$/.test(id);
}

export function toLiveId(text: string): string {
  return text.replace(/[^\w.:-]/g, "_").slice(0, MAX_LIVE_ID_LENGTH);
}

export function cleanText(text: string, fallback: string, limit = MAX_LIVE_TEXT): string {
  const line = toOneLine(text);
  if (!line) return fallback;
  // An assignment such as PASSWORD=… is recognised only while it still begins a line.
  if (containsSensitiveValue(text) || containsSensitiveValue(line)) return SENSITIVE_VALUE_MASK;
  return line.length <= limit ? line : `${cutText(line, limit - 3).trimEnd()}...`;
}

/** Null unless the text can be shown whole and as it is: the user must read what they approve. */
export function cleanApprovalText(text: string): string | null {
  const line = text.trim().replace(/[ \t]+/g, " ");
  const fits = line !== "" && line.length <= ZANVO_LIVE_MAX_APPROVAL_TEXT;
  // The patterns are slow on long texts, so the length comes first.
  if (!fits || MIXED_WORD.test(line) || visibleCommand(line) !== line) return null;
  // On one line, a second command would pass for arguments or a comment of the first.
  if (toOneLine(line) !== line) return null;
  return containsSensitiveValue(line) ? null : line;
}

function toOneLine(text: string): string {
  return collapseWhitespace(text.replace(INVISIBLE_CHARACTERS, " "));
}
