/** Reads the tool call through which the agent asks the user a question with choices. */
import {
  asRecord,
  isRecord,
  parseJson,
  recordOrNull,
  textOf,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import type { StoreMessage } from "@zanvo/zoda/records/storeMessage";
import { isUserMessage, QUESTION_TOOL } from "../messages/sessionEnvelope";
import { firstFilledField, recordOf } from "../messages/toolValues";

export interface StructuredQuestionChoice {
  readonly id: string;
  readonly label: string;
  readonly description: string;
}

export interface StructuredQuestion {
  readonly requestId: string;
  readonly header: string;
  readonly question: string;
  readonly choices: readonly StructuredQuestionChoice[];
  /** Empty when no choice is recommended. */
  readonly recommendedChoiceId: string;
  readonly allowCustomInput: boolean;
  readonly state: "pending" | "answered" | "cancelled" | "stale";
  readonly selectedChoiceId: string | null;
  readonly answerText: string | null;
}

const MAX_CHOICES = 32;
const STALE_RESULT_STATES = new Set<unknown>(["expired", "timed_out", "timeout", "superseded"]);
const FINISHED_TOOL_STATES = new Set<unknown>(["error", "completed", "complete"]);

/** Takes a tool-call message or an invocation; anything else gives null. */
export function structuredQuestionFromMessage(value: unknown): StructuredQuestion | null {
  const message = asRecord(value);
  const { tool } = message;
  if (!isRecord(tool) || tool.name !== QUESTION_TOOL) return null;
  if (message.historicalFork === true && tool.outcomeUnrecorded === true) return null;

  const input = recordOrNull(tool.input) ?? asRecord(tool.arguments);
  const requestId = textOf(tool, "id") ?? textOf(input, "request_id") ?? textOf(message, "id");
  const header = textOf(input, "header");
  const question = textOf(input, "question");
  const choices = normalizeChoices(input.choices);
  if (!requestId || !header || !question || !choices) return null;

  const offer = {
    choices,
    recommendedChoiceId:
      firstFilledField(input, "recommended_choice_id", "recommendedChoiceId") ?? "",
    allowCustomInput: input.allow_custom_input === true || input.allowCustomInput === true,
  };
  if (!isValidOffer(offer, input.native_runtime === true)) return null;

  const result = recordOf(tool.result);
  return {
    requestId,
    header,
    question,
    ...offer,
    state: questionState(result, tool),
    selectedChoiceId: firstFilledField(result, "choiceId", "choice_id"),
    answerText: textOf(result, "text"),
  };
}

/** Takes messages and display groups; a group holds its messages in `tools`. */
export function hasPendingStructuredQuestion(items: readonly unknown[]): boolean {
  return items.some((item) => {
    const { tools } = asRecord(item);
    return Array.isArray(tools) ? hasPendingStructuredQuestion(tools) : isPendingQuestion(item);
  });
}

/** A question that the user has since written past no longer waits. */
export function hasUnansweredPendingQuestion(messages: readonly StoreMessage[]): boolean {
  return messages.slice(messages.findLastIndex(isUserMessage) + 1).some(isPendingQuestion);
}

function isPendingQuestion(message: unknown): boolean {
  return structuredQuestionFromMessage(message)?.state === "pending";
}

function normalizeChoices(value: unknown): StructuredQuestionChoice[] | null {
  const entries = typeof value === "string" ? parseJson(value) : value;
  if (!Array.isArray(entries) || entries.length > MAX_CHOICES) return null;
  const choices = new Map<string, StructuredQuestionChoice>();
  for (const entry of entries.map(asRecord)) {
    const id = textOf(entry, "id");
    const label = textOf(entry, "label");
    const description = textOf(entry, "description");
    if (!id || !label || !description || choices.has(id)) return null;
    choices.set(id, { id, label, description });
  }
  return [...choices.values()];
}

function isValidOffer(
  offer: Pick<StructuredQuestion, "choices" | "recommendedChoiceId" | "allowCustomInput">,
  nativeRuntime: boolean,
): boolean {
  const { choices, recommendedChoiceId } = offer;
  if (!nativeRuntime && choices.length !== 2 && choices.length !== 3) return false;
  if (choices.length === 0) return offer.allowCustomInput && recommendedChoiceId === "";
  return choices.some(({ id }) => id === recommendedChoiceId);
}

/** Whether the result of a question says that nobody answered it. */
export function saysUnanswered(result: unknown): boolean {
  const { state } = recordOf(result);
  return state === "cancelled" || state === "stale" || STALE_RESULT_STATES.has(state);
}

function questionState({ state }: UnknownRecord, tool: UnknownRecord): StructuredQuestion["state"] {
  if (state === "pending" || state === "answered" || state === "cancelled" || state === "stale") {
    return state;
  }
  const toolState = textOf(tool, "state");
  const wasStopped = toolState === "stopped" && tool.result != null;
  const over = STALE_RESULT_STATES.has(state) || FINISHED_TOOL_STATES.has(toolState) || wasStopped;
  return over ? "stale" : "pending";
}
