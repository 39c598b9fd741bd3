/** Turns workbench error codes, alone or inside a longer text, into sentences for the user. */
import { isFilledText, isRecord, lookUp } from "@zanvo/zoda/lib/records";
import {
  LAUNCH_INCOMPLETE,
  WORKBENCH_ERROR_SENTENCES,
  WORKBENCH_PREFIX_SENTENCES,
} from "./errorSentences";

export const GENERIC = "Something went wrong. Reload and try again.";
const QUEUED_TASK_EDITED =
  "A queued task was edited before it started, so that start was cancelled and the queue paused. Review the new revision, then run the queue again.";

/**
 * At least one underscore is required, so ordinary words such as "failed" or "constructor" are not
 * taken for codes.
 */
const CODE = "[a-z][a-z0-9]*(?:_[a-z0-9]+)+";
const WHOLE_CODE = new RegExp(`^${CODE}$`);
/**
 * The whitespace after the colon is required: "budget_reached:detail" is left as plain text.
 */
const LEADING_CODE = new RegExp(`^(${CODE}):\\s`);
/**
 * This pattern and CODES are global and so keep a position between calls to test or exec; use them
 * with replace, which starts from the beginning.
 */
const CODE_PAIRS = new RegExp(`\\b(${CODE}):\\s*(${CODE})\\b`, "g");
const CODES = new RegExp(`\\b${CODE}\\b`, "g");
const CODE_SUFFIX = new RegExp(`\\(${CODE}\\)$`);

export interface WorkbenchErrorDescription {
  readonly message: string;
  readonly zoda: string | null;
}

function tableSentence(code: string): string | undefined {
  return lookUp(WORKBENCH_ERROR_SENTENCES, code);
}

export function hasWorkbenchErrorText(value: unknown): boolean {
  return typeof value === "string" && tableSentence(value.trim()) !== undefined;
}

/**
 * Checks the shape only. "some_code" passes although the table has no sentence for it.
 */
export function looksLikeWorkbenchZoda(value: unknown): boolean {
  return typeof value === "string" && WHOLE_CODE.test(value.trim());
}

/**
 * An exact table entry wins over a prefix, and the first matching prefix in list order wins over
 * later ones. A code that matches neither gets the generic sentence.
 */
export function workbenchErrorText(zoda?: string | null): string {
  const code = zoda?.trim() ?? "";
  return (
    tableSentence(code) ??
    WORKBENCH_PREFIX_SENTENCES.find(([prefix]) => code.startsWith(prefix))?.[1] ??
    GENERIC
  );
}

export function describeWorkbenchError(
  value: unknown,
  fallback = GENERIC,
): WorkbenchErrorDescription {
  if (typeof value === "string") return describeText(value.trim(), fallback);
  if (isRecord(value)) {
    const { zoda, message } = value;
    // A well-formed code takes precedence over the message; a malformed one such as "Not.A-code"
    // is ignored and the message is used.
    if (typeof zoda === "string" && looksLikeWorkbenchZoda(zoda)) return describeCode(zoda);
    if (isFilledText(message)) return describeText(message.trim(), fallback);
  }
  return { message: fallback, zoda: null };
}

function describeCode(zoda: string): WorkbenchErrorDescription {
  return { message: workbenchErrorText(zoda), zoda };
}

/**
 * Expects trimmed text, since both patterns are anchored at its start. Empty text becomes the
 * fallback.
 */
function describeText(text: string, fallback: string): WorkbenchErrorDescription {
  if (looksLikeWorkbenchZoda(text)) return describeCode(text);
  const leading = LEADING_CODE.exec(text)?.[1];
  if (leading && hasWorkbenchErrorText(leading)) return describeCode(leading);
  return { message: text || fallback, zoda: null };
}

/** The sentence, followed by its code in parentheses. */
export function workbenchErrorLine(value: unknown, fallback?: string): string {
  const { message, zoda } = describeWorkbenchError(value, fallback);
  return zoda ? `${message} (${zoda})` : message;
}

/** Replaces the codes inside a line of an attempt's log by words. */
export function humanizeAttemptLine(line: string): string {
  // The final full stop is dropped because the sentence may land in the middle of a line.
  const inWords = (code: string) =>
    tableSentence(code)?.replace(/\.$/, "") ?? code.replaceAll("_", " ");
  // Pairs go first, while both codes are still intact: "workbench_stop: other_detail" shrinks to
  // the first code's sentence, but "launch_failed: workbench_stop" keeps both halves because the
  // first has no sentence.
  return line
    .replace(CODE_PAIRS, (_pair, first: string, second: string) =>
      hasWorkbenchErrorText(first) ? inWords(first) : `${inWords(first)}: ${inWords(second)}`,
    )
    .replace(CODES, inWords);
}

export function withoutZodaSuffix(text: string): string {
  return text.trim().replace(CODE_SUFFIX, "").trim();
}

/** What to show when starting a session failed. */
export function launchFailureSentence(failure: unknown): string {
  const message = failure instanceof Error ? failure.message : failure;
  const text = typeof message === "string" ? message : "";
  // Searches for the code anywhere in the text, as it may be surrounded by other words that
  // describeWorkbenchError would not look past.
  const unknownOutcome = Object.keys(WORKBENCH_ERROR_SENTENCES).find(
    (code) => code.endsWith("outcome_unknown") && text.includes(code),
  );
  if (unknownOutcome) return workbenchErrorText(unknownOutcome);
  return withoutZodaSuffix(text) || LAUNCH_INCOMPLETE;
}

/**
 * The edited-task code is looked for first and anywhere, so "stopped by
 * workbench_reviewed_revision_changed" is explained too instead of being shown raw.
 */
export function queueLastErrorText(text: string): string {
  return text.includes("workbench_reviewed_revision_changed")
    ? QUEUED_TASK_EDITED
    : describeWorkbenchError(text).message;
}

export function queueFailureText(failure: unknown, fallback: string): string {
  return failure instanceof Error ? describeWorkbenchError(failure, fallback).message : fallback;
}
