/** Cleans the texts that leave the app for a notification, the lock screen or a widget. */
import { collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import { spellOutHidden } from "@zanvo/zoda/lib/visibleText";
import { SENSITIVE_VALUE_MASK } from "@zanvo/zoda/projection/turns/previewText";
import { containsSensitiveValue } from "@zanvo/zoda/projection/turns/sensitiveValues";

export const ZANVO_LIVE_MAX_APPROVAL_TEXT = 120;
export const MAX_LIVE_ID_LENGTH = 160;

const MAX_LIVE_TEXT = 80;
const INVISIBLE_CHARACTERS = /[\p{Cc}\u200B-\u200D\u2060\uFEFF]/gu;
/** A Latin letter in one word with another script's, which may look like a Latin one. */
const MIXED_SCRIPTS = /(?=\S*\p{Script=Latin})\S*[^\P{L}\p{Script=Latin}]/u;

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
  const line = toOneLine(text);
  const fits = line !== "" && line.length <= ZANVO_LIVE_MAX_APPROVAL_TEXT;
  // The patterns are slow on long texts, so the length comes first.
  if (!fits || MIXED_SCRIPTS.test(line) || spellOutHidden(text) !== text) return null;
  return containsSensitiveValue(line) ? null : line;
}

function toOneLine(text: string): string {
  return collapseWhitespace(text.replace(INVISIBLE_CHARACTERS, " "));
}
