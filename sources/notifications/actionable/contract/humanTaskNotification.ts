/** The server-side record that binds a notification to one human task. */
import { encodeHex } from "@zanvo/zoda/lib/bytes";
import { isFilledText, isRecord } from "@zanvo/zoda/lib/records";
import { randomBytes } from "@zanvo/zoda/platform/crypto";
import type {
  HumanTask,
  HumanTaskAssignee,
  HumanTaskAssignment,
  HumanTaskAuthorization,
} from "@zanvo/zoda/workflow/humanTaskContract";
import { readParties } from "@zanvo/zoda/workflow/humanTasks/authorization";
import { isInteger } from "@zanvo/zoda/workflow/jsonValues";
import type { ActionableNotificationAction } from "../items/itemTypes";
import {
  HOST_KNOWN_ACTION_KIND,
  NOTIFICATION_COMMAND_PREFIX,
  NOTIFICATION_ID_PREFIX,
  NOTIFICATION_RESOURCE_KIND,
  type NotificationState,
} from "./constants";

/**
 * Six bytes are enough to tell notifications apart; the id is a name and gives no right to answer.
 */
const ID_BYTES = 6;
/**
 * The token is the only thing by which the store finds a choice to answer, so it gets 24 random
 * bytes, four times as many as the id.
 */
const COMMAND_TOKEN_BYTES = 24;

/**
 * Records are never changed in place. Each change of the task yields a new object from
 * `reconcile`, and the store swaps it in under the same id.
 */
export interface HumanTaskNotification {
  readonly id: string;
  readonly accountId: string;
  readonly sourceApplicationId: string;
  readonly sourcePrincipalId: string;
  readonly resourceKind: typeof NOTIFICATION_RESOURCE_KIND;
  readonly resourceId: string;
  readonly state: NotificationState;
  readonly correlationId: string;
  readonly deepLink: string | null;
  /**
   * Unique only together with `accountId` and `sourceApplicationId`; the store compares all three
   * to recognise a repeated delivery.
   */
  readonly idempotencyKey: string;
  /** As of the delivery; a later assignment does not change it. */
  readonly recipient: HumanTaskAssignee | null;
  readonly expiresAt: number | null;
  readonly taskId: string;
  /**
   * The task's version at the last `reconcile`, not at the delivery.
   */
  readonly taskVersion: number;
  readonly actions: readonly ActionableNotificationAction[];
  readonly resolvedChoiceId: string | null;
  readonly resolvedAt: number | null;
  readonly occurredAt: number;
  readonly deviceIndependent: true;
  readonly authorization: HumanTaskAuthorization;
  readonly assignment: HumanTaskAssignment | null;
}

export interface NotificationDelivery {
  readonly task: HumanTask;
  readonly producer: { readonly applicationId: string; readonly principalId: string };
  readonly idempotencyKey: string;
  readonly now: number;
  readonly deepLink?: string | null;
  readonly id?: string | null;
}

/**
 * The record starts as unread and then goes through `reconcile`, so a task that was settled before
 * its delivery does not show up as open.
 */
export function newNotification({
  task,
  producer,
  idempotencyKey,
  now,
  deepLink = null,
  id,
}: NotificationDelivery): HumanTaskNotification {
  // A missing or blank `id` is replaced by a random one. The null `assignment` is only a
  // placeholder that `reconcile` overwrites, while the null `expiresAt` stays if the task has no
  // integer expiry.
  const notification: HumanTaskNotification = {
    id: isFilledText(id) ? id : NOTIFICATION_ID_PREFIX + encodeHex(randomBytes(ID_BYTES)),
    accountId: task.authorization.accountId,
    sourceApplicationId: producer.applicationId,
    sourcePrincipalId: producer.principalId,
    resourceKind: NOTIFICATION_RESOURCE_KIND,
    resourceId: task.id,
    state: "unread",
    correlationId: task.runId,
    deepLink,
    idempotencyKey,
    recipient: recipientOf(task),
    expiresAt: null,
    taskId: task.id,
    taskVersion: task.version,
    actions: issueActions(task),
    resolvedChoiceId: task.result?.choiceId ?? null,
    resolvedAt: task.resolvedAt ?? null,
    occurredAt: now,
    deviceIndependent: true,
    authorization: authorizationOf(task),
    assignment: null,
  };
  return reconcile(notification, task, now);
}

/** The notification with the task's current version, audience and outcome. */
export function reconcile(
  notification: HumanTaskNotification,
  task: HumanTask,
  now: number,
): HumanTaskNotification {
  // A task without an assignment clears the one that the notification held before.
  const { version: taskVersion, assignment = null } = task;
  const authorization = authorizationOf(task);
  // An expiry that is no integer counts as not given, and the one already recorded is kept.
  const expiresAt = isInteger(task.expiresAt) ? task.expiresAt : notification.expiresAt;
  // Id, recipient, state and actions are carried over. The command tokens must stay the same here,
  // because the store does not bind them again after this call.
  const next = { ...notification, taskVersion, expiresAt, assignment, authorization };
  switch (task.status) {
    case "resolved":
      // A task that names no choice keeps the recorded one, and `now` stands in for a missing time
      // of resolution.
      return {
        ...next,
        state: "resolved",
        resolvedChoiceId: task.result?.choiceId ?? next.resolvedChoiceId,
        resolvedAt: task.resolvedAt ?? now,
      };
    case "expired":
      return { ...next, state: "expired" };
    case "cancelled":
      return { ...next, state: "dismissed" };
    case "pending":
      // The limit itself is already too late: with `expiresAt` 1000 the notification is expired at
      // `now` 1000 but not at 999. This also settles a task whose own status still says pending.
      // Without an expiry the present state stays.
      return expiresAt !== null && expiresAt <= now ? { ...next, state: "expired" } : next;
    default:
      // A newer server may know further states.
      return next;
  }
}

/**
 * The actions remain, so the choices can still be shown, but none of them can be answered. The
 * deep copy keeps the result from sharing nested objects with the argument.
 */
export function withoutCommandTokens(notification: HumanTaskNotification): HumanTaskNotification {
  const actions = notification.actions.map((action) => ({ ...action, commandToken: "" }));
  return structuredClone({ ...notification, actions });
}

/**
 * A choice with typed input cannot be answered by one press, so it gets no action. Neither does a
 * broken one: tasks reach this record from the server unchecked.
 */
function issueActions(task: HumanTask): ActionableNotificationAction[] {
  // A value that is no list counts as no choices, and the notification is then delivered without
  // actions.
  const choices: HumanTask["choices"] = Array.isArray(task.choices) ? task.choices : [];
  return choices
    .filter((choice) => isRecord(choice) && !choice.inputSchema)
    .map(({ id, label, valueKind }) => ({
      id,
      label,
      kind: HOST_KNOWN_ACTION_KIND,
      commandToken: NOTIFICATION_COMMAND_PREFIX + encodeHex(randomBytes(COMMAND_TOKEN_BYTES)),
      choiceId: id,
      valueKind,
    }));
}

/** The server leaves out the lists that name nobody. */
function authorizationOf({ authorization }: HumanTask): HumanTaskAuthorization {
  // `recipientOf` takes the first entry of each list in this result, so it must read them from
  // here and not from the raw task.
  return { accountId: authorization.accountId, ...readParties({ ...authorization }) };
}

/**
 * An assignment decides alone. Without one, the first entry of each authorised list is taken:
 * users "u1" and "u2", role "r" and no apps give user "u1", role "r" and a null app.
 */
function recipientOf(task: HumanTask): HumanTaskAssignee | null {
  const { assignment } = task;
  if (assignment) {
    const { userId = null, roleId = null, appId = null } = assignment;
    return { userId, roleId, appId };
  }
  const { userIds, roleIds, appIds } = authorizationOf(task);
  const [userId = null] = userIds;
  const [roleId = null] = roleIds;
  const [appId = null] = appIds;
  // If nobody is named, the recipient as a whole is null, not an object of three nulls.
  return (userId ?? roleId ?? appId) === null ? null : { userId, roleId, appId };
}
