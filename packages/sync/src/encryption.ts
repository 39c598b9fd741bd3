import { concatBytes, wipe } from "@zanvo/zoda/lib/bytes";
import {
  cryptoReady,
  exchangeKeyPairFromSeed,
  type KeyPair,
  randomBytes,
  randomUuid,
} from "@zanvo/zoda/platform/crypto";
import { decryptBox, encryptBox } from "./anonymousBox";
import { decodeBase64, encodeBase64 } from "./codecs";
import { EncryptionCache } from "./encryptionCache";
import { AES256Encryption } from "./recordEncryptors";
import { deriveKey } from "./secretKeyTree";
import { SessionEncryption } from "./sessionEncryption";

// Never change these: every stored data key is wrapped to the key pair derived from them.
const CONTENT_KEY_USAGE = "zanvo-account-content-key-v1";
const CONTENT_KEY_PATH = ["content"];
const WRAPPED_KEY_VERSION = Uint8Array.of(0);
const DATA_KEY_BYTES = 32;

/** Encrypts a forked conversation under a new data key, which is exposed only in wrapped form. */
export interface ConversationForkEncryption {
  readonly dataEncryptionKey: string;
  encryptRecords(records: readonly object[]): Promise<string[]>;
}

/**
 * The content encryption of one account. Each session has its own data key, which the server stores
 * wrapped to the account's content key pair.
 */
export class Encryption {
  private readonly sessionEncryptions = new Map<string, SessionEncryption>();
  private readonly cache = new EncryptionCache();

  /** A real private field: logging the object must not print the secret key. Null once disposed. */
  #contentKeyPair: KeyPair | null;

  private constructor(contentKeyPair: KeyPair) {
    this.#contentKeyPair = contentKeyPair;
  }

  static async create(accountContentKey: Uint8Array): Promise<Encryption> {
    await cryptoReady();
    const seed = await deriveKey(accountContentKey, CONTENT_KEY_USAGE, CONTENT_KEY_PATH);
    const contentKeyPair = exchangeKeyPairFromSeed(seed);
    wipe(seed);
    return new Encryption(contentKeyPair);
  }

  get contentPublicKey(): Uint8Array {
    return this.liveKeyPair().publicKey;
  }

  async openEncryption(dataKey: Uint8Array | null | undefined): Promise<AES256Encryption> {
    if (!dataKey) {
      throw new Error(
        "openEncryption: missing dataEncryptionKey (pre-migration data is no longer supported)",
      );
    }
    return new AES256Encryption(dataKey);
  }

  /**
   * A session that is already registered keeps its encryption; the key passed for it is ignored.
   */
  async initializeSessions(
    dataKeys: Iterable<readonly [sessionId: string, dataKey: Uint8Array | null | undefined]>,
  ): Promise<void> {
    for (const [sessionId, dataKey] of dataKeys) {
      if (this.sessionEncryptions.has(sessionId)) continue;
      const encryptor = await this.openEncryption(dataKey);
      const session = new SessionEncryption(sessionId, encryptor, this.cache);
      this.sessionEncryptions.set(sessionId, session);
    }
  }

  getSessionEncryption(sessionId: string): SessionEncryption | null {
    return this.sessionEncryptions.get(sessionId) ?? null;
  }

  removeSessionEncryption(sessionId: string): void {
    this.sessionEncryptions.delete(sessionId);
    this.cache.clearSessionCache(sessionId);
  }

  /** For a deleted session: its decrypted messages go as well, which `removeSessionEncryption` keeps. */
  forgetSession(sessionId: string): void {
    this.sessionEncryptions.get(sessionId)?.forgetMessages();
    this.removeSessionEncryption(sessionId);
  }

  /** Returns null when the key was wrapped for another account. */
  async decryptEncryptionKey(wrappedKey: string): Promise<Uint8Array | null> {
    const bytes = decodeBase64(wrappedKey);
    if (bytes[0] !== WRAPPED_KEY_VERSION[0]) return null;
    return decryptBox(bytes.subarray(1), this.liveKeyPair().privateKey);
  }

  async encryptEncryptionKey(dataKey: Uint8Array): Promise<Uint8Array> {
    return concatBytes(WRAPPED_KEY_VERSION, encryptBox(dataKey, this.contentPublicKey));
  }

  /**
   * Decrypts a record that comes with its own wrapped key, such as an account notification. Returns
   * null on any failure.
   */
  async decryptAccountRaw(wrappedKey: string, ciphertext: string): Promise<unknown> {
    try {
      const dataKey = await this.decryptEncryptionKey(wrappedKey);
      const encryptor = await this.openEncryption(dataKey);
      wipe(dataKey);
      const [record] = await encryptor.decrypt([decodeBase64(ciphertext)]);
      return record ?? null;
    } catch {
      return null;
    }
  }

  async createConversationForkEncryption(): Promise<ConversationForkEncryption> {
    await cryptoReady();
    const dataKey = randomBytes(DATA_KEY_BYTES);
    const encryptor = new AES256Encryption(dataKey);
    const dataEncryptionKey = encodeBase64(await this.encryptEncryptionKey(dataKey));
    wipe(dataKey);
    return {
      dataEncryptionKey,
      encryptRecords: async (records) =>
        (await encryptor.encrypt(records)).map((sealed) => encodeBase64(sealed)),
    };
  }

  generateId(): string {
    return randomUuid();
  }

  /**
   * Wipes the content secret key and drops the decrypted values; wrapping and unwrapping throw from
   * then on. Session keys can only be dropped, because Web Crypto holds their bytes.
   */
  dispose(): void {
    wipe(this.#contentKeyPair?.privateKey);
    this.#contentKeyPair = null;
    this.sessionEncryptions.clear();
    this.cache.clearAll();
  }

  private liveKeyPair(): KeyPair {
    if (!this.#contentKeyPair) throw new Error("The account is locked.");
    return this.#contentKeyPair;
  }
}
