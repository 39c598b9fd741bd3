/** The stored record of a human task and the small forms derived from it. */
import type { SchemaNode } from "../configuration/subset";
import {
  HUMAN_TASK_EVENT_TYPE,
  type HUMAN_TASK_KINDS,
  type HUMAN_TASK_REMINDER_CHANNELS,
  type HUMAN_TASK_STATUSES,
  type HUMAN_TASK_TIMEOUT_ROUTES,
} from "./constants";

export type HumanTaskKind = (typeof HUMAN_TASK_KINDS)[number];
export type HumanTaskStatus = (typeof HUMAN_TASK_STATUSES)[number];
export type HumanTaskTimeoutRoute = (typeof HUMAN_TASK_TIMEOUT_ROUTES)[number];

export interface HumanTaskChoice {
  readonly id: string;
  readonly label: string;
  readonly valueKind: string;
  /** The fixed value; null when the choice has none. */
  readonly value: unknown;
  readonly enumValues: readonly string[] | null;
  /** Present only on a choice whose value the person types. */
  readonly inputSchema?: SchemaNode;
}

/**
 * The three lists are alternatives, and a list the node leaves out is stored as an empty array.
 */
export interface HumanTaskParties {
  readonly userIds: readonly string[];
  readonly roleIds: readonly string[];
  readonly appIds: readonly string[];
}

export interface HumanTaskAuthorization extends HumanTaskParties {
  readonly accountId: string;
}

/**
 * A null field names nobody of that sort. The store's assign fills in null for each field its
 * caller omits.
 */
export interface HumanTaskAssignee {
  readonly userId: string | null;
  readonly roleId: string | null;
  readonly appId: string | null;
}

export interface HumanTaskAssignment extends HumanTaskAssignee {
  readonly assignedAt: number;
}

export interface HumanTaskReminders {
  /**
   * Counted from the task's creation, not from the previous reminder: with 1000, the second
   * reminder is due 2000 ms after creation.
   */
  readonly intervalMs: number;
  readonly maxCount: number;
  readonly channel: (typeof HUMAN_TASK_REMINDER_CHANNELS)[number];
}

/** Who else may answer once `afterMs` have passed. */
export interface HumanTaskEscalation extends HumanTaskParties {
  /**
   * Also counted from creation.
   */
  readonly afterMs: number;
}

export interface HumanTaskResult {
  readonly choiceId: string;
  readonly valueKind: string;
  readonly value: unknown;
  readonly responderUserId: string | null;
  readonly responderAppId: string | null;
  readonly respondedAt: number;
}

/**
 * One change can leave two entries with the same version: an accepted answer logs both resolved
 * and resumed. Reminders and recovery are logged without raising the version.
 */
export interface HumanTaskAuditEntry {
  readonly at: number;
  readonly kind: `human-task-${"created" | "assigned" | "resolved" | "resumed" | "expired" | "cancelled" | "reminder" | "escalated" | "recovered"}`;
  readonly taskId: string;
  /** The task's version after the change. */
  readonly version: number;
  readonly detail?: string;
}

export interface HumanTask {
  readonly id: string;
  readonly instanceId: string;
  readonly runId: string;
  readonly attemptId: string;
  readonly nodeId: string;
  readonly taskKind: HumanTaskKind;
  readonly prompt: string;
  readonly choices: readonly HumanTaskChoice[];
  readonly resultSchemaJson: string | null;
  readonly authorization: HumanTaskAuthorization;
  readonly assignment: HumanTaskAssignment | null;
  readonly status: HumanTaskStatus;
  /**
   * This and attemptState depend on the route when a task expires. On no-response the run is
   * running and the attempt timed-out; on cancel both are cancelled, while status still says
   * expired.
   */
  readonly runState: "awaiting-human-input" | "running" | "cancelled";
  readonly attemptState: "awaiting-human-input" | "succeeded" | "timed-out" | "cancelled";
  /** Raised by every change of status, assignment or authorization. */
  readonly version: number;
  readonly resumeToken: string;
  readonly timeoutRoute: HumanTaskTimeoutRoute;
  /**
   * Null means that the task never falls due. Otherwise the deadline is inclusive: at exactly this
   * time the task is due.
   */
  readonly expiresAt: number | null;
  readonly result: HumanTaskResult | null;
  /** The key of the accepted answer. */
  readonly idempotencyKey: string | null;
  /**
   * True after an accepted answer or an expiry. Cancelling an expired task sets it back to false.
   */
  readonly resumed: boolean;
  readonly resumePort: "success" | HumanTaskTimeoutRoute | null;
  /**
   * A literal type, as on the next field, so code that builds a task with the opposite value does
   * not compile.
   */
  readonly deviceIndependent: true;
  readonly consumesConcurrencySlot: false;
  readonly createdAt: number;
  readonly resolvedAt: number | null;
  readonly expiredAt: number | null;
  readonly cancelledAt: number | null;
  /**
   * The store looks for an equal key before it saves a new task, which makes creation idempotent.
   */
  readonly createKey: string;
  readonly reminders: HumanTaskReminders | null;
  readonly escalation: HumanTaskEscalation | null;
  readonly reminderCount: number;
  readonly escalated: boolean;
  readonly audit: readonly HumanTaskAuditEntry[];
}

/**
 * The task kind is not part of it: an approval and a choice at node ask of run wrun_1 both give
 * wrun_1:ask.
 */
export function humanTaskResumeToken(runId: string, nodeId: string): string {
  return `${runId}:${nodeId}`;
}

/**
 * With the kind included, one node of a run can hold an approval and a choice side by side, as
 * wrun_1:ask:approval and wrun_1:ask:choice.
 */
export function humanTaskCreateKey({
  runId,
  nodeId,
  taskKind,
}: Pick<HumanTask, "runId" | "nodeId" | "taskKind">): string {
  return `${runId}:${nodeId}:${taskKind}`;
}

/**
 * The W/ marks a weak HTTP validator, and the quotes belong to the value. The tag moves only with
 * the version, so a counted reminder leaves it as it was.
 */
export function humanTaskETag(taskId: string, version: number): string {
  return `W/"human-task:${taskId}:${version}"`;
}

export type HumanTaskEvent = ReturnType<typeof safeHumanTaskEvent>;

/** Carries nothing of the question, the answer or who may give it. */
export function safeHumanTaskEvent(task: HumanTask, occurredAt: number, accountId: string) {
  // The fields are picked one by one instead of spreading the task, so a field added to HumanTask
  // stays out of events until it is listed here.
  return {
    type: HUMAN_TASK_EVENT_TYPE,
    subjectKind: "human-task",
    subjectId: task.id,
    accountId,
    occurredAt,
    runId: task.runId,
    attemptId: task.attemptId,
    nodeId: task.nodeId,
    taskKind: task.taskKind,
    status: task.status,
    version: task.version,
    runState: task.runState,
    resumed: task.resumed,
    resumePort: task.resumePort,
  } as const;
}
