import type {
  ActionableNotification,
  NotificationActionCommand,
  NotificationActionResult,
} from "../items/itemTypes";

export interface NotificationQuery {
  /** "all" unless given. */
  readonly scope?: "all" | "app";
  readonly applicationId?: string;
}

export interface NotificationSourceCoverage {
  readonly consumerId: string;
  readonly applicationId: string;
  readonly status: "ready" | "denied" | "error";
}

export interface ActionableNotificationTransport {
  list?(query: NotificationQuery): Promise<readonly ActionableNotification[]>;
  /** `ack` and `dismiss` resolve to the updated item if the server returns one. */
  ack?(notificationId: string): Promise<ActionableNotification | undefined>;
  dismiss?(notificationId: string): Promise<ActionableNotification | undefined>;
  respond?(command: NotificationActionCommand): Promise<NotificationActionResult>;
  /** Which sources responded to the last listing. */
  getListCoverage?(): readonly NotificationSourceCoverage[];
}
