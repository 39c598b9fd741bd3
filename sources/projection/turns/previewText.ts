/** Reduces a message to one safe, plain and bounded line. */

import { collapseWhitespace, cutText } from "@zanvo/zoda/lib/text";
import type { SessionLimit } from "@zanvo/zoda/records/storeMessage";
import { GENERIC_TURN_END_TEXTS } from "../messages/sessionEnvelope";
import { containsSensitiveValue } from "./sensitiveValues";

export const SESSION_PREVIEW_MAX_CHARS = 240;
export const SENSITIVE_VALUE_MASK = "[Sensitive value hidden]";

// The last alternative of these patterns captures a stretch that failed to match and puts it back.
// Without it the search would start again inside that stretch, which is quadratic on hostile text.
const IMAGE = /!\[([^\]]*)\]\([^)]*\)|(!\[[^\]]*)/g;
const INLINE_LINK = /\[([^\]]+)\]\([^)]*\)|(\[[^\]]*)/g;
const REFERENCE_LINK = /\[([^\]]+)\]\[[^\]]*\]|(\[[^\]]*)/g;
const QUOTE_MARK = /^\s*>\s?|^(\s+)/gm;
const LIST_MARK = /^\s*(?:[-+*]|\d+[.)])\s+(?:\[[ xX]\]\s+)?|^(\s+)/gm;
const CODE_FENCE = /^\s*```.*|^(\s+)/gm;

const HEADING_MARK = /^\s{0,3}#{1,6}\s+/gm;
const EMPHASIS = /`{1,3}|\*{2,3}|_{2,3}|~~/g;
const ESCAPE = /\\([\\`*{}[\]()#+.!_-])/g;

export function markdownToPlainPreviewText(markdown: string): string {
  return unwrapLinks(unwrapLinks(markdown, IMAGE), INLINE_LINK)
    .replace(REFERENCE_LINK, "$1$2")
    .replace(HEADING_MARK, "")
    .replace(QUOTE_MARK, "$1")
    .replace(LIST_MARK, "$1")
    .replace(CODE_FENCE, "$1")
    .replace(EMPHASIS, "")
    .replace(ESCAPE, "$1");
}

export function compactSessionPreviewText(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const line = collapseWhitespace(markdownToPlainPreviewText(value));
  if (line.length <= SESSION_PREVIEW_MAX_CHARS) return line || null;
  return `${cutText(line, SESSION_PREVIEW_MAX_CHARS - 1).trimEnd()}…`;
}

export { compactSessionPreviewText as sessionMessagePreviewText };

/** The detectors see the raw text: removing markdown first could break a secret's shape. */
export function safeSessionPreviewText(value: unknown): string | null {
  if (typeof value !== "string") return null;
  return containsSensitiveValue(value) ? SENSITIVE_VALUE_MASK : compactSessionPreviewText(value);
}

export function isGenericTurnEndText(value: unknown): boolean {
  return typeof value === "string" && GENERIC_TURN_END_TEXTS.includes(value.trim());
}

export function formatLimitAmount(kind: SessionLimit["kind"], amount: number): string {
  if (kind === "cost") return `$${amount.toFixed(2)}`;
  if (amount >= 1_000_000) return `${Math.round(amount / 100_000) / 10}M`;
  if (amount >= 1000) return `${Math.round(amount / 100) / 10}k`;
  return String(Math.round(amount));
}

export function sessionLimitPreview({ scope, kind, used, limit }: SessionLimit): string {
  const subject = scope === "child" ? "Child" : "Session";
  const amounts = `${formatLimitAmount(kind, used)} of ${formatLimitAmount(kind, limit)}`;
  return `${subject} limit reached: ${amounts}${kind === "tokens" ? " tokens" : ""}`;
}

/** No link ends after the last ")"; searching there would scan to the end once for each "](". */
function unwrapLinks(text: string, link: RegExp): string {
  const end = text.lastIndexOf(")") + 1;
  return text.slice(0, end).replace(link, "$1$2") + text.slice(end);
}
