/** A server notification as the client holds it, and the records of answering one. */
import type { NotificationState } from "../contract/constants";

export const DEFAULT_APPLICATION_ID = "app.zanvo-code";

export const NOTIFICATION_SEVERITIES = ["info", "success", "warning", "error"] as const;
export type NotificationSeverity = (typeof NOTIFICATION_SEVERITIES)[number];

/** A responder may answer. The producer, which raised the notification, sees no command tokens. */
export type NotificationVisibility = "responder" | "producer";

export interface ActionableNotificationAction {
  readonly id: string;
  readonly label: string;
  readonly kind: string;
  readonly choiceId: string;
  /** Empty in the producer's view. */
  readonly commandToken: string;
  readonly valueKind: string;
  readonly destructive?: true;
}

export interface ActionableNotification {
  readonly id: string;
  readonly title: string;
  readonly severity: NotificationSeverity;
  readonly sourceApplicationId: string;
  readonly state: NotificationState;
  readonly groupKey: string;
  /** Always allowlisted. */
  readonly deepLink: string | null;
  readonly occurredAt: number;
  readonly readAt?: number;
  readonly visibility: NotificationVisibility;
  readonly actions: readonly ActionableNotificationAction[];
  /** The consumer that listed it. */
  readonly consumerId?: string;
  readonly accountId?: string;
  readonly body?: string;
  readonly category?: string;
  readonly sourcePrincipalId?: string;
  readonly sourceLabel?: string;
  readonly correlationId?: string;
  readonly resourceKind?: string;
  readonly resourceId?: string;
  readonly idempotencyKey?: string;
  readonly expiresAt?: number;
  readonly taskVersion?: number;
  readonly resolvedChoiceId?: string | null;
  /** Made from the in-app history; the server does not know it. */
  readonly localOnly?: true;
}

/** An invocation that has passed the safety check. Only its first three fields are sent. */
export interface NotificationActionCommand {
  readonly commandToken: string;
  readonly expectedVersion: number;
  readonly idempotencyKey: string;
  readonly notificationId: string | null;
  readonly choiceId: string | null;
}

export interface NotificationActionResult {
  readonly ok: boolean;
  /** The outcome was recorded before, under the same idempotency key. */
  readonly reused: boolean;
  readonly reason: string;
  readonly notification?: ActionableNotification;
  /** Kept for replay because the server could not be reached. */
  readonly queued?: true;
}

export function refusedAction(reason: string): NotificationActionResult {
  return { ok: false, reused: false, reason };
}

export function isTerminal({ state }: Pick<ActionableNotification, "state">): boolean {
  return state === "resolved" || state === "expired" || state === "dismissed";
}
