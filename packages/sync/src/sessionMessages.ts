/** A transcript row as the server keeps it. */
export interface EncryptedSessionMessage {
  readonly id: string;
  readonly seq: number;
  readonly localId?: string | null;
  /** Only {t: "encrypted", c: the base64 text of a sealed record} holds something to decrypt. */
  readonly content: unknown;
  readonly createdAt: number;
}

export interface DecryptedSessionMessage {
  readonly id: string;
  readonly seq: number;
  readonly localId: string | null;
  /** Null when there was nothing to decrypt, or it did not decrypt. */
  readonly content: unknown;
  readonly createdAt: number;
}
