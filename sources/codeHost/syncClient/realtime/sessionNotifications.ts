import { dropOldest } from "@zanvo/zoda/lib/collections";
import { nullableString, type UnknownRecord } from "@zanvo/zoda/lib/records";
import { normalizeSseNotification } from "@zanvo/zoda/projection/messages/notificationRecords";
import type { StoreMessagesProjection } from "@zanvo/zoda/projection/messages/storeMessages";
import { readTranscript } from "@zanvo/zoda/projection/turns/readTranscript";
import type { Session } from "@zanvo/zoda/records/session";
import {
  awaitedRequestId,
  type SessionNotification,
} from "@zanvo/zoda/records/sessionNotification";
import { deriveSessionActivityStatus } from "@zanvo/zoda/sessionMarks/sessionActivity";
import type { SyncClientCore } from "../clientCore";

const MAX_ACCOUNT_NOTIFICATION_KEYS = 500;
const ACCOUNT = "account";
const TURN_ENDS = ["session.completed", "session.failed"];

/** Hands each notification to the host's sinks once, whether a transcript or an event brought it. */
export class SessionNotifications {
  private readonly deliveredSessionNotifications = new NotificationKeys();
  private readonly dismissedSessionNotifications = new NotificationKeys();
  /** The row up to which each session's notifications are history, though no event told of them. */
  private readonly historyEnds = new Map<string, number>();

  constructor(private readonly core: SyncClientCore) {}

  /**
   * Call it whenever the server shows a session's newest row. All is history in a session at rest, and
   * in all sessions when the account is opened.
   */
  noteNewestRow(session: Session, seq: number, isOpening: boolean): void {
    const { historyEnds } = this;
    if (isOpening || isAtRest(session)) historyEnds.set(session.id, seq);
    else if (!historyEnds.has(session.id)) {
      historyEnds.set(session.id, session.copiedHistoryFence ?? 0);
    }
  }

  /** For rows whose notifications have been passed on. A read that began earlier can end later. */
  noteRead(sessionId: string, seq: number): void {
    this.historyEnds.set(sessionId, Math.max(seq, this.historyEnds.get(sessionId) ?? 0));
  }

  /** The last row whose notifications are history to who reads the session for the first time. */
  historyEnd(session: Session | undefined): number {
    const end = session && !isAtRest(session) ? this.historyEnds.get(session.id) : undefined;
    return end ?? Number.POSITIVE_INFINITY;
  }

  /**
   * Every load passes all notifications of the transcript, and only those above `liveAfterSeq` may be
   * presented. During an outage many turns can end, and only the last one of them is news.
   */
  handleTranscriptNotifications(
    sessionId: string,
    { notifications, messages }: StoreMessagesProjection,
    liveAfterSeq: number,
  ): void {
    if (!notifications) return;
    const resolvedRequestIds = readTranscript(messages).settledGateIds();
    const lastSeqs = new Map(notifications.map(({ category, seq }) => [category, seq]));
    const isNews = ({ category, seq }: SessionNotification): boolean =>
      seq > liveAfterSeq && !(TURN_ENDS.includes(category) && seq !== lastSeqs.get(category));
    const open = this.dismissResolvedApprovalNotifications(
      sessionId,
      notifications,
      resolvedRequestIds,
    );
    for (const notification of open)
      this.recordOrDeliverSessionNotifications(sessionId, [notification], isNews(notification));
  }

  recordOrDeliverSessionNotifications(
    sessionId: string,
    notifications: readonly SessionNotification[],
    live: boolean,
  ): void {
    for (const notification of notifications) {
      if (!this.deliveredSessionNotifications.add(sessionId, notification)) continue;
      const delivered = live ? notification : { ...notification, historyOnly: true as const };
      this.core.runInBackground("Failed to deliver session notification.", () =>
        this.core.deps.deliverSessionNotification?.(sessionId, delivered),
      );
    }
  }

  /** Returns the notifications that were not dismissed. */
  dismissResolvedApprovalNotifications(
    sessionId: string,
    notifications: readonly SessionNotification[],
    resolvedRequestIds: ReadonlySet<string>,
  ): SessionNotification[] {
    const isResolved = (notification: SessionNotification): boolean => {
      const requestId = awaitedRequestId(notification);
      return requestId !== null && resolvedRequestIds.has(requestId);
    };
    for (const notification of notifications.filter(isResolved)) {
      this.deliveredSessionNotifications.add(sessionId, notification);
      if (!this.dismissedSessionNotifications.add(sessionId, notification)) continue;
      this.core.runInBackground("Failed to dismiss resolved session notification.", () =>
        this.core.deps.dismissSessionNotification?.(sessionId, notification),
      );
    }
    return notifications.filter((notification) => !isResolved(notification));
  }

  async handleNotificationUpdate(event: UnknownRecord): Promise<void> {
    const ciphertext = nullableString(event.c);
    if (!ciphertext) return;
    if (event.scope === ACCOUNT) await this.deliverToAccount(nullableString(event.k), ciphertext);
    else await this.deliverToSession(nullableString(event.id), ciphertext);
  }

  forgetSession(sessionId: string): void {
    this.deliveredSessionNotifications.forget(sessionId);
    this.dismissedSessionNotifications.forget(sessionId);
    this.historyEnds.delete(sessionId);
  }

  reset(): void {
    this.deliveredSessionNotifications.clear();
    this.dismissedSessionNotifications.clear();
    this.historyEnds.clear();
  }

  private async deliverToSession(sessionId: string | null, ciphertext: string): Promise<void> {
    const key = sessionId && this.core.sessionKey(sessionId);
    if (!key) return;
    const isCurrent = this.core.watchSession(sessionId);
    const notification = normalizeSseNotification(await key.decryptRaw(ciphertext));
    if (!notification || !isCurrent()) return;
    this.recordOrDeliverSessionNotifications(sessionId, [notification], true);
  }

  private async deliverToAccount(wrappedKey: string | null, ciphertext: string): Promise<void> {
    const { encryption } = this.core;
    if (!encryption || !wrappedKey) return;
    const record = await encryption.decryptAccountRaw(wrappedKey, ciphertext);
    const notification = normalizeSseNotification(record);
    if (!notification || this.core.encryption !== encryption) return;
    if (!this.deliveredSessionNotifications.add(ACCOUNT, notification)) return;
    this.core.runInBackground("Failed to deliver account notification.", () =>
      this.core.deps.deliverAccountNotification?.(notification),
    );
  }
}

function isAtRest(session: Session): boolean {
  return ["idle", "warning"].includes(deriveSessionActivityStatus(session));
}

/** The keys of the notifications seen. An owner is a session id or "account". */
class NotificationKeys {
  private readonly owners = new Map<string, Set<string>>();

  /** False when the notification was already known. */
  add(owner: string, { id, collapseId = "" }: SessionNotification): boolean {
    const keys = this.owners.get(owner) ?? new Set();
    this.owners.set(owner, keys);
    const key = `${id}:${collapseId}`;
    if (keys.has(key)) return false;
    keys.add(key);
    // Each load brings all notifications of a session again, but those of the account come only once.
    if (owner === ACCOUNT) dropOldest(keys, MAX_ACCOUNT_NOTIFICATION_KEYS);
    return true;
  }

  forget(owner: string): void {
    this.owners.delete(owner);
  }

  clear(): void {
    this.owners.clear();
  }
}
