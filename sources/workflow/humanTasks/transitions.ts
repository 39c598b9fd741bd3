/** The changes that a human task can go through. Each returns a new record with its audit entries. */
import { HUMAN_TASK_RUN_STATE } from "./constants";
import type {
  HumanTask,
  HumanTaskAssignee,
  HumanTaskAuditEntry,
  HumanTaskParties,
  HumanTaskResult,
} from "./humanTask";

export function audited(
  task: HumanTask,
  at: number,
  kind: HumanTaskAuditEntry["kind"],
  detail?: string,
): HumanTask {
  const entry = { at, kind, taskId: task.id, version: task.version };
  return { ...task, audit: [...task.audit, detail === undefined ? entry : { ...entry, detail }] };
}

export function assigneeName({ userId, roleId, appId }: HumanTaskAssignee): string | undefined {
  return userId || roleId || appId || undefined;
}

function nextVersion(task: HumanTask, changes: Partial<HumanTask>): HumanTask {
  return { ...task, ...changes, version: task.version + 1 };
}

export function resolved(
  task: HumanTask,
  result: HumanTaskResult,
  idempotencyKey: string,
): HumanTask {
  const now = result.respondedAt;
  const next = nextVersion(task, {
    status: "resolved",
    result,
    idempotencyKey,
    resolvedAt: now,
    resumed: true,
    resumePort: "success",
    runState: "running",
    attemptState: "succeeded",
  });
  const recorded = audited(next, now, "human-task-resolved", result.choiceId);
  return audited(recorded, now, "human-task-resumed", "success");
}

export function expired(task: HumanTask, now: number): HumanTask {
  if (task.status === "expired" && task.resumed) return task;
  const route = task.timeoutRoute;
  const endsRun = route === "cancel";
  const next = nextVersion(task, {
    status: "expired",
    expiredAt: now,
    resumed: true,
    resumePort: route,
    runState: endsRun ? "cancelled" : "running",
    attemptState: endsRun ? "cancelled" : "timed-out",
  });
  return audited(audited(next, now, "human-task-expired", route), now, "human-task-resumed", route);
}

export function cancelled(task: HumanTask, now: number): HumanTask {
  const next = nextVersion(task, {
    status: "cancelled",
    cancelledAt: now,
    resumed: false,
    resumePort: "cancel",
    runState: "cancelled",
    attemptState: "cancelled",
  });
  return audited(next, now, "human-task-cancelled");
}

export function assigned(task: HumanTask, assignee: HumanTaskAssignee, now: number): HumanTask {
  const next = nextVersion(task, { assignment: { ...assignee, assignedAt: now } });
  return audited(next, now, "human-task-assigned", assigneeName(assignee));
}

export function reminded(task: HumanTask, channel: string, now: number): HumanTask {
  return audited(
    { ...task, reminderCount: task.reminderCount + 1 },
    now,
    "human-task-reminder",
    channel,
  );
}

export function escalated(task: HumanTask, parties: HumanTaskParties, now: number): HumanTask {
  const joined = (list: keyof HumanTaskParties) => [
    ...new Set([...task.authorization[list], ...parties[list]]),
  ];
  const authorization = {
    accountId: task.authorization.accountId,
    userIds: joined("userIds"),
    roleIds: joined("roleIds"),
    appIds: joined("appIds"),
  };
  return audited(
    nextVersion(task, { authorization, escalated: true }),
    now,
    "human-task-escalated",
  );
}

export function recovered(task: HumanTask, now: number): HumanTask {
  const waiting: HumanTask = {
    ...task,
    runState: HUMAN_TASK_RUN_STATE,
    attemptState: HUMAN_TASK_RUN_STATE,
  };
  return audited(waiting, now, "human-task-recovered", "restart");
}
