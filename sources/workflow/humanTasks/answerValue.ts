/** Decides which value an answer to a human task stands for. */
import { parseJson, stringifyJson } from "@zanvo/zoda/lib/records";
import { evaluateConfigurationValue } from "../configuration/evaluation";
import type { SchemaNode } from "../configuration/subset";
import { exceedsBytes, isNestedDeeperThan, jsonEqual } from "../jsonValues";
import { hasTypedValue } from "./choices";
import { MAX_HUMAN_TASK_INPUT_BYTES } from "./constants";
import type { HumanTask, HumanTaskChoice } from "./humanTask";
import { validateSecretObject } from "./secrets";

/** A schema leaves undeclared members unchecked; this keeps a stored answer safe to copy. */
const MAX_INPUT_NESTING = 64;

export type AnswerValue = { readonly value: unknown } | { readonly refusal: string };

/** `given` is undefined when the answer carries no value; null is a value. */
export function acceptAnswerValue(choice: HumanTaskChoice, given: unknown): AnswerValue {
  if (choice.inputSchema) return acceptTypedInput(choice.inputSchema, given);
  if (given !== undefined && !sameValue(given, choice.value))
    return { refusal: "choice_value_mismatch" };
  return hasTypedValue(choice) ? { value: choice.value } : { refusal: "invalid_choice_value" };
}

/** Whether this is the answer that resolved the task, sent again. */
export function repeatsAnswer(task: HumanTask, choiceId: string, given: unknown): boolean {
  if (task.result?.choiceId !== choiceId) return false;
  if (given !== undefined) return sameValue(given, task.result.value);
  return !task.choices.some((choice) => choice.id === choiceId && choice.inputSchema);
}

function acceptTypedInput(schema: SchemaNode, given: unknown): AnswerValue {
  if (given === undefined) return { refusal: "human_input_required" };
  const text = stringifyJson(given);
  if (text === undefined) return { refusal: "invalid_human_input" };
  if (exceedsBytes(text, MAX_HUMAN_TASK_INPUT_BYTES)) return { refusal: "human_input_too_large" };

  // The copy is what gets stored, so the copy is what gets checked.
  const value = parseJson(text);
  const [secret] = validateSecretObject(value, "/value");
  if (secret) return { refusal: secret.zoda };
  const isValid =
    !isNestedDeeperThan(value, MAX_INPUT_NESTING) && evaluateConfigurationValue(schema, value).ok;
  return isValid ? { value } : { refusal: "invalid_human_input" };
}

function sameValue(given: unknown, stored: unknown): boolean {
  const text = stringifyJson(given);
  return text !== undefined && jsonEqual(parseJson(text), stored);
}
