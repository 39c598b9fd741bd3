/** Keeps callback URLs, scripts, credentials and device authority out of items and invocations. */
import {
  asArray,
  asRecord,
  isOneOf,
  isRecord,
  nullableString,
  type UnknownRecord,
} from "@zanvo/zoda/lib/records";
import { isContainer, isInteger, isPresent } from "@zanvo/zoda/workflow/jsonValues";
import {
  ACTION_KIND_REFUSED,
  DEEP_LINK_REFUSED,
  FORBIDDEN_NOTIFICATION_ACTION_FIELDS,
  HOST_KNOWN_ACTION_KIND,
  isCommandToken,
  NotificationActionError,
} from "../contract/constants";
import { isAllowlistedDeepLink } from "../contract/deepLinks";
import { presentFields } from "../contract/documentValidation";
import type {
  ActionableNotificationAction,
  NotificationActionCommand,
  NotificationVisibility,
} from "./itemTypes";

/**
 * An invocation that carries one of these is reported as device_bound_notification, because this
 * list is tested before the unsafe one.
 */
const AUTHORITY_FIELDS = ["deviceId", "connectionId", "socketId", "authorized"];
/**
 * Stripping an item uses the forbidden list without this extra "code", which counts for
 * invocations alone.
 */
const UNSAFE_INVOCATION_FIELDS = [...FORBIDDEN_NOTIFICATION_ACTION_FIELDS, "code"];

export type SanitizedNotification = UnknownRecord & {
  readonly visibility: NotificationVisibility;
  readonly actions: readonly ActionableNotificationAction[];
};

/** Shallow. A value that is not a record is returned as it is. */
export function stripForbiddenNotificationFields(value: unknown): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).filter(([name]) => !isOneOf(FORBIDDEN_NOTIFICATION_ACTION_FIELDS, name)),
  );
}

/**
 * Copies seven named fields, so whatever else the action carried is left behind. The id and
 * choiceId stand in for each other: { id: "approve" } gives id, label and choiceId "approve", the
 * host-known kind, valueKind "string" and an empty token.
 */
export function sanitizeNotificationAction(action: unknown): ActionableNotificationAction {
  const { id, label, kind, choiceId, valueKind, commandToken, destructive } = asRecord(action);
  return {
    id: firstText(id, choiceId),
    label: firstText(label, id),
    kind: firstText(kind, HOST_KNOWN_ACTION_KIND),
    choiceId: firstText(choiceId, id),
    valueKind: firstText(valueKind, "string"),
    commandToken: nullableString(commandToken) ?? "",
    ...(destructive ? { destructive: true } : {}),
  };
}

export function sanitizeNotificationForView(
  item: unknown,
  visibility: NotificationVisibility = "responder",
): SanitizedNotification {
  // Stripping reaches the top level only, so the actions are rebuilt one by one below.
  const stripped = asRecord(stripForbiddenNotificationFields(item));
  // A producer may see which actions exist, but their tokens are blanked because a token is what
  // answers the task.
  const actions = asArray(stripped.actions)
    .map(sanitizeNotificationAction)
    .map((action) => (visibility === "producer" ? { ...action, commandToken: "" } : action));
  // The spread comes first, so a visibility or actions value inside the item cannot override the
  // computed ones.
  return { ...stripped, visibility, actions };
}

export function redactNotificationActionTokens(item: unknown): SanitizedNotification {
  return sanitizeNotificationForView(item, "producer");
}

/** Every invocation passes this before it is sent or queued. */
export function assertSafeNotificationActionInvoke(invocation: unknown): NotificationActionCommand {
  if (!isRecord(invocation)) {
    throw new NotificationActionError(
      "unsafe_notification_action",
      "Notification action invoke must be an object.",
    );
  }
  if (presentFields(invocation, AUTHORITY_FIELDS).length > 0) {
    throw new NotificationActionError(
      "device_bound_notification",
      "Devices and client tickets cannot be action authority.",
    );
  }
  if (presentFields(invocation, UNSAFE_INVOCATION_FIELDS).length > 0) {
    throw new NotificationActionError(
      "unsafe_notification_action",
      "Producer callback URLs, scripts, credentials, and client authority cannot execute.",
    );
  }
  // The kind may be left out, but a kind that is present has to be the host-known one.
  if (isPresent(invocation.kind) && invocation.kind !== HOST_KNOWN_ACTION_KIND) {
    throw new NotificationActionError("unknown_notification_action", ACTION_KIND_REFUSED);
  }
  // With || an empty commandToken also falls back to token; ?? would keep the empty string.
  const commandToken = invocation.commandToken || invocation.token;
  if (!isCommandToken(commandToken)) {
    throw new NotificationActionError(
      "unknown_command",
      "Notification actions require an opaque host command token.",
    );
  }
  if (isPresent(invocation.deepLink) && !isAllowlistedDeepLink(invocation.deepLink)) {
    throw new NotificationActionError("invalid_deep_link", DEEP_LINK_REFUSED);
  }
  // Built from named fields, so extra input never reaches the queue or the server. A missing
  // expectedVersion becomes 1, and a missing idempotencyKey becomes "", which the replay queue
  // treats as no key and does not match against earlier answers.
  return {
    commandToken,
    expectedVersion: isInteger(invocation.expectedVersion) ? invocation.expectedVersion : 1,
    idempotencyKey: firstText(invocation.idempotencyKey),
    notificationId: nullableString(invocation.notificationId),
    choiceId: nullableString(invocation.choiceId),
  };
}

/** The first truthy scalar as text. Objects are skipped: converting one from outside can throw. */
function firstText(...values: readonly unknown[]): string {
  // Falsy values are passed over: (0, "a") gives "a", 7 gives "7", and no usable value gives "".
  return String(values.find((value) => value && !isContainer(value)) ?? "");
}
