import { concatBytes } from "@zanvo/zoda/lib/bytes";
import { parseJson } from "@zanvo/zoda/lib/records";
import { exchangeKeyPairFromSeed, type KeyPair } from "@zanvo/zoda/platform/crypto";
import { type AesGcmKey, openAesGcmKey } from "@zanvo/zoda/platform/crypto/aesGcm";
import { decryptBox, encryptBox } from "./anonymousBox";
import { decodeUTF8, encodeBase64, encodeUTF8 } from "./codecs";

/** Turns JSON records into bytes and back, in the order given. */
export interface RecordEncryptor {
  encrypt(records: readonly object[]): Promise<Uint8Array[]>;
  /** Null stands for what does not decrypt. */
  decrypt(sealed: readonly Uint8Array[]): Promise<unknown[]>;
}

const RECORD_VERSION = Uint8Array.of(0);

/** Records under a session's data key: a version byte, then the AES-256-GCM form of their JSON text. */
export class AES256Encryption implements RecordEncryptor {
  private readonly key: Promise<AesGcmKey>;

  constructor(dataKey: Uint8Array) {
    this.key = openAesGcmKey(encodeBase64(dataKey));
    // An invalid key is reported by the first call that needs it.
    this.key.catch(() => undefined);
  }

  async encrypt(records: readonly object[]): Promise<Uint8Array[]> {
    const key = await this.key;
    return Promise.all(
      records.map(async (record) =>
        concatBytes(RECORD_VERSION, await key.seal(JSON.stringify(record))),
      ),
    );
  }

  async decrypt(sealed: readonly Uint8Array[]): Promise<unknown[]> {
    const records: unknown[] = [];
    for (const bytes of sealed) records.push(await this.decryptOne(bytes));
    return records;
  }

  private async decryptOne(sealed: Uint8Array): Promise<unknown> {
    if (sealed[0] !== RECORD_VERSION[0]) return null;
    try {
      return JSON.parse(await (await this.key).open(sealed.subarray(1)));
    } catch {
      return null;
    }
  }
}

/** Records sealed to the key pair of a 32-byte seed. */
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

  /** Fails when a box opens to text that is not JSON. */
  async decrypt(sealed: readonly Uint8Array[]): Promise<unknown[]> {
    return sealed.map((box) => {
      const opened = decryptBox(box, this.#keyPair.privateKey);
      const record = opened && parseJson(decodeUTF8(opened));
      // The parser's own failure would quote the decrypted text.
      if (record === undefined) throw new Error("The decrypted record is not valid JSON.");
      return record;
    });
  }
}
