/** A transcript row as the server stores it. */
export interface EncryptedSessionMessage {
  readonly id: string;
  readonly seq: number;
  readonly localId?: string | null;
  /** Decryptable only in the shape `{ t: "encrypted", c: <base64 ciphertext> }`. */
  readonly content: unknown;
  readonly createdAt: number;
}

export interface DecryptedSessionMessage {
  readonly id: string;
  readonly seq: number;
  readonly localId: string | null;
  /** Null when there was nothing to decrypt or decryption failed. */
  readonly content: unknown;
  readonly createdAt: number;
}
