/** An account's background tasks. No work stands behind them: only requests and tests change them. */
import type { ControlEvent } from "../controlHub";
import { Refusal } from "../refusal";
import { newId } from "../sessions/routes";

/**
 * A state that is not listed here counts as finished, so a new unfinished state has to be added.
 */
const ACTIVE_STATES = ["queued", "running", "waiting_for_user", "cancelling"];

export interface TaskFields {
  readonly title: string;
  readonly state: string;
  readonly summary?: string | null;
  readonly parentTaskId?: string;
  readonly projectId?: string;
  readonly workspaceId?: string;
  readonly progressCurrent?: number;
  readonly progressTotal?: number;
  readonly progressUnit?: string;
}

export interface TaskRow extends TaskFields {
  readonly id: string;
  readonly kind: string;
  readonly canCancel: boolean;
  readonly canRetry: boolean;
  readonly createdAt: number;
  readonly updatedAt: number;
  readonly finishedAt: number | null;
  readonly producerVersion: number;
}

/**
 * Keeps the tasks in the order they were added; saving a task again does not move it. Every change
 * goes through `save` or `remove`, which alter the map first and publish afterwards.
 */
export class BackgroundTasks {
  private readonly tasks = new Map<string, TaskRow>();

  constructor(private readonly publish: (event: ControlEvent) => void) {}

  list(): TaskRow[] {
    return [...this.tasks.values()];
  }

  add(fields: TaskFields): TaskRow {
    const id = newId("task");
    return this.save({
      ...fields,
      id,
      kind: "machine.job",
      createdAt: Date.now(),
      producerVersion: 0,
    });
  }

  update(id: string, fields: Partial<TaskFields>): TaskRow {
    // `get` refuses an unknown id with a 404, so an update cannot create a task. The spread keeps
    // `id`, `kind` and `createdAt`, while `save` derives the remaining fields again.
    return this.save({ ...this.get(id), ...fields });
  }

  cancel(id: string): TaskRow {
    if (!this.get(id).canCancel) throw new Refusal(409, "task_not_cancellable");
    return this.update(id, { state: "cancelled" });
  }

  retry(id: string): TaskRow {
    if (!this.get(id).canRetry) throw new Refusal(409, "task_not_retryable");
    // The total stays: a task at 3 of 10 starts over at 0 of 10.
    return this.update(id, { state: "running", summary: null, progressCurrent: 0 });
  }

  remove(id: string): void {
    if (this.get(id).finishedAt === null) throw new Refusal(409, "task_still_active");
    this.tasks.delete(id);
    this.publish({ type: "task.removed", payload: { id } });
  }

  /** Returns the ids of the removed tasks. */
  removeFinished(): string[] {
    // The ids are collected before the first removal, and each removal publishes its own event.
    const ids = this.list()
      .filter(({ finishedAt }) => finishedAt !== null)
      .map(({ id }) => id);
    for (const id of ids) this.remove(id);
    return ids;
  }

  private get(id: string): TaskRow {
    const task = this.tasks.get(id);
    if (!task) throw new Refusal(404, "task_not_found");
    return task;
  }

  private save(
    task: Omit<TaskRow, "canCancel" | "canRetry" | "updatedAt" | "finishedAt">,
  ): TaskRow {
    const now = Date.now();
    const isActive = ACTIVE_STATES.includes(task.state);
    // The flags follow from the state alone: "failed" and "cancelled" can be retried, "succeeded"
    // can be neither cancelled nor retried. `add` passes version 0, so a task is first published
    // as version 1.
    const row = {
      ...task,
      canCancel: isActive,
      canRetry: !isActive && task.state !== "succeeded",
      updatedAt: now,
      finishedAt: isActive ? null : now,
      producerVersion: task.producerVersion + 1,
    };
    this.tasks.set(row.id, row);
    this.publish({ type: "task.upsert", payload: row });
    return row;
  }
}
