/** What the code host hands the sync client, and what it gets back. */
import type { QueuedMessageOperations } from "@zanvo/zoda/host/hostGroups";
import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import type {
  SyncUpdateTransportDependencies,
  SyncUpdateTransportFactory,
} from "@zanvo/zoda/realtime/syncUpdateTransport";
import type {
  ConversationForkResult,
  ForkConversationOptions,
} from "@zanvo/zoda/records/conversationFork";
import type { SeedRecord, UserMessageOptions } from "@zanvo/zoda/records/outgoingMessage";
import type { RequestIdentity } from "@zanvo/zoda/records/ownerScope";
import type { Session } from "@zanvo/zoda/records/session";
import type { SessionNotification } from "@zanvo/zoda/records/sessionNotification";
import type { ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";
import type { ZodaTurnMetadata } from "@zanvo/zoda/records/turnMetadata";
import type { Encryption } from "./encryptionTypes";

export interface SyncCrypto {
  create(accountContentKey: Uint8Array): Promise<Encryption>;
}

/** The sinks may return a promise; the client only watches it for a rejection. */
export interface SyncNotificationSinks {
  deliverSessionNotification?(sessionId: string, notification: SessionNotification): unknown;
  dismissSessionNotification?(sessionId: string, notification: SessionNotification): unknown;
  deliverAccountNotification?(notification: SessionNotification): unknown;
}

export interface SyncClientDeps extends SyncUpdateTransportDependencies, SyncNotificationSinks {
  readonly store: ZanvoZodaStore;
  readCurrentOwnerScope?(): ReadOwnerScope | null | undefined;
  /** Rejects with an error that carries the response's `status` and `zoda`. */
  fetchJson(path: string, init?: RequestInit): Promise<unknown>;
  fetchJsonForIdentity(
    identity: RequestIdentity,
    path: string,
    init?: RequestInit,
  ): Promise<unknown>;
  getAuthenticatedAccountId(): string | null;
  /** Null while the key is not available yet. */
  getAccountContentKey(): Promise<Uint8Array | null>;
  readonly crypto: SyncCrypto;
  /** Without it the client runs without realtime updates. */
  readonly updateTransport?: SyncUpdateTransportFactory;
  /** Receives the failures of background work, which have no caller to reject. */
  onError?(message: string, error: unknown): void;
  readonly sessionNotFoundRetryDelayMs?: number;
}

/** Keeps one code host's store in step with the code server, encrypting and decrypting on the way. */
export interface StandaloneSyncClient extends QueuedMessageOperations {
  /** Lists the sessions and starts realtime updates. False when the account changed or has no key. */
  start(): Promise<boolean>;
  /** Drops keys, caches and the transport, but not the store's data. A new `start` begins afresh. */
  stop(): void;
  /** Null when the account changed, has no key, or the session was deleted meanwhile. */
  refreshSession(sessionId: string): Promise<Session | null>;
  /** Lets no waiting message allow the agent more than the mode does. */
  tightenQueuedMessages(sessionId: string, mode: string): Promise<void>;
  forgetDeletedSession(sessionId: string): void;
  hasKey(sessionId: string): boolean;
  /** False on a version conflict. Sends nothing without the session's key: check `hasKey` first. */
  pushSessionMetadata(
    sessionId: string,
    metadata: object,
    metadataVersion: number,
  ): Promise<boolean>;

  loadMessages(sessionId: string, options?: { readonly force?: boolean }): Promise<void>;
  markSessionVisible(sessionId: string): void;
  /** True when the transcript stays cached, false when it was released. */
  leaveSession(sessionId: string): boolean;
  releaseSession(sessionId: string): void;

  sendMessage(sessionId: string, text: string, options?: UserMessageOptions): Promise<void>;
  appendSeedRecords(sessionId: string, seeds: readonly SeedRecord[]): Promise<number>;

  forkConversation(
    sessionId: string,
    options: ForkConversationOptions,
  ): Promise<ConversationForkResult>;
  /** Never rejects. */
  readZodaTurnMetadata(
    sessionId: string,
    acceptedMessageId: string,
    options?: { readonly signal?: AbortSignal },
  ): Promise<ZodaTurnMetadata>;
}
