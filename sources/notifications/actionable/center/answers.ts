/** Answers a notification's action, and replays the answers that were kept while offline. */
import { asRecord, nullableString } from "@zanvo/zoda/lib/records";
import {
  type ActionableNotification,
  type NotificationActionCommand,
  type NotificationActionResult,
  refusedAction,
} from "../items/itemTypes";
import { assertSafeNotificationActionInvoke } from "../items/sanitizers";
import { isOfflineFailure } from "../transport/failures";
import {
  captureTransport,
  center,
  normalized,
  publish,
  storedItem,
  storeItem,
} from "./centerState";
import { withTimeExpiry } from "./drawerItems";

/**
 * `commandFor` tests for these names with `in`, so an action that has one is refused even if the
 * value is undefined.
 */
const EXECUTABLE_FIELDS = ["callbackUrl", "url", "href", "script"];

/** `actionId` is an action's id or its choice id. Every refusal is a result, not a rejection. */
export async function invokeActionableNotificationAction(
  notificationId: string,
  actionId: string,
  options: { readonly idempotencyKey?: string } = {},
): Promise<NotificationActionResult> {
  const stored = storedItem(notificationId);
  if (!stored) return refusedAction("notification_not_found");
  const item = withTimeExpiry(stored, center.now());
  // Either a command or a refusal comes back; only the refusal has a `reason`.
  const command = commandFor(item, actionId, options.idempotencyKey);
  if ("reason" in command) return command;

  // Must precede the state checks. After a successful answer the item is resolved, and repeating
  // that answer would otherwise give "replay" instead of the recorded success.
  const settled = recordedAnswer(command);
  if (settled) return settled;
  if (item.state === "resolved") return refusedAction("replay");
  if (item.state === "expired") return refusedAction("expired");
  // Done before sending, so the earlier choice stays withdrawn even if this send fails.
  withdrawOtherChoices(item.id, command.choiceId);
  return sendOrQueue(command);
}

/** Rejects at the first send that fails; the remaining answers stay queued. */
export async function replayActionableNotificationActions(): Promise<NotificationActionResult[]> {
  const { transport, isCurrent } = captureTransport();
  const respond = transport?.respond?.bind(transport);
  if (!respond) return [];
  center.offline = false;
  try {
    return await center.replayQueue.replay(async (command) => {
      // Checked before each send and again after it. The transport can be replaced while a
      // response is pending, and a late outcome must not be written into the new center.
      if (!isCurrent()) return refusedAction("session_changed");
      const settled = recordedAnswer(command);
      if (settled) return settled;
      const outcome = await respond(command);
      return isCurrent() ? commitInvoke(command, outcome) : refusedAction("session_changed");
    });
  } finally {
    // Also runs when a send rejects, so that answers committed before the failure are published.
    if (isCurrent()) publish();
  }
}

function commandFor(
  item: ActionableNotification,
  actionId: string,
  idempotencyKey: string | undefined,
): NotificationActionCommand | NotificationActionResult {
  // Comes before the lookup, so someone who may not answer gets "wrong-user" even for an action
  // that does not exist.
  if (item.visibility !== "responder") return refusedAction("wrong-user");
  // Buttons pass their id, which may also be the choice id of an earlier action.
  const action =
    item.actions.find(({ id }) => id === actionId) ??
    item.actions.find(({ choiceId }) => choiceId === actionId);
  if (item.localOnly || !action) return refusedAction("unknown_command");
  if (EXECUTABLE_FIELDS.some((name) => name in action))
    return refusedAction("unsafe_notification_action");
  try {
    // For item "a" and choice "reject" the default key is ntact:a:reject. Because it is the same
    // on every attempt, a repeated answer can be recognized. An empty key is replaced by the
    // default too, and an item without a task version is sent as version 1.
    return assertSafeNotificationActionInvoke({
      commandToken: action.commandToken,
      kind: action.kind,
      choiceId: action.choiceId,
      expectedVersion: item.taskVersion ?? 1,
      idempotencyKey: idempotencyKey || `ntact:${item.id}:${action.choiceId}`,
      notificationId: item.id,
    });
  } catch (error) {
    return refusalFor(error);
  }
}

/** The user's latest choice counts: a replay must not approve what they have since rejected. */
function withdrawOtherChoices(notificationId: string, choiceId: string | null): void {
  const { replayQueue } = center;
  const isContradicted = replayQueue
    .list()
    .some((queued) => queued.notificationId === notificationId && queued.choiceId !== choiceId);
  // Drops by notification id. A queued answer with the same choice is no contradiction and does
  // not trigger this.
  if (isContradicted) replayQueue.drop(notificationId);
}

/**
 * Only a network failure puts an answer in the queue; other errors become refusals, which the user
 * has to retry. Without a `respond` method the answer is queued if the center is offline, as after
 * a failed listing.
 */
async function sendOrQueue(command: NotificationActionCommand): Promise<NotificationActionResult> {
  const { transport, isCurrent } = captureTransport();
  if (!transport?.respond) return center.offline ? queue(command) : refusedAction("unavailable");

  let outcome: NotificationActionResult;
  try {
    outcome = await transport.respond(command);
  } catch (error) {
    // Must come first: the lines below write to the shared center, which may belong to another
    // session by now.
    if (!isCurrent()) return refusedAction("session_changed");
    if (!isOfflineFailure(error)) return refusalFor(error);
    center.offline = true;
    const queued = queue(command);
    publish();
    return queued;
  }
  return isCurrent() ? commitInvoke(command, outcome) : refusedAction("session_changed");
}

function queue(command: NotificationActionCommand): NotificationActionResult {
  center.replayQueue.enqueue(command);
  return { ...refusedAction("offline"), queued: true };
}

/**
 * An error without a usable `zoda` string gives "unsafe_notification_action".
 */
function refusalFor(error: unknown): NotificationActionResult {
  return refusedAction(nullableString(asRecord(error).zoda) ?? "unsafe_notification_action");
}

function recordedAnswer({
  idempotencyKey,
}: NotificationActionCommand): NotificationActionResult | undefined {
  // The result is a copy, so the record itself never gets `reused`. A recorded success is reported
  // as "already-resolved", while a recorded refusal keeps its reason.
  const record = center.settledAnswers.get(idempotencyKey);
  return (
    record && { ...record, reused: true, reason: record.ok ? "already-resolved" : record.reason }
  );
}

/** Any refusal but "replay" is not recorded, so the same answer can be sent again. */
function commitInvoke(
  command: NotificationActionCommand,
  outcome: NotificationActionResult,
): NotificationActionResult {
  const item = storedItem(command.notificationId);
  // The item may have disappeared while the answer was under way. The outcome is then passed on
  // without being recorded.
  if (!item) return outcome;
  const base = outcome.notification ? normalized(outcome.notification) : item;

  let result = outcome;
  if (outcome.ok || outcome.reason === "already-resolved")
    result = commitResolution(command, outcome, base);
  else if (outcome.reason === "replay") result = commitForeignAnswer(command, outcome, item, base);
  publish();
  return result;
}

function commitResolution(
  command: NotificationActionCommand,
  outcome: NotificationActionResult,
  base: ActionableNotification,
): NotificationActionResult {
  // A choice that the server reports takes precedence: if it says "reject" while this command said
  // "approve", "reject" is stored.
  const notification = normalized({
    ...base,
    state: "resolved",
    resolvedChoiceId: base.resolvedChoiceId ?? command.choiceId,
  });
  // "already-resolved" becomes a success here, because the task has reached the state the user
  // asked for.
  const result = { ...outcome, ok: true, notification };
  storeItem(notification);
  center.settledAnswers.set(command.idempotencyKey, result);
  center.replayQueue.drop(notification.id);
  return result;
}

/** The task had already been answered under another key, for example on another device. */
function commitForeignAnswer(
  command: NotificationActionCommand,
  outcome: NotificationActionResult,
  item: ActionableNotification,
  base: ActionableNotification,
): NotificationActionResult {
  // Fields of `base` override those of the stored item. The state is set explicitly, since either
  // of the two may be the resolved one.
  if (base.state === "resolved" || item.state === "resolved")
    storeItem({ ...item, ...base, state: "resolved" });
  // A server copy that says "unread" must not undo local progress: if the item is "read" here,
  // "read" is recorded.
  const notification = base.state === "unread" ? { ...base, state: item.state } : base;
  center.settledAnswers.set(command.idempotencyKey, { ...outcome, notification });
  return { ...outcome, notification: storedItem(item.id) };
}
