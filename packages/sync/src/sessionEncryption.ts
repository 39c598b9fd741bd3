import { isRecord } from "@zanvo/zoda/lib/records";
import { decodeBase64, encodeBase64 } from "./codecs";
import { EncryptionCache } from "./encryptionCache";
import type { RecordEncryptor } from "./recordEncryptors";
import type { DecryptedSessionMessage, EncryptedSessionMessage } from "./sessionMessages";

/** Encrypts and decrypts the records of one session. Ciphertexts are standard base64. */
export class SessionEncryption {
  /**
   * Begins the cache ids of this session's messages. The server chooses all ids: it can repeat a
   * message's id in another session, and give a deleted session's id to a new one.
   */
  private readonly messageScope: string;

  constructor(
    readonly sessionId: string,
    private readonly encryptor: RecordEncryptor,
    private cache: EncryptionCache,
  ) {
    this.messageScope = JSON.stringify([sessionId, encryptor.keyId]);
  }

  /** Returns one result per row, in the same order. */
  async decryptMessages(
    rows: readonly (EncryptedSessionMessage | null | undefined)[],
  ): Promise<(DecryptedSessionMessage | null)[]> {
    const messages: (DecryptedSessionMessage | null)[] = rows.map(() => null);
    const sealed: { index: number; row: EncryptedSessionMessage; bytes: Uint8Array }[] = [];
    for (const [index, row] of rows.entries()) {
      if (!row) continue;
      const cached = this.cache.getCachedMessage(this.messageScope + row.id);
      const bytes = cached ? null : sealedRecord(row.content);
      if (bytes) sealed.push({ index, row, bytes });
      else messages[index] = cached ?? this.cacheMessage(row, null);
    }
    if (sealed.length === 0) return messages;

    const records = await this.encryptor.decrypt(sealed.map(({ bytes }) => bytes));
    for (const [position, { index, row }] of sealed.entries()) {
      messages[index] = this.cacheMessage(row, records[position] ?? null);
    }
    return messages;
  }

  async decryptMessage(
    row: EncryptedSessionMessage | null | undefined,
  ): Promise<DecryptedSessionMessage | null> {
    const [message] = await this.decryptMessages([row]);
    return message ?? null;
  }

  /** What is still being decrypted then goes into a cache that ends with this object. */
  forgetMessages(): void {
    this.cache.clearMessages(this.messageScope);
    this.cache = new EncryptionCache();
  }

  encryptRawRecord(record: object): Promise<string> {
    return this.encryptRecord(record);
  }

  encryptRaw(record: object): Promise<string> {
    return this.encryptRecord(record);
  }

  encryptMetadata(metadata: object): Promise<string> {
    return this.encryptRecord(metadata);
  }

  encryptAgentState(agentState: object): Promise<string> {
    return this.encryptRecord(agentState);
  }

  async decryptRaw(ciphertext: string): Promise<unknown> {
    try {
      return await this.decryptRecord(ciphertext);
    } catch {
      return null;
    }
  }

  /** Returns null when decryption fails. Failures are not cached. */
  async decryptMetadata(version: number, ciphertext: string): Promise<unknown> {
    const cached = this.cache.getCachedMetadata(this.sessionId, version);
    if (cached !== null) return cached;
    const metadata = await this.decryptRecord(ciphertext);
    if (metadata !== null) this.cache.setCachedMetadata(this.sessionId, version, metadata);
    return metadata;
  }

  /**
   * Returns an empty object when there is no state or decryption fails. Never write that fallback
   * back: it would overwrite a state that another client can still read.
   */
  async decryptAgentState(
    version: number,
    ciphertext: string | null | undefined,
  ): Promise<unknown> {
    if (!ciphertext) return {};
    const cached = this.cache.getCachedAgentState(this.sessionId, version);
    if (cached !== null) return cached;
    const agentState = await this.decryptRecord(ciphertext);
    if (agentState === null) return {};
    this.cache.setCachedAgentState(this.sessionId, version, agentState);
    return agentState;
  }

  private async encryptRecord(record: object): Promise<string> {
    const [sealed] = await this.encryptor.encrypt([record]);
    return encodeBase64(sealed as Uint8Array);
  }

  private async decryptRecord(ciphertext: string): Promise<unknown> {
    const [record] = await this.encryptor.decrypt([decodeBase64(ciphertext)]);
    return record ?? null;
  }

  /** Failures are cached too, so that a corrupt message is tried only once. */
  private cacheMessage(row: EncryptedSessionMessage, content: unknown): DecryptedSessionMessage {
    const { id, seq, localId = null, createdAt } = row;
    const message = { id, seq, localId, content, createdAt };
    this.cache.setCachedMessage(this.messageScope + id, message);
    return message;
  }
}

function sealedRecord(content: unknown): Uint8Array | null {
  if (!isRecord(content) || content.t !== "encrypted" || typeof content.c !== "string") return null;
  try {
    return decodeBase64(content.c);
  } catch {
    return null;
  }
}
