import type { UnknownRecord } from "@zanvo/zoda/lib/records";

export interface UserMessageOptions {
  /** The client's id for the message; a new one is made when it is blank. */
  readonly localId?: string;
  /** Shown in the transcript instead of the sent text. */
  readonly displayText?: string;
  readonly routed?: unknown;
  readonly meta?: UnknownRecord;
}

/** One decrypted entry of a session's durable message queue. */
export interface QueuedMessage {
  readonly id: string;
  readonly localId: string | null;
  readonly text: string;
  readonly displayText?: string;
  readonly meta: UnknownRecord;
  readonly position: number;
  /** Sent back with every edit and deletion. */
  readonly version: number;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface QueuedMessageUpdateOptions extends UserMessageOptions {
  /** The version of the entry being replaced. */
  readonly version: number;
  readonly position?: number;
}

/** A ready-made plaintext transcript record. */
export interface SeedRecord {
  readonly localId: string;
  readonly record: object;
}

export type QueuedMessagesListener = (messages: QueuedMessage[]) => void;
