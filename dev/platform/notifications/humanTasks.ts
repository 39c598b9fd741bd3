/** One account's human tasks and their notifications, kept in the client's two reference stores. */
import {
  createInMemoryHumanTaskStore,
  createInMemoryNotificationActionStore,
  type HumanTaskNotification,
} from "@zanvo/zoda/notifications/actionable/notificationActionContract";
import type { HumanTask } from "@zanvo/zoda/workflow/humanTaskContract";
import { Refusal } from "../refusal";
import { newId } from "../sessions/routes";

/**
 * Both ids are needed later: `reassign` changes the task and delivers again under the same
 * notification id.
 */
export interface RaisedTask {
  readonly taskId: string;
  readonly notificationId: string;
}

export interface ActionCommand {
  readonly commandToken: string;
  readonly expectedVersion: number;
  readonly idempotencyKey: string;
}

/**
 * `raise` and `reassign` give tasks to this user id and `caller` acts under it, so the three must
 * agree.
 */
const OWNER = "owner";
const PRODUCER = { applicationId: "app.zanvo-workflow-runtime", principalId: "local-engine" };

export class HumanTasks {
  private readonly tasks = createInMemoryHumanTaskStore();
  private readonly notifications = createInMemoryNotificationActionStore();
  /** What the user did with a notification; the reference store only follows the task. */
  private readonly marks = new Map<string, "read" | "dismissed">();

  constructor(
    private readonly accountId: string,
    private readonly publish: (eventType: string) => void,
  ) {}

  /** Asks the account's owner. `node` is a graph node: by default an approval. */
  raise(node: { readonly prompt: string; readonly [field: string]: unknown }): RaisedTask {
    // `node` is spread after the default `authorized`, so a node that brings its own `authorized`
    // replaces the owner's.
    const task = this.tasks.create({
      instanceId: newId("winst"),
      runId: newId("wrun"),
      attemptId: newId("wattempt"),
      nodeId: "question",
      node: { authorized: { accountId: this.accountId, userIds: [OWNER] }, ...node },
      now: Date.now(),
    });
    return { taskId: task.id, notificationId: this.deliver(task).id };
  }

  /** Assigns the task to the owner anew: its version rises and its tokens are replaced. */
  reassign({ taskId, notificationId }: RaisedTask): void {
    const task = this.tasks.assign({ taskId, assignment: { userId: OWNER }, now: Date.now() });
    this.deliver(task, notificationId);
  }

  task({ taskId }: RaisedTask): HumanTask | null {
    return this.tasks.get(taskId);
  }

  list(): object[] {
    return this.notifications
      .list(this.caller())
      .map((notification) => this.toEnvelope(notification));
  }

  mark(notificationId: string, mark: "read" | "dismissed"): object {
    // Refusing an unknown id first keeps `marks` limited to notifications that the store has held.
    if (!this.notifications.get(notificationId)) throw new Refusal(404, "notification_not_found");
    // A dismissal is final: "read" after "dismissed" changes nothing, while "dismissed" after
    // "read" replaces it. The event goes out in both cases.
    if (this.marks.get(notificationId) !== "dismissed") this.marks.set(notificationId, mark);
    this.publish("suite.notification.state");
    return this.toEnvelope(this.notifications.render({ ...this.caller(), notificationId }));
  }

  respond(command: ActionCommand): object {
    // An unknown token yields a result without a notification, because there is none to put in an
    // envelope.
    if (!this.notifications.bind(command.commandToken))
      return { ok: false, reused: false, reason: "unknown_command" };
    // `caller()` is spread last, so the principal, task store and time come from here and not from
    // the command.
    const { ok, reused, reason, notification } = this.notifications.respond({
      ...command,
      ...this.caller(),
    });
    // A repeated command that the store reports as reused changes nothing, so clients get no
    // second event.
    if (ok && !reused) this.publish("suite.notification.state");
    return { ok, reused, reason, notification: this.toEnvelope(notification) };
  }

  /**
   * Without `id` this is a first delivery, as in `raise`; `reassign` passes the existing id.
   */
  private deliver(task: HumanTask, id?: string): HumanTaskNotification {
    // The version is part of the key, so a reassigned task counts as a new delivery: version 2 of
    // task `a` gives `human-task:a:2`, distinct from `human-task:a:1`.
    const idempotencyKey = `human-task:${task.id}:${task.version}`;
    const notification = this.notifications.deliver({
      task,
      producer: PRODUCER,
      idempotencyKey,
      id,
      now: Date.now(),
    });
    // Published after the store has the notification, so a client that lists on this event finds
    // it.
    this.publish("suite.notification");
    return notification;
  }

  /**
   * Built anew for each call so that `now` is current.
   */
  private caller() {
    return {
      principal: { accountId: this.accountId, userId: OWNER },
      tasks: this.tasks,
      now: Date.now(),
    };
  }

  private toEnvelope(notification: HumanTaskNotification): object {
    const { id, state, taskId } = notification;
    // "dismissed" hides whatever state the store reports, but "read" replaces only "unread". A
    // notification marked read thus still shows any later state that its task brings about.
    const mark = this.marks.get(id);
    return {
      id,
      state: mark === "dismissed" || (mark && state === "unread") ? mark : state,
      accountId: notification.accountId,
      sourceApplicationId: notification.sourceApplicationId,
      body: this.tasks.get(taskId)?.prompt,
      severity: "warning",
      correlationId: notification.correlationId,
      resourceKind: "human-task",
      resourceId: taskId,
      expiresAt: notification.expiresAt,
      occurredAt: notification.occurredAt,
      idempotencyKey: notification.idempotencyKey,
      taskVersion: notification.taskVersion,
      resolvedChoiceId: notification.resolvedChoiceId,
      actions: notification.actions,
    };
  }
}
