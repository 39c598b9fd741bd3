/*
 * Fixes the closed value lists, limits and literal names used for human tasks, and checks the
 * format of two kinds of string. The lists are declared as const, so union types can be derived
 * from them and a new entry widens those types too.
 */
import { ID_PREFIXES } from "../contract/records";

export const HUMAN_TASK_NODE_KINDS = ["human-approval", "human-choice"] as const;
export const HUMAN_TASK_KINDS = ["approval", "choice"] as const;
export const HUMAN_TASK_STATUSES = ["pending", "resolved", "expired", "cancelled"] as const;
export const HUMAN_TASK_VALUE_KINDS = [
  "string",
  "number",
  "integer",
  "boolean",
  "enum",
  "object",
  "array",
] as const;
export const FORBIDDEN_HUMAN_TASK_VALUE_KINDS = [
  "secret-handle",
  "provider-account",
  "resource",
] as const;
/** The port on which the run resumes when its task expires. */
export const HUMAN_TASK_TIMEOUT_ROUTES = ["timeout", "no-response", "cancel"] as const;
export const HUMAN_TASK_REMINDER_CHANNELS = ["none", "notification"] as const;
/** Fields that would tie a task to one connection or device. */
export const FORBIDDEN_HUMAN_TASK_DEVICE_FIELDS = [
  "connectionId",
  "deviceId",
  "socketId",
  "clientConnection",
  "sessionConnection",
] as const;
export const APPROVAL_CHOICE_IDS = ["approve", "reject"] as const;
export const APPROVAL_CHOICE_COUNT = 2;

export const HUMAN_TASK_EVENT_TYPE = "zanvo.workflow.vnext.human-task.updated";
export const HUMAN_TASK_ID_PREFIX = ID_PREFIXES["human-task"];
export const HUMAN_TASK_RUN_STATE = "awaiting-human-input";
export const HUMAN_TASK_PAUSE_ADMISSION_ACTION = "delay-admission";
export const DEFAULT_HUMAN_TASK_TIMEOUT_ROUTE = "timeout";
export const DEFAULT_HUMAN_TASK_REMINDER_CHANNEL = "none";

/**
 * 30 days come to 2,592,000,000 ms, more than the 2,147,483,647 that a setTimeout delay can hold.
 */
export const MAX_HUMAN_TASK_EXPIRATION_MS = 30 * 24 * 60 * 60 * 1000;
export const MAX_HUMAN_TASK_CHOICES = 16;
export const MAX_HUMAN_TASK_PROMPT_LENGTH = 4000;
export const MAX_HUMAN_TASK_INPUT_BYTES = 16_384;

/**
 * Takes 1 to 200 characters, the first a letter or digit. Without the m flag, $ matches only at
 * the very end, so a trailing line break fails.
 */
export function isStableIdentifier(value: unknown): value is string {
  return typeof value === "string" && /^[A-Za-z0-9][\w.:-]{0,199}$/.test(value);
}

/**
 * Unlike an identifier, a key may begin with punctuation: -a1 passes here and fails above.
 */
export function isIdempotencyKey(value: unknown): value is string {
  return typeof value === "string" && /^[\w.:-]{1,200}$/.test(value);
}
