/** Chooses the sessions whose message queues the sidebar reads, and the queued messages it lists. */
import type { QueuedMessage } from "@zanvo/zoda/records/outgoingMessage";
import type { Session } from "@zanvo/zoda/records/session";
import { isQueueEligibleSession, isSessionTurnRunning } from "./liveQueueStates";
import type { QueueSourceCoverage } from "./liveQueueTypes";

export const QUEUED_SIDEBAR_TASK_CAP = 5;
export const QUEUED_SESSION_LOOKUP_CAP = 32;

/** By session id. */
export type QueuedMessages = ReadonlyMap<string, readonly QueuedMessage[]>;

export const EMPTY_QUEUED_MESSAGES: QueuedMessages = new Map();

export interface QueuedSidebarTask {
  readonly session: Session;
  readonly message: QueuedMessage;
}

export function queuedMessagesScopeKey(
  accountId?: string | null,
  serverUrl?: string | null,
): string {
  return JSON.stringify([accountId ?? null, serverUrl ?? null]);
}

/** Hides queues that were read for another scope. */
export function queuedMessagesForScope(
  state: { readonly scopeKey: string; readonly queues: QueuedMessages },
  scopeKey: string,
): QueuedMessages {
  return state.scopeKey === scopeKey ? state.queues : EMPTY_QUEUED_MESSAGES;
}

export function queuedSidebarCoverage(
  sessionIds: readonly string[],
  sessions: readonly Session[],
  complete: boolean,
): QueueSourceCoverage {
  const coversAccount =
    complete && sessions.filter(isQueueEligibleSession).every(({ id }) => sessionIds.includes(id));
  return coversAccount ? { kind: "account" } : { kind: "sessions", sessionIds: [...sessionIds] };
}

/** The running and most recent sessions. The ids are sorted, so that mere activity changes nothing. */
export function queuedSidebarSessionIds(sessions: readonly Session[]): string[] {
  const lastActivity = (session: Session): number => session.lastMessageAt ?? session.createdAt;
  return sessions
    .filter(isQueueEligibleSession)
    .sort(
      (left, right) =>
        Number(isSessionTurnRunning(right)) - Number(isSessionTurnRunning(left)) ||
        lastActivity(right) - lastActivity(left) ||
        left.id.localeCompare(right.id),
    )
    .slice(0, QUEUED_SESSION_LOOKUP_CAP)
    .map(({ id }) => id)
    .sort();
}

/**
 * Keeps each session's queue order and merges the sessions by the age of their next message.
 * One comparator cannot do both: after a reordering, position and age can contradict each other.
 */
export function deriveQueuedSidebarTasks(
  sessions: readonly Session[],
  queues: QueuedMessages,
): { readonly items: QueuedSidebarTask[]; readonly total: number } {
  const remaining = sessions
    .filter(isQueueEligibleSession)
    .map((session) =>
      [...(queues.get(session.id) ?? [])]
        .sort((left, right) => left.position - right.position || left.createdAt - right.createdAt)
        .map((message) => ({ session, message })),
    );
  const total = remaining.flat().length;
  const items: QueuedSidebarTask[] = [];
  while (items.length < QUEUED_SIDEBAR_TASK_CAP) {
    const [oldest] = remaining.flatMap((tasks) => tasks.slice(0, 1)).sort(byAge);
    if (!oldest) break;
    items.push(oldest);
    remaining.find(([next]) => next === oldest)?.shift();
  }
  return { items, total };
}

function byAge(left: QueuedSidebarTask, right: QueuedSidebarTask): number {
  return (
    left.message.createdAt - right.message.createdAt ||
    left.session.id.localeCompare(right.session.id)
  );
}
