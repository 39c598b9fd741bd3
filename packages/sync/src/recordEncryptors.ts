import { concatBytes } from "@zanvo/zoda/lib/bytes";
import { parseJson } from "@zanvo/zoda/lib/records";
import { exchangeKeyPairFromSeed, type KeyPair, sha256Sync } from "@zanvo/zoda/platform/crypto";
import { type AesGcmKey, openAesGcmKey } from "@zanvo/zoda/platform/crypto/aesGcm";
import { decryptBox, encryptBox } from "./anonymousBox";
import { decodeUTF8, encodeBase64, encodeUTF8 } from "./codecs";
import { shareThread } from "./sharedThread";

/** Encrypts and decrypts JSON records, preserving their order. */
export interface RecordEncryptor {
  /** Tells the key from others without revealing it, so that no message is cached across keys. */
  readonly keyId?: string;
  encrypt(records: readonly object[]): Promise<Uint8Array[]>;
  /** A record that cannot be decrypted yields null. */
  decrypt(sealed: readonly Uint8Array[]): Promise<unknown[]>;
}

const RECORD_VERSION = Uint8Array.of(0);

/**
 * Encrypts records with a session's data key. Output: a version byte, then the AES-256-GCM
 * ciphertext of the JSON. The phone's native cipher works on the calling thread, so a long
 * transcript shares that with touches and timers.
 */
export class AES256Encryption implements RecordEncryptor {
  readonly keyId: string;
  private readonly key: Promise<AesGcmKey>;

  constructor(dataKey: Uint8Array) {
    this.keyId = encodeBase64(sha256Sync(dataKey));
    this.key = openAesGcmKey(encodeBase64(dataKey));
    // An invalid key is reported by the first call that needs it.
    this.key.catch(() => undefined);
  }

  async encrypt(records: readonly object[]): Promise<Uint8Array[]> {
    const key = await this.key;
    return Promise.all(
      records.map(async (record) => {
        await shareThread();
        return concatBytes(RECORD_VERSION, await key.seal(JSON.stringify(record)));
      }),
    );
  }

  async decrypt(sealed: readonly Uint8Array[]): Promise<unknown[]> {
    const records: unknown[] = [];
    for (const bytes of sealed) records.push(await this.decryptOne(bytes));
    return records;
  }

  private async decryptOne(sealed: Uint8Array): Promise<unknown> {
    if (sealed[0] !== RECORD_VERSION[0]) return null;
    await shareThread();
    try {
      return JSON.parse(await (await this.key).open(sealed.subarray(1)));
    } catch {
      return null;
    }
  }
}

/** Encrypts records to the key pair derived from a 32-byte seed. */
export class BoxEncryption implements RecordEncryptor {
  readonly #keyPair: KeyPair;

  constructor(seed: Uint8Array) {
    this.#keyPair = exchangeKeyPairFromSeed(seed);
  }

  async encrypt(records: readonly object[]): Promise<Uint8Array[]> {
    return records.map((record) =>
      encryptBox(encodeUTF8(JSON.stringify(record)), this.#keyPair.publicKey),
    );
  }

  /** Rejects when a box decrypts to something other than JSON. */
  async decrypt(sealed: readonly Uint8Array[]): Promise<unknown[]> {
    return sealed.map((box) => {
      const opened = decryptBox(box, this.#keyPair.privateKey);
      const record = opened && parseJson(decodeUTF8(opened));
      // The error from JSON.parse would quote the decrypted text, so throw our own.
      if (record === undefined) throw new Error("The decrypted record is not valid JSON.");
      return record;
    });
  }
}
