/** The reference store of human tasks. It reads no clock: every operation is given the time. */
import { acceptAnswerValue, repeatsAnswer } from "./answerValue";
import { authorize, type HumanTaskPrincipal } from "./authorization";
import { HUMAN_TASK_PAUSE_ADMISSION_ACTION, isIdempotencyKey } from "./constants";
import { HumanTaskError } from "./diagnostics";
import type { HumanTask, HumanTaskAssignee } from "./humanTask";
import { type HumanTaskCreation, newTask } from "./newTask";
import {
  assigned,
  cancelled,
  escalated,
  expired,
  recovered,
  reminded,
  resolved,
} from "./transitions";

export interface HumanTaskOutcome {
  readonly ok: boolean;
  /** The operation found its work already done. */
  readonly reused: boolean;
  /**
   * Can be true on a refusal: an answer that comes too late is refused, but the run has resumed on
   * its timeout route.
   */
  readonly resumed: boolean;
  readonly reason: string;
  readonly task: HumanTask;
}

interface TaskAtTime {
  readonly taskId: string;
  readonly now: number;
}

export interface HumanTaskResponse extends TaskAtTime {
  readonly principal: HumanTaskPrincipal;
  readonly choiceId: string;
  readonly expectedVersion: number;
  readonly idempotencyKey: string;
  /** Typed input. An absent value differs from null. */
  readonly value?: unknown;
}

/**
 * Only the type is exported, so other modules cannot call the constructor and must use the factory
 * below.
 */
export type { HumanTaskStore };

export function createInMemoryHumanTaskStore(
  initialTasks: readonly HumanTask[] = [],
): HumanTaskStore {
  return new HumanTaskStore(initialTasks);
}

/** Every task that goes in or comes out is a copy. */
class HumanTaskStore {
  private readonly tasks = new Map<string, HumanTask>();
  /**
   * Held apart from the tasks, so a snapshot does not carry pauses; a store built from one starts
   * with none.
   */
  private readonly pausedInstances = new Set<string>();

  constructor(initialTasks: readonly HumanTask[]) {
    for (const task of initialTasks) this.tasks.set(task.id, cloneTask(task));
  }

  /** Oldest first. */
  snapshot(): HumanTask[] {
    // Ids break ties between equal creation times, which keeps the order stable.
    return [...this.tasks.values()]
      .map(cloneTask)
      .sort((a, b) => a.createdAt - b.createdAt || a.id.localeCompare(b.id));
  }

  get(taskId: string): HumanTask | null {
    const task = this.tasks.get(taskId);
    return task ? cloneTask(task) : null;
  }

  /** The newest task of that run and node. */
  identity(runId: string, nodeId: string): HumanTask | null {
    const tasks = this.snapshot().filter((task) => task.runId === runId && task.nodeId === nodeId);
    // The last entry gives the newest creation time, and find takes the first task with that time.
    // With a at 0 and b and c at 5, the result is b. With no match, find gives undefined and the
    // result is null.
    return tasks.find((task) => task.createdAt === tasks.at(-1)?.createdAt) ?? null;
  }

  /** Idempotent by run, node and task kind. */
  create(creation: HumanTaskCreation): HumanTask {
    // Built first because the lookup needs its create key. An invalid node therefore throws even
    // when the task already exists.
    const task = newTask(creation);
    // The existing task is returned in its present state, even if it has been resolved or
    // cancelled since.
    const existing = [...this.tasks.values()].find(({ createKey }) => createKey === task.createKey);
    if (existing) return cloneTask(existing);
    if (this.tasks.has(task.id)) {
      throw new HumanTaskError("duplicate_human_task_id", "Another human task has this id.");
    }
    return this.save(task);
  }

  /** A paused instance accepts no answers, and its tasks do not expire by `expireDue` or `recover`. */
  setPaused(instanceId: string, paused: boolean): void {
    if (paused) this.pausedInstances.add(instanceId);
    else this.pausedInstances.delete(instanceId);
  }

  respond(response: HumanTaskResponse): HumanTaskOutcome {
    const { principal, choiceId, idempotencyKey, now } = response;
    const task = this.require(response.taskId);
    if (!isIdempotencyKey(idempotencyKey)) return refused(task, "invalid_idempotency_key");
    // Must precede the version check: a repeat carries the version of its first attempt, which the
    // accepted answer has already raised.
    if (task.status === "resolved") return respondAgain(task, response);
    if (task.status === "cancelled") return refused(task, "cancelled");
    // Checked before the pause, so a late answer expires the task even in a paused instance. A
    // task that has already expired passes through expired again, which must leave its version
    // alone.
    if (task.status === "expired" || isDue(task, now))
      return refused(this.save(expired(task, now)), "expired");
    if (this.isPaused(task)) return refused(task, HUMAN_TASK_PAUSE_ADMISSION_ACTION);

    const unauthorized = authorize(task.authorization, task.assignment, principal);
    if (unauthorized) return refused(task, unauthorized);
    // Guards against answering a task that has changed since it was read, for instance by an
    // assignment or escalation. Reminders do not raise the version and so do not interfere.
    if (response.expectedVersion !== task.version) return refused(task, "stale-version");
    const choice = task.choices.find(({ id }) => id === choiceId);
    if (!choice) return refused(task, "unknown_choice");
    // Gives either a refusal or the value to store; the in test tells the two apart for the
    // compiler as well.
    const answer = acceptAnswerValue(choice, response.value);
    if ("refusal" in answer) return refused(task, answer.refusal);

    const result = {
      choiceId,
      valueKind: choice.valueKind,
      value: answer.value,
      responderUserId: principal.userId ?? null,
      responderAppId: principal.appId ?? null,
      respondedAt: now,
    };
    // The key is saved with the result, because respondAgain compares later responses with it.
    return done(this.save(resolved(task, result, idempotencyKey)), "resolved");
  }

  expireDue({ taskId, now }: TaskAtTime): HumanTaskOutcome {
    const task = this.require(taskId);
    // Tested before the pause, so a repeated sweep gets the same reply in a paused instance. An
    // expired task that is not marked resumed goes on to the checks below.
    if (task.status === "expired" && task.resumed) return alreadyDone(task, "already-expired");
    if (task.status === "resolved" || task.status === "cancelled")
      return refused(task, task.status);
    if (this.isPaused(task)) return refused(task, HUMAN_TASK_PAUSE_ADMISSION_ACTION);
    if (!isDue(task, now)) return refused(task, "not-due");
    return done(this.save(expired(task, now)), "expired");
  }

  cancel({ taskId, now }: TaskAtTime): HumanTask {
    const task = this.require(taskId);
    if (task.status === "resolved") {
      throw new HumanTaskError("already_resolved", "A resolved human task cannot be cancelled.");
    }
    // Cancelling twice changes nothing the second time. Pending and expired tasks can both be
    // cancelled.
    return task.status === "cancelled" ? task : this.save(cancelled(task, now));
  }

  assign({
    taskId,
    assignment,
    now,
  }: TaskAtTime & { readonly assignment: Partial<HumanTaskAssignee> }): HumanTask {
    const task = this.require(taskId);
    if (task.status !== "pending") {
      throw new HumanTaskError("already_resolved", "Only pending human tasks can be assigned.");
    }
    const { userId = null, roleId = null, appId = null } = assignment;
    const { accountId } = task.authorization;
    // The assignee is checked as if it were answering. The account is taken from the task, and
    // null stands in for the present assignment, which would otherwise rule out handing the task
    // to someone else.
    const candidate = { accountId, userId, roleIds: roleId ? [roleId] : [], appId };
    const unauthorized = authorize(task.authorization, null, candidate);
    if (unauthorized) {
      throw new HumanTaskError(
        unauthorized,
        "Assignment must target an authorized user, role, or app.",
      );
    }
    return this.save(assigned(task, { userId, roleId, appId }, now));
  }

  /** Counts at most one reminder. The caller that sees the count rise delivers it. */
  remind({ taskId, now }: TaskAtTime): HumanTask | null {
    // Uses get and not require, so an unknown id gives null here and in escalate instead of an
    // error.
    const task = this.get(taskId);
    if (task?.status !== "pending" || !task.reminders) return null;
    const { intervalMs, maxCount, channel } = task.reminders;
    // Reckoned from creation, so a late call does not shift the later ones. With an interval of
    // 1000 and one reminder counted, the next is due at 2000; if it is counted only at 5000, the
    // one after is due at 3000 and so counts on the next call, if maxCount allows.
    const dueAt = task.createdAt + (task.reminderCount + 1) * intervalMs;
    return task.reminderCount >= maxCount || now < dueAt
      ? task
      : this.save(reminded(task, channel, now));
  }

  escalate({ taskId, now }: TaskAtTime): HumanTask | null {
    const task = this.get(taskId);
    if (task?.status !== "pending" || !task.escalation) return null;
    // An unchanged task is returned when it is too early or already done; a caller can tell by the
    // version, which rises only on the real escalation.
    if (task.escalated || now < task.createdAt + task.escalation.afterMs) return task;
    return this.save(escalated(task, task.escalation, now));
  }

  /** After a restart of the engine: expires what fell due and returns the tasks that were pending. */
  recover({ now }: { readonly now: number }): HumanTask[] {
    // Tasks that expire here are part of the result too. A due task in a paused instance is marked
    // as recovered instead and stays pending.
    return [...this.tasks.values()]
      .filter((task) => task.status === "pending")
      .map((task) =>
        this.save(
          isDue(task, now) && !this.isPaused(task) ? expired(task, now) : recovered(task, now),
        ),
      );
  }

  /**
   * Returns a copy, so the methods above may hand it to their callers without cloning it again.
   */
  private require(taskId: string): HumanTask {
    const task = this.get(taskId);
    if (!task) throw new HumanTaskError("human_task_not_found", "Human task was not found.");
    return task;
  }

  private save(task: HumanTask): HumanTask {
    // The given object becomes the stored one, and the caller gets a clone that is not linked to
    // it.
    this.tasks.set(task.id, task);
    return cloneTask(task);
  }

  private isPaused(task: HumanTask): boolean {
    return this.pausedInstances.has(task.instanceId);
  }
}

/** Input schemas and the unchecked values beside them are shared: they may be arbitrarily deep. */
function cloneTask(task: HumanTask): HumanTask {
  // The choices are emptied first so that structuredClone does not walk their schemas. The spread
  // below then copies each choice one level deep and keeps its inputSchema by reference. An
  // accepted value in result is still cloned in full.
  return {
    ...structuredClone({ ...task, choices: [] }),
    choices: task.choices.map((choice) => ({
      ...choice,
      enumValues: choice.enumValues && [...choice.enumValues],
    })),
  };
}

/**
 * The deadline itself counts as due: with expiresAt 100, 99 is too early and 100 is not.
 */
function isDue({ expiresAt }: HumanTask, now: number): boolean {
  return expiresAt !== null && expiresAt <= now;
}

function respondAgain(
  task: HumanTask,
  { idempotencyKey, choiceId, value }: HumanTaskResponse,
): HumanTaskOutcome {
  // The key comes first: with a different key the answer is not compared at all.
  if (idempotencyKey !== task.idempotencyKey) return refused(task, "replay");
  return repeatsAnswer(task, choiceId, value)
    ? alreadyDone(task, "already-resolved")
    : refused(task, "idempotency_key_reused");
}

function refused(task: HumanTask, reason: string): HumanTaskOutcome {
  return { ok: false, reused: false, resumed: task.resumed, reason, task };
}

/**
 * Fits only a task whose run has moved on, by an accepted answer or an expiry, since resumed is
 * fixed to true.
 */
function done(task: HumanTask, reason: string): HumanTaskOutcome {
  return { ok: true, reused: false, resumed: true, reason, task };
}

function alreadyDone(task: HumanTask, reason: string): HumanTaskOutcome {
  return { ...done(task, reason), reused: true };
}
