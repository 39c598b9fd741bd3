/** Reduces a message to one safe, plain and bounded line. */

import { collapseWhitespace, cutText, LINE_NUMBERS } from "@zanvo/zoda/lib/text";
import type { SessionLimit } from "@zanvo/zoda/records/storeMessage";
import { GENERIC_TURN_END_TEXTS } from "../messages/sessionEnvelope";
import { containsSensitiveValue } from "./sensitiveValues";

export const SESSION_PREVIEW_MAX_CHARS = 240;
export const SENSITIVE_VALUE_MASK = "[Sensitive value hidden]";

// The last alternative of these patterns captures a stretch that failed to match and puts it back.
// Without it the search would start again inside that stretch, which is quadratic on hostile text.
const IMAGE = /!\[([^\]]*)\]\(([^)]*)\)|(!\[[^\]]*)/g;
const INLINE_LINK = /\[([^\]]+)\]\(([^)]*)\)|(\[[^\]]*)/g;
const REFERENCE_LINK = /\[([^\]]+)\]\[[^\]]*\]|(\[[^\]]*)/g;
const QUOTE_MARK = /^\s*>\s?|^(\s+)/gm;
/** The box of a step that is still to be done stays. */
const LIST_MARK = /^\s*(?:[-+*]|\d+[.)])\s+(?:\[[xX]\]\s+)?|^(\s+)/gm;
const BULLET = /^\s*[-+*]\s+(?:\[[xX]\]\s+)?|^(\s+)/gm;
const HEADING_MARK = /^\s{0,3}#{1,6}\s+/gm;
/** A rule, or the line below a table's heading. */
const DRAWN_LINE = /^[-|: \t]+$/gm;
/** Two or three asterisks around a text. Those of a glob, such as "src/**", and of a power stay. */
const BOLD = /(?<![\w/*])(\*{2,3})(?![\s/])((?:(?!\*\*)[\s\S])+?)(?<!\s)\1/g;
const OTHER_MARKS = /`+|~~/g;
/** In "C:\Users\anna\.ssh", the last backslash belongs to the path. */
const ESCAPE = /\\([\\`*{}[\]()#+!_-]|\.(?!\w))/g;

/** Behind the mark of a quote or a list, too. Without an end, it goes on to the end of the text. */
const FENCED_CODE =
  /^[-+*>.)\d \t]*(`{3,})[^`\n]*\n((?:[^\n]*\n)*?(?:[^\n]*$(?![\s\S]))??)(?:^[> \t]*\1`*[ \t]*$|$(?![\s\S]))/gm;
const INLINE_CODE = /(?<!`)(`+)([^`\0][^`\0]*)\1(?!`)/g;
/** Stands for a piece of code while the markup is removed: in code, "__" and "**" are names of files. */
const CODE_PLACE = /\0(\d+)\0/g;

/** A notice may be all that is left of a text, so it keeps addresses and numbers. */
export function markdownToPlainPreviewText(
  markdown: string,
  { isNotice = false }: { readonly isNotice?: boolean } = {},
): string {
  const codes: string[] = [];
  const setAside = (_whole: string, _mark: string, code: string) => `\0${codes.push(code) - 1}\0`;
  const marked = markdown
    .replaceAll("\0", "")
    .replace(FENCED_CODE, setAside)
    .replace(INLINE_CODE, setAside);
  const withCode = (text: string) =>
    text.replace(CODE_PLACE, (_place, index) => codes[index] ?? "");
  const nameLink = (label: string, target: string) =>
    !isNotice || withCode(label).startsWith(target.replace(LINE_NUMBERS, ""))
      ? label
      : `${label} (${setAside("", "", withCode(target))})`;
  const plain = unwrapLinks(unwrapLinks(marked, IMAGE, nameLink), INLINE_LINK, nameLink)
    .replace(REFERENCE_LINK, "$1$2")
    .replace(HEADING_MARK, "")
    .replace(QUOTE_MARK, "$1")
    .replace(DRAWN_LINE, "")
    .replace(isNotice ? BULLET : LIST_MARK, "$1")
    .replace(BOLD, "$2")
    .replace(OTHER_MARKS, "")
    .replace(ESCAPE, "$1");
  return withCode(plain);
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
function unwrapLinks(
  text: string,
  link: RegExp,
  nameLink: (label: string, target: string) => string,
): string {
  const end = text.lastIndexOf(")") + 1;
  const unwrap = (_whole: string, label = "", target = "", unmatched?: string) =>
    unmatched ?? nameLink(label, target);
  return text.slice(0, end).replace(link, unwrap) + text.slice(end);
}
