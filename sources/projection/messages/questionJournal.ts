/**
 * A daemon that restarts while a question is open records the answer twice, the second time marked
 * `resumedAfterRestart`. This module recognises exactly that pair, so that a fork can accept it.
 */
import { encodeHex, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { asRecord, isRecord, parseJson, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { sha256Sync } from "@zanvo/zoda/platform/crypto";
import * as v from "valibot";
import { QUESTION_TOOL } from "./sessionEnvelope";
import { hasUnicodeContent, trimUnicodeWhitespace } from "./unicodeWhitespace";

/**
 * Counted in UTF-16 units and checked before parsing, so a longer result is never parsed.
 */
const MAX_RESULT_LENGTH = 65_536;
/**
 * The order matters as well: `hasExactKeys` compares the keys in the order in which they were
 * written.
 */
const ANSWER_KEYS = ["requestId", "state", "choiceId", "text"];
const RESUMED_KEYS = [...ANSWER_KEYS, "resumedAfterRestart", "continuationTurnId"];

/**
 * Surrounding whitespace makes the text invalid; it is not trimmed away.
 */
const trimmedText = (maximum: number) =>
  v.pipe(
    v.string(),
    v.check((text) => text !== "" && text.length <= maximum),
    v.check((text) => trimUnicodeWhitespace(text) === text),
  );

const QuestionSchema = v.pipe(
  v.object({
    native_runtime: v.optional(v.literal(false)),
    allow_custom_input: v.boolean(),
    header: trimmedText(80),
    question: trimmedText(600),
    choices: v.pipe(
      v.array(
        v.object({ id: trimmedText(40), label: trimmedText(60), description: trimmedText(240) }),
      ),
      v.minLength(2),
      v.maxLength(3),
    ),
    recommended_choice_id: v.string(),
  }),
  v.check(({ choices, recommended_choice_id }) => {
    // A repeated id shrinks the set below the number of choices. The recommendation must name one
    // of them.
    const ids = new Set(choices.map(({ id }) => id));
    return ids.size === choices.length && ids.has(recommended_choice_id);
  }),
);

/**
 * Checks the types alone; whether choice and text suit the state is left to `fitsQuestion`.
 */
const AnswerSchema = v.object({
  requestId: v.pipe(
    v.string(),
    v.check((id) => hasUnicodeContent(id)),
  ),
  state: v.picklist(["answered", "cancelled", "stale"]),
  choiceId: v.nullable(v.string()),
  text: v.nullable(v.string()),
});

/** The three arguments are the envelopes of one call's start and of its two ends. */
export function equivalentQuestionJournal(
  start: UnknownRecord | undefined,
  earlier: UnknownRecord,
  later: UnknownRecord,
): boolean {
  if (!start || !shareOrigin([start, earlier, later])) return false;
  const { name, call, args } = asRecord(start.ev);
  // The results are split off because they must differ, while everything else in the two ends must
  // agree.
  const { result: firstResult, ...firstEnd } = asRecord(earlier.ev);
  const { result: secondResult, ...secondEnd } = asRecord(later.ev);
  // Testing the first end is enough, since the next check demands that the second be identical,
  // down to the order of its keys.
  if (name !== QUESTION_TOOL || firstEnd.call !== call || firstEnd.permissions != null)
    return false;
  if (JSON.stringify(firstEnd) !== JSON.stringify(secondEnd)) return false;

  // The two results are told apart by their keys, not by position, so either end may hold the
  // resumed one.
  const results = [questionResult(firstResult), questionResult(secondResult)];
  const answer = results.find((result) => hasExactKeys(result, ANSWER_KEYS));
  const resumed = results.find((result) => hasExactKeys(result, RESUMED_KEYS));
  if (!answer || !resumed || ANSWER_KEYS.some((key) => answer[key] !== resumed[key])) return false;
  // The answer must belong to this very call, and the continuation id must equal the one computed
  // from its request id. The question is validated before the answer is compared with its choices.
  return (
    v.is(AnswerSchema, answer) &&
    answer.requestId === call &&
    resumed.resumedAfterRestart === true &&
    resumed.continuationTurnId === continuationTurnId(answer.requestId) &&
    v.is(QuestionSchema, args) &&
    fitsQuestion(answer, args)
  );
}

/**
 * Turn and agent must be strictly equal in all envelopes, so null in one and a missing key in
 * another do not match.
 */
function shareOrigin(envelopes: readonly UnknownRecord[]): boolean {
  return (
    envelopes.every(({ role }) => role === "agent") &&
    ["turn", "agent"].every((key) => {
      const value = envelopes[0]?.[key];
      const wellFormed = value == null || typeof value === "string";
      return wellFormed && envelopes.every((envelope) => envelope[key] === value);
    })
  );
}

/** A flat JSON object. A repeated key is refused, since two parsers may disagree on its value. */
function questionResult(text: unknown): UnknownRecord | null {
  if (typeof text !== "string" || text.length > MAX_RESULT_LENGTH) return null;
  const result = parseJson(text);
  if (!isRecord(result)) return null;
  // With the strings removed, each colon left stands for one written member. {"a":1,"a":2} has two
  // colons but parses to one key, so it is refused; a nested member adds a colon and is refused
  // too.
  const writtenMembers = text.replace(/"(?:[^"\\]|\\.)*"/g, "").split(":").length - 1;
  return writtenMembers === Object.keys(result).length ? result : null;
}

function hasExactKeys(result: UnknownRecord | null, keys: readonly string[]): boolean {
  return result !== null && JSON.stringify(Object.keys(result)) === JSON.stringify(keys);
}

/**
 * The id depends only on the trimmed request id, so it can be computed again at any time. It uses
 * the first 16 bytes of the SHA-256 digest, written as 32 hex digits.
 */
function continuationTurnId(requestId: string): string {
  const digest = sha256Sync(encodeUtf8(trimUnicodeWhitespace(requestId)));
  return `structured-input-${encodeHex(digest.subarray(0, 16))}`;
}

/**
 * A cancelled or stale question must carry neither choice nor text. An answered one needs a known
 * choice, or text with content where custom input is allowed.
 */
function fitsQuestion(
  { state, choiceId, text }: v.InferOutput<typeof AnswerSchema>,
  question: v.InferOutput<typeof QuestionSchema>,
): boolean {
  if (state !== "answered") return choiceId === null && text === null;
  return (
    question.choices.some(({ id }) => id === choiceId) ||
    (question.allow_custom_input && hasUnicodeContent(text))
  );
}
