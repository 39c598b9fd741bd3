/** Puts several consumers of one account and server behind one transport. */
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { asArray, isRecord } from "@zanvo/zoda/lib/records";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import { normalizeItem } from "../items/itemReader";
import {
  type ActionableNotification,
  type NotificationActionCommand,
  type NotificationActionResult,
  refusedAction,
} from "../items/itemTypes";
import { isSameScope, isValidScope } from "./accountScope";
import { isNotificationAccessDenied } from "./failures";
import { dedupeDeterministicRecords } from "./mergeListings";
import { createSuiteActionableNotificationTransport } from "./suiteTransport";
import type {
  ActionableNotificationTransport,
  NotificationQuery,
  NotificationSourceCoverage,
} from "./transportTypes";

/** Needs a transport of its own, or a fetch function with which it is reached over HTTP. */
export interface ScopedConsumerRegistration extends RequestIdentity {
  readonly id?: string;
  readonly applicationId: string;
  readonly authorizedFetch?: FetchFunction;
  readonly transport?: ActionableNotificationTransport;
}

export interface ScopedNotificationConsumer extends RequestIdentity {
  readonly id: string;
  readonly applicationId: string;
  readonly transport: ActionableNotificationTransport;
}

export interface ScopedTransportOptions extends RequestIdentity {
  /** Called after a consumer was registered or unregistered. */
  readonly onChanged?: () => void;
}

/**
 * Where a token leads: the consumer that listed it, and the notification and version the answer
 * must match.
 */
interface NotificationCommandRoute {
  readonly consumer: ScopedNotificationConsumer;
  readonly notificationId: string;
  readonly expectedVersion: number;
}

/**
 * An entry with status "error" can still hold items, namely those remembered from an earlier
 * listing.
 */
interface ConsumerListing {
  readonly consumer: ScopedNotificationConsumer;
  readonly status: NotificationSourceCoverage["status"];
  readonly items: readonly ActionableNotification[];
}

/**
 * Exported as a type only, so other modules have to use the factory, which checks the scope first.
 */
export type { ScopedActionableNotificationTransport };

export function createScopedActionableNotificationTransport(
  options: ScopedTransportOptions,
): ScopedActionableNotificationTransport {
  if (!isValidScope(options)) {
    throw new Error(
      "A scoped notification transport requires an explicit account and HTTP server scope.",
    );
  }
  return new ScopedActionableNotificationTransport(options);
}

/** A route counts only while its consumer is registered; each listing replaces all routes. */
class ScopedActionableNotificationTransport implements ActionableNotificationTransport {
  readonly accountId: string;
  readonly serverUrl: string;
  private readonly onChanged: (() => void) | undefined;
  private readonly consumers = new Map<string, ScopedNotificationConsumer>();
  /**
   * Keyed by the consumer object and not its id, so a replacement under the same id does not
   * inherit its predecessor's items, and entries of unregistered consumers can be collected.
   */
  private readonly lastListings = new WeakMap<
    ScopedNotificationConsumer,
    { readonly queryKey: string; readonly items: readonly ActionableNotification[] }
  >();
  private readonly notificationRoutes = new Map<string, ScopedNotificationConsumer>();
  private readonly commandRoutes = new Map<string, NotificationCommandRoute>();
  private coverage: readonly NotificationSourceCoverage[] = [];
  /**
   * Numbers the listings, so that one overtaken by a newer call can recognise it.
   */
  private listingCount = 0;
  private disposed = false;

  constructor({ accountId, serverUrl, onChanged }: ScopedTransportOptions) {
    this.accountId = accountId;
    this.serverUrl = serverUrl;
    this.onChanged = onChanged;
  }

  /** Replaces a consumer with the same id. Returns the function that unregisters this one. */
  registerConsumer(registration: ScopedConsumerRegistration): () => void {
    const { applicationId, accountId, serverUrl, authorizedFetch } = registration;
    const isReachable = registration.transport || authorizedFetch;
    // A refused registration still returns a function, so the caller can unregister without
    // checking.
    if (this.disposed || !isSameScope(this, registration) || !isReachable) return () => {};

    // Without an id the application id is used, so two such registrations of one application
    // replace each other. The random id is reached only when both are empty.
    const id = registration.id || applicationId || `consumer_${Date.now()}_${Math.random()}`;
    const transport =
      registration.transport ??
      createSuiteActionableNotificationTransport({
        baseUrl: serverUrl,
        fetchImpl: authorizedFetch,
        consumerId: id,
      });
    const consumer = { id, applicationId, accountId, serverUrl, transport };
    this.consumers.set(id, consumer);
    this.onChanged?.();
    return () => {
      // After a replacement the map holds another object under this id, and the old function must
      // not remove it.
      if (!this.isLive(consumer)) return;
      this.consumers.delete(id);
      this.onChanged?.();
    };
  }

  /** Never rejects: a consumer's failure becomes its entry in the coverage. */
  async list(query: NotificationQuery = {}): Promise<ActionableNotification[]> {
    const number = ++this.listingCount;
    const isLatest = () => number === this.listingCount;
    // Consumers are asked in parallel. Because listConsumer turns a failure into a status, one
    // failing consumer does not discard the others' items.
    const outcomes = await Promise.all(
      [...this.consumers.values()].map((consumer) => this.listConsumer(consumer, query, isLatest)),
    );
    // An overtaken listing returns nothing and leaves coverage and routes to the newer one.
    if (!isLatest()) return [];

    // A consumer may have been unregistered or replaced while its request was running; its items
    // would have nobody to answer them.
    const listings = outcomes.filter(({ consumer }) => this.isLive(consumer));
    const items = dedupeDeterministicRecords(listings.flatMap((listing) => listing.items));
    this.coverage = listings.map(({ consumer, status }) => ({
      consumerId: consumer.id,
      applicationId: consumer.applicationId,
      status,
    }));
    // Takes the deduplicated items, so tokens of a copy that lost get no route.
    this.rebuildRoutes(listings, items);
    return items;
  }

  getListCoverage(): readonly NotificationSourceCoverage[] {
    return this.coverage;
  }

  /** Sends only the token and task version of the latest listing. */
  async respond(command: NotificationActionCommand): Promise<NotificationActionResult> {
    if (this.disposed) return refusedAction("unavailable");
    // Tokens are known only from the latest listing, so a command kept from before needs a fresh
    // listing that contains its token.
    const route = this.commandRoutes.get(command.commandToken);
    if (!route || !this.isLive(route.consumer)) return refusedAction("unknown_command");
    // The notification id is optional, but one that is given has to belong to the token.
    if (command.notificationId && command.notificationId !== route.notificationId)
      return refusedAction("unknown_command");
    // Refused here without a request, since the listing already shows another version.
    if (command.expectedVersion !== route.expectedVersion) return refusedAction("stale_version");

    const { consumer } = route;
    if (!consumer.transport.respond) return refusedAction("unavailable");
    const result = await consumer.transport.respond(command);
    // The consumer may have gone during the request. The server may have accepted the answer by
    // then, but its result no longer belongs to a registered consumer.
    if (!this.isLive(consumer)) return refusedAction("session_changed");
    return result.notification
      ? { ...result, notification: stamped(result.notification, consumer) }
      : result;
  }

  ack(notificationId: string): Promise<ActionableNotification | undefined> {
    return this.forward("ack", notificationId);
  }

  dismiss(notificationId: string): Promise<ActionableNotification | undefined> {
    return this.forward("dismiss", notificationId);
  }

  getActiveConsumers(): ScopedNotificationConsumer[] {
    return [...this.consumers.values()];
  }

  getConsumerForNotification(notificationId: string): string | undefined {
    const consumer = this.notificationRoutes.get(notificationId);
    return consumer && this.isLive(consumer) ? consumer.id : undefined;
  }

  getConsumerForCommandToken(commandToken: string): string | undefined {
    const consumer = this.commandRoutes.get(commandToken)?.consumer;
    return consumer && this.isLive(consumer) ? consumer.id : undefined;
  }

  /**
   * Emptying the consumers makes every isLive check fail, so replies still under way are dropped,
   * and the flag turns away later registrations. onChanged is not called.
   */
  dispose(): void {
    this.disposed = true;
    this.consumers.clear();
    this.coverage = [];
    this.rebuildRoutes([], []);
  }

  /**
   * Compares the object itself, since a replacement can carry the same id.
   */
  private isLive(consumer: ScopedNotificationConsumer): boolean {
    return this.consumers.get(consumer.id) === consumer;
  }

  /** After a passing failure a consumer still contributes what it last listed for the same query. */
  private async listConsumer(
    consumer: ScopedNotificationConsumer,
    query: NotificationQuery,
    isLatest: () => boolean,
  ): Promise<ConsumerListing> {
    // Remembered items are reused only for an equal key: scope "app" with application "x" gives
    // "app:x", and other scopes give "all". Without it, a failed query for one application could
    // show another's items.
    const queryKey = query.scope === "app" ? `app:${query.applicationId ?? ""}` : "all";
    try {
      const listed = asArray(await consumer.transport.list?.(query));
      // Another application's transport hands over its records unchecked.
      const items = listed
        .map((item) => stamped(normalizeItem(item, consumer.applicationId), consumer))
        .filter(({ id }) => id !== "");
      // A slow, overtaken request must not overwrite what a newer one has stored.
      if (isLatest()) this.lastListings.set(consumer, { queryKey, items });
      return { consumer, status: "ready", items };
    } catch (error) {
      if (isNotificationAccessDenied(error)) {
        // Access was withdrawn, so the remembered items go too; otherwise a later network failure
        // would bring them back.
        if (isLatest()) this.lastListings.delete(consumer);
        return { consumer, status: "denied", items: [] };
      }
      const last = this.lastListings.get(consumer);
      return { consumer, status: "error", items: last?.queryKey === queryKey ? last.items : [] };
    }
  }

  private rebuildRoutes(
    listings: readonly ConsumerListing[],
    items: readonly ActionableNotification[],
  ): void {
    this.notificationRoutes.clear();
    this.commandRoutes.clear();
    // Items carried over from a failed listing stay visible but get no route, so answering one
    // gives "unknown_command" until its consumer lists successfully again.
    const ready = listings
      .filter(({ status }) => status === "ready")
      .map(({ consumer }) => consumer);
    for (const item of items) {
      const consumer = ready.find(({ id }) => id === item.consumerId);
      if (!consumer) continue;
      this.notificationRoutes.set(item.id, consumer);
      // A missing task version counts as 1, the same default that the invocation check uses for
      // expectedVersion.
      const route = { consumer, notificationId: item.id, expectedVersion: item.taskVersion ?? 1 };
      for (const { commandToken } of item.actions) {
        // Blank tokens, as in producer views, are skipped; they would all share one entry under
        // "".
        if (commandToken) this.commandRoutes.set(commandToken, route);
      }
    }
  }

  private async forward(
    operation: "ack" | "dismiss",
    notificationId: string,
  ): Promise<ActionableNotification | undefined> {
    const consumer = this.notificationRoutes.get(notificationId);
    // Without a live route nothing is sent, and the caller gets undefined, just as for a transport
    // that lacks the operation.
    if (!consumer || !this.isLive(consumer)) return undefined;
    const item = await consumer.transport[operation]?.(notificationId);
    // Checked again because the consumer can be unregistered during the await.
    if (!this.isLive(consumer)) return undefined;
    return isRecord(item) ? stamped(item, consumer) : item;
  }
}

function stamped(
  item: ActionableNotification,
  consumer: ScopedNotificationConsumer,
): ActionableNotification {
  // The stamp comes last, so it overrides any consumerId in the record; rebuildRoutes relies on it
  // to find the consumer.
  return { ...item, consumerId: consumer.id };
}
