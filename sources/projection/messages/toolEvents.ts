/** Reads the tool call, and its line of text, out of a start, end or file event. */
import {
  finiteNumberOrNull,
  isRecord,
  nullableString,
  numberOr,
  recordOrNull,
  stringifyJson,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import type { StoreToolCall, ToolPermission } from "@zanvo/zoda/records/storeMessage";
import { commandResultProvesFailure } from "./commandOutcome";
import type { Draft } from "./fieldReaders";
import { isGateTool } from "./sessionEnvelope";

export interface ToolEvent {
  readonly text: string;
  readonly tool: StoreToolCall;
}

/**
 * A start and an end that carry the same `call` get the same tool id, which is what links them.
 * Without a `call`, each falls back to the id its caller passed in.
 */
export function readToolStart(event: UnknownRecord, id: string, createdAt: number): ToolEvent {
  const input = event.args ?? {};
  const tool: Draft<StoreToolCall> = {
    id: nullableString(event.call) ?? id,
    name: nullableString(event.name) ?? "tool",
    input,
    arguments: input,
    result: null,
    state: "running",
    createdAt,
    completedAt: null,
    description: nullableString(event.description),
  };
  if (isGateTool(tool.name)) {
    const expiresAt = finiteNumberOrNull(event.expiresAt);
    // The truthiness test leaves `expiresAt` out when it is null and also when it is 0.
    tool.permission = { id: tool.id, status: "pending", ...(expiresAt ? { expiresAt } : {}) };
  }
  return { text: nullableString(event.title) ?? tool.description ?? tool.name, tool };
}

export function readToolEnd(event: UnknownRecord, id: string, createdAt: number): ToolEvent {
  const answer = recordOrNull(event.permissions);
  // The end reads no arguments from its event, so the input is an empty record, which `namesInput`
  // reports as no input.
  const input = {};
  const tool: Draft<StoreToolCall> = {
    id: nullableString(event.call) ?? id,
    name: nullableString(event.name) ?? "tool",
    input,
    arguments: input,
    result: event.result ?? null,
    state: endState(event, answer?.result === "denied"),
    createdAt,
    completedAt: createdAt,
  };
  // Without a permissions record the field stays absent, so an end that says nothing about
  // permissions differs from one with an empty answer.
  if (answer) tool.permission = readAnswer(tool.id, answer);
  return { text: tool.state === "error" ? "Tool failed" : "Tool completed", tool };
}

export function readAttachment(event: UnknownRecord, id: string, createdAt: number): ToolEvent {
  const name = nullableString(event.name) ?? "file";
  // `image` is false when the event has no image record; that one value decides both the file's
  // `image` field and the wording of the text.
  const image = isRecord(event.image) && {
    width: numberOr(event.image.width, 0),
    height: numberOr(event.image.height, 0),
    thumbhash: nullableString(event.image.thumbhash),
  };
  const file = {
    ref: nullableString(event.ref),
    url: nullableString(event.url),
    mimeType: nullableString(event.mimeType),
    name,
    size: numberOr(event.size, 0),
    ...(image ? { image } : {}),
  };
  const text = image ? `Attached image: ${name}` : `Attached file: ${name}`;
  // An attachment has no separate end event, so it is built as a finished call whose start and
  // completion times are equal.
  return {
    text,
    tool: {
      id,
      name: "file",
      input: file,
      arguments: file,
      result: null,
      state: "completed",
      createdAt,
      completedAt: createdAt,
      description: text,
    },
  };
}

/**
 * The order decides when signals overlap: a denied call is an "error" even if it was also stopped,
 * and a stopped call with `isError` true stays "stopped".
 */
function endState(event: UnknownRecord, denied: boolean): "stopped" | "error" | "completed" {
  if (denied) return "error";
  if (event.stopped === true) return "stopped";
  return event.isError === true || commandResultProvesFailure(event.result) ? "error" : "completed";
}

function readAnswer(id: string, answer: UnknownRecord): ToolPermission {
  const { allowedTools } = answer;
  return {
    id,
    status: nullableString(answer.result),
    mode: nullableString(answer.mode),
    ...(Array.isArray(allowedTools) ? { allowedTools: allowedTools.map(textForm) } : {}),
    decision: nullableString(answer.decision),
    reason: nullableString(answer.reason),
  };
}

/** `String` throws on a parsed object that has its own "toString" field. */
function textForm(value: unknown): string {
  // `typeof null` is "object", so null takes the JSON path too; a value without JSON text becomes
  // an empty string.
  return typeof value === "object" ? (stringifyJson(value) ?? "") : String(value);
}
