/** Keeps the answers that were given offline, in memory only, until the server has settled them. */
import { asArray } from "@zanvo/zoda/lib/records";
import { isOfflineFailure } from "../transport/failures";
import {
  type ActionableNotification,
  isTerminal,
  type NotificationActionCommand,
  type NotificationActionResult,
} from "./itemTypes";
import { assertSafeNotificationActionInvoke } from "./sanitizers";

export interface NotificationActionReplayQueue {
  /** Throws for an unsafe invocation. `reused` says that the same answer was already queued. */
  enqueue(invocation: unknown): NotificationActionCommand & { readonly reused: boolean };
  drop(notificationId: string): void;
  dropResolved(items?: readonly ActionableNotification[]): void;
  /** Sends one command at a time, in order, and rejects at the first send that rejects. */
  replay(
    send: (command: NotificationActionCommand) => Promise<NotificationActionResult>,
  ): Promise<NotificationActionResult[]>;
  list(): NotificationActionCommand[];
  clear(): void;
}

export function createNotificationActionReplayQueue(): NotificationActionReplayQueue {
  const queue = new Set<NotificationActionCommand>();

  function drop(notificationId: string): void {
    for (const command of queue)
      if (command.notificationId === notificationId) queue.delete(command);
  }

  return {
    enqueue(invocation) {
      const command = assertSafeNotificationActionInvoke(invocation);
      const key = command.idempotencyKey;
      const queued =
        key === "" ? undefined : [...queue].find(({ idempotencyKey }) => idempotencyKey === key);
      if (queued && !isSupersededBy(queued, command)) return { ...queued, reused: true };
      if (queued) queue.delete(queued);
      queue.add(command);
      return { ...command, reused: false };
    },
    drop,
    dropResolved(items = []) {
      for (const item of asArray(items)) if (isTerminal(item)) drop(item.id);
    },
    async replay(send) {
      const outcomes: NotificationActionResult[] = [];
      for (const command of [...queue]) {
        // The command may have been withdrawn while an earlier one was being sent.
        if (!queue.has(command)) continue;
        try {
          const outcome = await send({ ...command });
          if (isSettled(outcome)) queue.delete(command);
          outcomes.push(outcome);
        } catch (error) {
          // A command that the server always refuses must not block the ones behind it.
          if (!isOfflineFailure(error) && queue.delete(command)) queue.add(command);
          throw error;
        }
      }
      return outcomes;
    },
    list: () => [...queue].map((command) => ({ ...command })),
    clear: () => queue.clear(),
  };
}

/** The user answered again after the task changed; the server would refuse the queued version. */
function isSupersededBy(
  queued: NotificationActionCommand,
  command: NotificationActionCommand,
): boolean {
  if (queued.notificationId === null || queued.notificationId !== command.notificationId)
    return false;
  return (
    queued.choiceId === command.choiceId &&
    (queued.expectedVersion !== command.expectedVersion ||
      queued.commandToken !== command.commandToken)
  );
}

function isSettled({ ok, reason }: NotificationActionResult): boolean {
  return ok || reason === "replay" || reason === "already-resolved";
}
