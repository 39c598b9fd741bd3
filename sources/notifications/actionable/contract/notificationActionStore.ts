/** The reference store that delivers human tasks as notifications and answers them by command token. */
import {
  authorize,
  type HumanTask,
  type HumanTaskOutcome,
  type HumanTaskPrincipal,
  type HumanTaskStore,
  isIdempotencyKey,
  isStableIdentifier,
} from "@zanvo/zoda/workflow/humanTaskContract";
import { isPresent } from "@zanvo/zoda/workflow/jsonValues";
import { DEEP_LINK_REFUSED, isCommandToken, NotificationActionError } from "./constants";
import { isAllowlistedDeepLink } from "./deepLinks";
import {
  type HumanTaskNotification,
  type NotificationDelivery,
  newNotification,
  reconcile,
  withoutCommandTokens,
} from "./humanTaskNotification";

/**
 * What one command token stands for. The holder of a token sends no choice or task, so both must
 * be recorded here.
 */
export interface NotificationCommandBinding {
  readonly notificationId: string;
  readonly accountId: string;
  readonly taskId: string;
  readonly choiceId: string;
  readonly commandToken: string;
}

/**
 * The notification is filled in even when `ok` is false. `task` is null when the answer was
 * refused for its account, before the task store was asked.
 */
export interface HumanTaskNotificationResult {
  readonly ok: boolean;
  readonly reused: boolean;
  readonly reason: string;
  readonly notification: HumanTaskNotification;
  readonly task: HumanTask | null;
}

/**
 * The task store and the time come with each call, so this store keeps neither a clock nor tasks
 * of its own.
 */
interface Caller {
  readonly principal: HumanTaskPrincipal;
  readonly tasks: Pick<HumanTaskStore, "get" | "respond">;
  readonly now: number;
}

interface CommandCall extends Caller {
  readonly commandToken: string;
  readonly expectedVersion: number;
  readonly idempotencyKey: string;
}

/**
 * Only the type leaves the module, so other modules can name the store but must create it through
 * the factory below.
 */
export type { NotificationActionStore };

export function createInMemoryNotificationActionStore(
  initial: readonly HumanTaskNotification[] = [],
): NotificationActionStore {
  return new NotificationActionStore(initial);
}

/** Every notification that goes in or comes out is a copy. */
class NotificationActionStore {
  /**
   * Keyed by notification id. `add` and `follow` are the only writers, and both store a deep copy.
   */
  private readonly notifications = new Map<string, HumanTaskNotification>();
  /**
   * Keyed by command token. Only `add` changes this map, in step with the notifications.
   */
  private readonly bindings = new Map<string, NotificationCommandBinding>();

  /**
   * Going through `add` also binds the tokens of the initial notifications, so they can be
   * answered at once.
   */
  constructor(initial: readonly HumanTaskNotification[]) {
    for (const notification of initial) this.add(notification);
  }

  /** Oldest first. */
  snapshot(): HumanTaskNotification[] {
    // The sort works on a fresh array and leaves the map's order alone. Equal times are ordered by
    // id, which keeps the result stable between calls.
    return structuredClone([...this.notifications.values()]).sort(
      (a, b) => a.occurredAt - b.occurredAt || a.id.localeCompare(b.id),
    );
  }

  get(id: string): HumanTaskNotification | null {
    return structuredClone(this.notifications.get(id) ?? null);
  }

  /**
   * Looking a token up does not use it up.
   */
  bind(commandToken: string): NotificationCommandBinding | null {
    return structuredClone(this.bindings.get(commandToken) ?? null);
  }

  /** Idempotent by account, producing application and key. */
  deliver(delivery: NotificationDelivery): HumanTaskNotification {
    // The check comes before the search, so a malformed delivery is refused even if it repeats a
    // known one.
    assertDeliverable(delivery);
    const { task, producer, idempotencyKey } = delivery;
    // A repeat gets the notification as it is stored. The task, link and id of the second delivery
    // are ignored.
    const delivered = [...this.notifications.values()].find(
      (known) =>
        known.accountId === task.authorization.accountId &&
        known.sourceApplicationId === producer.applicationId &&
        known.idempotencyKey === idempotencyKey,
    );
    // New tokens are drawn only when nothing was found, so a repeated delivery leaves the tokens
    // already handed out valid.
    return structuredClone(delivered ?? this.add(newNotification(delivery)));
  }

  /**
   * Reading also writes: `currentView` brings each notification of the account up to date with its
   * task and stores it. Those the caller may not see are left out silently, where `render` throws.
   */
  list(caller: Caller & { readonly applicationId?: string | null }): HumanTaskNotification[] {
    const { principal, applicationId } = caller;
    return this.snapshot()
      .filter(({ accountId }) => accountId === principal.accountId)
      .filter(({ sourceApplicationId }) => !applicationId || sourceApplicationId === applicationId)
      .flatMap((notification) => this.currentView(notification, caller) ?? []);
  }

  render(caller: Caller & { readonly notificationId: string }): HumanTaskNotification {
    const notification = this.require(caller.notificationId);
    // The account is compared first, so a caller from another account causes no task lookup and no
    // update.
    if (notification.accountId !== caller.principal.accountId) {
      throw new NotificationActionError(
        "wrong-account",
        "Notification belongs to another account.",
      );
    }
    const view = this.currentView(notification, caller);
    if (!view)
      throw new NotificationActionError(
        "wrong-user",
        "Caller is not authorized to render this notification.",
      );
    return view;
  }

  /** Tokens stay bound after use: the task store recognises a repeat by its idempotency key. */
  respond({
    tasks,
    principal,
    commandToken,
    expectedVersion,
    idempotencyKey,
    now,
  }: CommandCall): HumanTaskNotificationResult {
    // A malformed token and an unknown one end in the same error.
    const binding = isCommandToken(commandToken) ? this.bindings.get(commandToken) : undefined;
    if (!binding)
      throw new NotificationActionError(
        "unknown_command",
        "Notification action command was not found.",
      );
    // Task and choice come from the binding, never from the caller, so a token can only answer the
    // choice it was issued for.
    const { notificationId, taskId, choiceId } = binding;
    const stored = this.require(notificationId);
    // This refusal is a result and not an exception. It carries the notification without tokens,
    // and the task store is not asked.
    if (stored.accountId !== principal.accountId) {
      const notification = withoutCommandTokens(stored);
      return { ok: false, reused: false, reason: "wrong-account", notification, task: null };
    }

    // Version and idempotency key are handed on unchecked; the task store decides about them.
    const human = tasks.respond({
      taskId,
      principal,
      choiceId,
      expectedVersion,
      idempotencyKey,
      now,
    });
    // The outcome is applied even if the answer was refused, so that the notification catches up
    // with the task that came back.
    const result = this.apply({ notificationId, human, now });
    // One leaked token must not earn its holder the tokens of the other choices.
    return mayAnswer(result.notification, principal)
      ? result
      : { ...result, notification: withoutCommandTokens(result.notification) };
  }

  /** Takes over the outcome of an answer that was given elsewhere. */
  apply({
    notificationId,
    human,
    now,
  }: {
    readonly notificationId: string;
    readonly human: HumanTaskOutcome;
    readonly now: number;
  }): HumanTaskNotificationResult {
    const { ok, reused, reason, task } = human;
    return {
      ok,
      reused,
      reason,
      notification: this.follow(this.require(notificationId), task, now),
      task,
    };
  }

  /**
   * The old tokens have to be unbound before the map entry is overwritten, because they are read
   * from that entry. The return value is the argument itself, not the stored copy, so `deliver`
   * clones it before handing it out.
   */
  private add(notification: HumanTaskNotification): HumanTaskNotification {
    const { id: notificationId, accountId, taskId } = notification;
    // The tokens of a replaced notification would answer a task that is no longer shown.
    for (const { commandToken } of this.notifications.get(notificationId)?.actions ?? []) {
      this.bindings.delete(commandToken);
    }
    for (const { commandToken, choiceId } of notification.actions) {
      // An action without a token is stored but gets no binding, as in a notification that was
      // redacted before.
      if (commandToken)
        this.bindings.set(commandToken, {
          notificationId,
          accountId,
          taskId,
          choiceId,
          commandToken,
        });
    }
    this.notifications.set(notificationId, structuredClone(notification));
    return notification;
  }

  /**
   * The result comes from `get` and is a copy, so callers may pass it on without exposing the
   * stored record.
   */
  private require(id: string): HumanTaskNotification {
    const notification = this.get(id);
    if (!notification)
      throw new NotificationActionError("notification_not_found", "Notification was not found.");
    return notification;
  }

  /**
   * The bindings need no update here, because `reconcile` changes neither the id nor the actions.
   */
  private follow(
    notification: HumanTaskNotification,
    task: HumanTask,
    now: number,
  ): HumanTaskNotification {
    const next = reconcile(notification, task, now);
    this.notifications.set(next.id, structuredClone(next));
    return next;
  }

  /** With tokens for whoever may answer, without for the producer, null for anyone else. */
  private currentView(
    stored: HumanTaskNotification,
    { principal, tasks, now }: Caller,
  ): HumanTaskNotification | null {
    // If the task is unknown, the stored notification is used as it is, and its expiry is not
    // evaluated either.
    const task = tasks.get(stored.taskId);
    const notification = task ? this.follow(stored, task, now) : stored;
    // The right to answer is tested before the producer's role, so an application that is both
    // gets the tokens.
    if (mayAnswer(notification, principal)) return notification;
    return principal.appId && principal.appId === notification.sourceApplicationId
      ? withoutCommandTokens(notification)
      : null;
  }
}

function mayAnswer(
  { authorization, assignment }: HumanTaskNotification,
  principal: HumanTaskPrincipal,
): boolean {
  // `authorize` returns null for consent; anything else is a reason for refusal.
  return authorize(authorization, assignment, principal) === null;
}

function assertDeliverable({ producer, idempotencyKey, deepLink }: NotificationDelivery): void {
  if (!isStableIdentifier(producer.applicationId) || !isStableIdentifier(producer.principalId)) {
    throw new NotificationActionError(
      "invalid_producer",
      "Producer application and principal must be stable identifiers.",
    );
  }
  if (!isIdempotencyKey(idempotencyKey)) {
    throw new NotificationActionError(
      "invalid_idempotency_key",
      "Notification idempotency key is required.",
    );
  }
  // The link is optional, so it is tested only when there is one.
  if (isPresent(deepLink) && !isAllowlistedDeepLink(deepLink)) {
    throw new NotificationActionError("invalid_deep_link", DEEP_LINK_REFUSED);
  }
}
