/** Builds a pending human task from a graph node. */
import { encodeHex } from "@zanvo/zoda/lib/bytes";
import {
  asRecord,
  isFilledText,
  isOneOf,
  nullableString,
  stringifyJson,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { randomBytes } from "@zanvo/zoda/platform/crypto";
import { isInteger, isIntegerBetween, isPresent } from "../jsonValues";
import { readParties, requireAuthorization } from "./authorization";
import {
  DEFAULT_HUMAN_TASK_REMINDER_CHANNEL,
  FORBIDDEN_HUMAN_TASK_DEVICE_FIELDS,
  HUMAN_TASK_ID_PREFIX,
  HUMAN_TASK_NODE_KINDS,
  HUMAN_TASK_REMINDER_CHANNELS,
  HUMAN_TASK_RUN_STATE,
} from "./constants";
import { HumanTaskError } from "./diagnostics";
import {
  type HumanTask,
  type HumanTaskAssignment,
  type HumanTaskEscalation,
  type HumanTaskReminders,
  humanTaskCreateKey,
  humanTaskResumeToken,
} from "./humanTask";
import {
  type NormalizedHumanTaskNode,
  normalizeHumanTaskNode,
  resolveHumanTaskExpiresAt,
} from "./node";
import { looksLikeSecret } from "./secrets";
import { assigneeName, audited } from "./transitions";

export interface HumanTaskCreation
  extends Pick<HumanTask, "instanceId" | "runId" | "attemptId" | "nodeId"> {
  readonly node: unknown;
  readonly now: number;
  readonly id?: string | null;
}

export function newTask({
  id,
  instanceId,
  runId,
  attemptId,
  nodeId,
  now,
  ...creation
}: HumanTaskCreation): HumanTask {
  const node = acceptNode(asRecord(creation.node));
  const { taskKind } = node;
  const authorization = requireAuthorization(node);
  const expiresAt = resolveHumanTaskExpiresAt(node, now);
  const task: HumanTask = {
    id: isFilledText(id) ? id : HUMAN_TASK_ID_PREFIX + encodeHex(randomBytes(13)),
    instanceId,
    runId,
    attemptId,
    nodeId,
    taskKind,
    prompt: node.prompt,
    choices: node.choices,
    resultSchemaJson: node.resultSchema && serializeResultSchema(node.resultSchema),
    authorization,
    assignment: node.assignment && readAssignment(node.assignment, now),
    status: "pending",
    runState: HUMAN_TASK_RUN_STATE,
    attemptState: HUMAN_TASK_RUN_STATE,
    version: 1,
    resumeToken: humanTaskResumeToken(runId, nodeId),
    timeoutRoute: node.timeoutRoute,
    expiresAt,
    result: null,
    idempotencyKey: null,
    resumed: false,
    resumePort: null,
    deviceIndependent: true,
    consumesConcurrencySlot: false,
    createdAt: now,
    resolvedAt: null,
    expiredAt: null,
    cancelledAt: null,
    createKey: humanTaskCreateKey({ runId, nodeId, taskKind }),
    reminders: node.reminders && readReminders(node.reminders),
    escalation: node.escalation && readEscalation(node.escalation),
    reminderCount: 0,
    escalated: false,
    audit: [],
  };
  const created = audited(task, now, "human-task-created", taskKind);
  return task.assignment
    ? audited(created, now, "human-task-assigned", assigneeName(task.assignment))
    : created;
}

function acceptNode(raw: UnknownRecord): NormalizedHumanTaskNode {
  if (isPresent(raw.kind) && !isOneOf(HUMAN_TASK_NODE_KINDS, raw.kind)) {
    throw new HumanTaskError(
      "unknown_node_kind",
      "Human-task nodes must be human-approval or human-choice.",
    );
  }
  const node = normalizeHumanTaskNode(raw);
  if (!isFilledText(node.prompt))
    throw new HumanTaskError("missing_prompt", "Human tasks require a prompt.");
  if (looksLikeSecret(node.prompt)) {
    throw new HumanTaskError("secret_in_human_task", "Human-task prompts cannot carry secrets.");
  }
  if (FORBIDDEN_HUMAN_TASK_DEVICE_FIELDS.some((field) => isPresent(raw[field]))) {
    throw new HumanTaskError(
      "device_bound_human_task",
      "Human tasks cannot bind to a connection or device.",
    );
  }
  return node;
}

function serializeResultSchema(schema: UnknownRecord): string {
  const text = stringifyJson(schema);
  if (text === undefined)
    throw new HumanTaskError("invalid_result_schema", "resultSchema must be serializable JSON.");
  return text;
}

function readAssignment(raw: UnknownRecord, assignedAt: number): HumanTaskAssignment | null {
  const assignee = {
    userId: nullableString(raw.userId),
    roleId: nullableString(raw.roleId),
    appId: nullableString(raw.appId),
  };
  return assigneeName(assignee) ? { ...assignee, assignedAt } : null;
}

function readReminders({
  intervalMs,
  maxCount,
  channel,
}: UnknownRecord): HumanTaskReminders | null {
  const count = isInteger(maxCount) ? maxCount : 1;
  if (!isIntegerBetween(intervalMs, 1) || count < 1) return null;
  return {
    intervalMs,
    maxCount: count,
    channel: isOneOf(HUMAN_TASK_REMINDER_CHANNELS, channel)
      ? channel
      : DEFAULT_HUMAN_TASK_REMINDER_CHANNEL,
  };
}

function readEscalation(raw: UnknownRecord): HumanTaskEscalation | null {
  return isIntegerBetween(raw.afterMs, 1) ? { afterMs: raw.afterMs, ...readParties(raw) } : null;
}
