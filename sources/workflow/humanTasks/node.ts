/** Normalises a graph node into what a human task is built from. */
import {
  asRecord,
  isOneOf,
  nullableString,
  recordOrNull,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { isInteger, isIntegerBetween } from "../jsonValues";
import { resolveChoices } from "./choices";
import {
  DEFAULT_HUMAN_TASK_TIMEOUT_ROUTE,
  type HUMAN_TASK_NODE_KINDS,
  HUMAN_TASK_TIMEOUT_ROUTES,
  MAX_HUMAN_TASK_EXPIRATION_MS,
} from "./constants";
import { HumanTaskError } from "./diagnostics";
import type { HumanTaskChoice, HumanTaskKind, HumanTaskTimeoutRoute } from "./humanTask";

export interface NormalizedHumanTaskNode {
  readonly kind: (typeof HUMAN_TASK_NODE_KINDS)[number];
  readonly taskKind: HumanTaskKind;
  readonly prompt: string;
  readonly choices: readonly HumanTaskChoice[];
  readonly timeoutRoute: HumanTaskTimeoutRoute;
  readonly timeoutMs: number | null;
  readonly expiresAt: number | null;
  readonly authorized: UnknownRecord | null;
  readonly assignment: UnknownRecord | null;
  readonly resultSchema: UnknownRecord | null;
  readonly reminders: UnknownRecord | null;
  readonly escalation: UnknownRecord | null;
}

export const TIMEOUT_OUT_OF_RANGE = `timeoutMs must be between 1 and ${MAX_HUMAN_TASK_EXPIRATION_MS}.`;

export function taskKindFromNode(nodeKind: unknown): HumanTaskKind {
  return nodeKind === "human-choice" ? "choice" : "approval";
}

/** Throws only for bad choices; any other bad field gets its default. */
export function normalizeHumanTaskNode(value: unknown): NormalizedHumanTaskNode {
  const node = asRecord(value);
  const taskKind = taskKindFromNode(node.kind);
  const routes = [node.timeoutRoute, asRecord(node.onTimeout).port];
  return {
    kind: `human-${taskKind}`,
    taskKind,
    prompt: nullableString(node.prompt) ?? "",
    choices: resolveChoices(node.choices, taskKind),
    timeoutRoute:
      routes.find((route) => isOneOf(HUMAN_TASK_TIMEOUT_ROUTES, route)) ??
      DEFAULT_HUMAN_TASK_TIMEOUT_ROUTE,
    timeoutMs: isInteger(node.timeoutMs) ? node.timeoutMs : null,
    expiresAt: isInteger(node.expiresAt) ? node.expiresAt : null,
    authorized: recordOrNull(node.authorized),
    assignment: recordOrNull(node.assignment),
    resultSchema: recordOrNull(node.resultSchema),
    reminders: recordOrNull(node.reminders),
    escalation: recordOrNull(node.escalation),
  };
}

/** Null for a task that never expires. */
export function resolveHumanTaskExpiresAt(
  { expiresAt, timeoutMs }: { readonly expiresAt?: unknown; readonly timeoutMs?: unknown },
  now: number,
): number | null {
  const invalid = (message: string) => new HumanTaskError("invalid_human_task_expiration", message);
  if (isInteger(expiresAt)) {
    if (expiresAt < now) throw invalid("expiresAt cannot be in the past.");
    if (expiresAt - now > MAX_HUMAN_TASK_EXPIRATION_MS) {
      throw invalid(`Expiration cannot exceed ${MAX_HUMAN_TASK_EXPIRATION_MS} ms.`);
    }
    return expiresAt;
  }
  if (!isInteger(timeoutMs)) return null;
  if (!isIntegerBetween(timeoutMs, 1, MAX_HUMAN_TASK_EXPIRATION_MS))
    throw invalid(TIMEOUT_OUT_OF_RANGE);
  return now + timeoutMs;
}
