/** Reads and checks the choices of a human-task node. */
import {
  isFiniteNumber,
  isOneOf,
  isRecord,
  parseJson,
  recordOrNull,
  stringifyJson,
} from "@zanvo/zoda/lib/records";
import { isInteger, isNonEmptyText, isPresent } from "../jsonValues";
import {
  APPROVAL_CHOICE_COUNT,
  APPROVAL_CHOICE_IDS,
  HUMAN_TASK_VALUE_KINDS,
  isStableIdentifier,
  MAX_HUMAN_TASK_CHOICES,
} from "./constants";
import { type Findings, finding, HumanTaskError } from "./diagnostics";
import type { HumanTaskChoice, HumanTaskKind } from "./humanTask";
import { validateInputSchema } from "./inputSchema";
import { looksLikeSecret } from "./secrets";

const NOT_THE_PRESET = "Approval is a two-choice approve/reject preset.";
export const CHOICES_REQUIRED = "human-choice nodes require choices.";

/**
 * Builds new objects on each call, so a caller that changes its copy does not affect other tasks.
 */
export function approvalChoices(): HumanTaskChoice[] {
  return [
    { id: "approve", label: "Approve", valueKind: "boolean", value: true, enumValues: null },
    { id: "reject", label: "Reject", valueKind: "boolean", value: false, enumValues: null },
  ];
}

/** The choices that a task of this kind is built from. Throws at the first problem. */
export function resolveChoices(raw: unknown, taskKind: HumanTaskKind): HumanTaskChoice[] {
  if (taskKind === "approval") {
    // The given choices are only checked and then discarded. A custom label for "approve" passes
    // but has no effect, since the preset is returned either way.
    if (isPresent(raw)) demandApprovalPreset(readChoices(raw));
    return approvalChoices();
  }
  if (!Array.isArray(raw)) throw new HumanTaskError("missing_choices", CHOICES_REQUIRED);
  const choices = readChoices(raw);
  // Destructuring pulls just the first finding out of the generator, so the later checks do not
  // run. The path is irrelevant here because only the code and the message go into the error.
  const [problem] = validateCustomChoices(choices, "", hasSecretValue);
  if (problem) throw new HumanTaskError(problem.zoda, problem.message);
  return choices;
}

/** Every problem of the choices. Stricter than `resolveChoices`: it examines the labels too. */
export function* validateChoices(raw: unknown, taskKind: unknown, path: string): Findings {
  let choices: HumanTaskChoice[];
  // Reading stops at the first malformed choice, so such a problem yields a single finding at the
  // path of the whole list. Findings for each choice are possible only once all of them could be
  // read.
  try {
    choices = readChoices(raw);
  } catch (error) {
    // Anything else is an unexpected failure and must not be turned into a finding about the
    // user's input.
    if (!(error instanceof HumanTaskError)) throw error;
    yield finding(error.zoda, error.message, path);
    return;
  }
  if (taskKind !== "approval") {
    yield* validateCustomChoices(
      choices,
      path,
      (choice) => looksLikeSecret(choice.label) || hasSecretValue(choice),
    );
  } else if (!isApprovalPreset(choices)) {
    yield finding("invalid_approval_preset", NOT_THE_PRESET, path);
  }
}

/** Whether the choice's fixed value is of its kind. Objects and arrays need an input schema. */
export function hasTypedValue({ valueKind, value, enumValues }: HumanTaskChoice): boolean {
  switch (valueKind) {
    case "boolean":
      return typeof value === "boolean";
    case "integer":
      return isInteger(value);
    case "number":
      return isFiniteNumber(value);
    case "string":
      return isNonEmptyText(value);
    case "enum":
      // Without `enumValues` the list is empty, so no value can match and the choice is refused.
      return isOneOf(enumValues ?? [], value);
    default:
      return false;
  }
}

function readChoices(raw: unknown): HumanTaskChoice[] {
  if (!Array.isArray(raw)) {
    throw new HumanTaskError("invalid_human_choice", "choices must be an array of typed values.");
  }
  // Unlike `map`, `Array.from` also visits the holes of a sparse array. They arrive as undefined
  // and are refused by `readChoice` instead of surviving as gaps.
  return Array.from(raw, readChoice);
}

function readChoice(raw: unknown): HumanTaskChoice {
  if (!isRecord(raw))
    throw new HumanTaskError("invalid_human_choice", "Each choice must be an object.");
  // The default turns an absent value into null, so the check further down has to look at
  // `raw.value` to notice the absence. An explicit null gets past that check but fails
  // `hasTypedValue` later, unless an input schema is present.
  const { id, value = null, inputSchema } = raw;
  if (!isStableIdentifier(id)) {
    throw new HumanTaskError("invalid_choice_id", "choice.id must be a stable identifier.");
  }
  // A label that is not a string is ignored in favour of the id, not reported.
  const label = typeof raw.label === "string" ? raw.label : id;
  if (label === "")
    throw new HumanTaskError("invalid_human_choice", "Each choice requires a label.");
  if (inputSchema !== undefined && !isRecord(inputSchema)) {
    throw new HumanTaskError("invalid_human_input_schema", "Input schema must be an object.");
  }
  if (raw.value === undefined && !inputSchema) {
    throw new HumanTaskError("invalid_choice_value", `Choice '${id}' requires a typed value.`);
  }

  const choice = {
    id,
    label,
    valueKind: typeof raw.valueKind === "string" ? raw.valueKind : inferValueKind(value),
    value,
    enumValues: Array.isArray(raw.enumValues) ? raw.enumValues.filter(isNonEmptyText) : null,
  };
  if (!inputSchema) return choice;
  // A schema that cannot be copied stays as it is; the input schema check then refuses it.
  const copy = recordOrNull(parseJson(stringifyJson(inputSchema) ?? ""));
  return { ...choice, inputSchema: copy ?? inputSchema };
}

/**
 * For example, true gives "boolean", 3 gives "integer" and 2.5 gives "number". Everything else
 * gives "string", including the null of a choice that has only an input schema, so such a choice
 * must name its kind if it expects another.
 */
function inferValueKind(value: unknown): string {
  if (typeof value === "boolean") return "boolean";
  if (typeof value === "number") return Number.isInteger(value) ? "integer" : "number";
  return "string";
}

/**
 * The order of the choices does not matter, and labels and values are not compared. Checking the
 * count together with both ids also rules out duplicates: "approve" twice fails because "reject"
 * is missing.
 */
function isApprovalPreset(choices: readonly HumanTaskChoice[]): boolean {
  return (
    choices.length === APPROVAL_CHOICE_COUNT &&
    APPROVAL_CHOICE_IDS.every((id) =>
      choices.some((choice) => choice.id === id && !choice.inputSchema),
    )
  );
}

function demandApprovalPreset(choices: readonly HumanTaskChoice[]): void {
  // Tested first because `isApprovalPreset` also fails on an input schema, but would lead to the
  // less specific message.
  if (choices.some((choice) => choice.inputSchema)) {
    throw new HumanTaskError(
      "invalid_approval_preset",
      "Approval choices cannot accept custom input.",
    );
  }
  if (!isApprovalPreset(choices))
    throw new HumanTaskError("invalid_approval_preset", NOT_THE_PRESET);
}

function hasSecretValue(choice: HumanTaskChoice): boolean {
  return choice.valueKind === "string" && looksLikeSecret(choice.value);
}

/**
 * The caller supplies the secret test because the two callers differ: `validateChoices` looks at
 * labels as well, `resolveChoices` only at values.
 */
function* validateCustomChoices(
  choices: readonly HumanTaskChoice[],
  path: string,
  carriesSecret: (choice: HumanTaskChoice) => boolean,
): Findings {
  // A wrong count does not end the check, so the individual choices are still examined. The
  // message spells out the limits, so it has to change along with the constant.
  if (choices.length < 2 || choices.length > MAX_HUMAN_TASK_CHOICES) {
    yield finding("invalid_human_choice", "Custom choice requires 2 to 16 typed values.", path);
  }
  const seen = new Set<string>();
  for (const [index, choice] of choices.entries()) {
    const at = `${path}/${index}`;
    // Only the repetition is reported, not the first use: the ids a, b, a give one finding at
    // "/2/id" below the path.
    if (seen.has(choice.id)) {
      yield finding("duplicate_choice_id", `Duplicate choice id '${choice.id}'.`, `${at}/id`);
    }
    seen.add(choice.id);
    yield* validateTypedValue(choice, at);
    if (carriesSecret(choice)) {
      yield finding("secret_in_human_task", "Human-task choices cannot carry secrets.", at);
    }
  }
}

/**
 * Yields findings from one branch only. An unknown kind comes first, since `hasTypedValue` would
 * refuse it too and add a misleading second finding. With an input schema the fixed value is not
 * examined, because the answer will supply the value.
 */
function* validateTypedValue(choice: HumanTaskChoice, path: string): Findings {
  if (!isOneOf(HUMAN_TASK_VALUE_KINDS, choice.valueKind)) {
    yield finding(
      "unknown_choice_value_kind",
      "Choice values must be string, number, integer, boolean, or enum.",
      `${path}/valueKind`,
    );
  } else if (choice.inputSchema) {
    yield* validateInputSchema(choice.inputSchema, choice.valueKind, `${path}/inputSchema`);
  } else if (!hasTypedValue(choice)) {
    yield finding(
      "invalid_choice_value",
      `Choice '${choice.id}' value does not match valueKind '${choice.valueKind}'.`,
      `${path}/value`,
    );
  }
}
