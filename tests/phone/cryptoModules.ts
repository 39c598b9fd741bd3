/** Fakes the phone's native crypto modules. The algorithms behind the calls are real. */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  getCipherInfo,
  getCiphers,
  timingSafeEqual,
} from "node:crypto";
import sodium from "libsodium-wrappers-sumo";
import type { Realm } from "./realm";

/** Installs libsodium's native functions, which its library looks up as globals. */
export async function installSodium({ globals, buffer }: Realm): Promise<void> {
  // The wrappers' functions are ready for use only once this has resolved, so it has to come
  // before the loop that reads them.
  await sodium.ready;
  // Converts one argument for libsodium. Text, numbers and undefined pass through unchanged, so
  // optional arguments stay absent; anything else becomes a byte array, and a null becomes an
  // empty one.
  const given = (value: unknown): unknown =>
    typeof value === "string" || typeof value === "number" || value === undefined
      ? value
      : new Uint8Array(value as ArrayBuffer);
  // Converts a result for the app: bytes become a buffer of the realm, while booleans, text and
  // null pass as they are. Any other object is taken for a key pair, whose `privateKey` is handed
  // out as `secretKey`.
  const answer = (value: unknown): unknown => {
    if (value instanceof Uint8Array) return buffer(value);
    if (typeof value !== "object" || value === null) return value;
    const { publicKey, privateKey } = value as Record<"publicKey" | "privateKey", Uint8Array>;
    return { publicKey: buffer(publicKey), secretKey: buffer(privateKey) };
  };
  // Wraps a call so that its arguments go through `given` and its result through `answer`. For
  // example, "crypto_box_easy" becomes the global `jsi_crypto_box_easy`.
  const offer = (name: string, call: (...values: never[]) => unknown): void => {
    globals[`jsi_${name}`] = (...values: unknown[]) =>
      answer(call(...(values.map(given) as never[])));
  };

  for (const name of [
    "randombytes_buf",
    "crypto_box_keypair",
    "crypto_box_seed_keypair",
    "crypto_box_easy",
    "crypto_box_open_easy",
    "crypto_secretbox_easy",
    "crypto_secretbox_open_easy",
    "crypto_sign_seed_keypair",
    "crypto_sign_detached",
    "crypto_sign_verify_detached",
    "crypto_generichash",
  ] as const) {
    offer(name, sodium[name]);
  }
  type Aead = [message: Uint8Array, context: string, nonce: Uint8Array, key: Uint8Array];
  // These two cannot join the loop above: libsodium's wrappers take an extra secret nonce, which
  // is null here. It stands after the context when encrypting, but comes first when decrypting.
  offer("crypto_aead_xchacha20poly1305_ietf_encrypt", (...[message, context, nonce, key]: Aead) =>
    sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(message, context, null, nonce, key),
  );
  offer("crypto_aead_xchacha20poly1305_ietf_decrypt", (...[sealed, context, nonce, key]: Aead) =>
    sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(null, sealed, context, nonce, key),
  );
}

type Data = ArrayBuffer | string;

/** Factories for the OpenSSL objects, which their library creates by name. */
export function createHybridObjects({ buffer }: Realm): Readonly<Record<string, () => object>> {
  const bytes = (data: Data) => (typeof data === "string" ? data : new Uint8Array(data));

  /** A hash object that is created first and updated later. */
  function digesting(
    make: (algorithm: string, key?: ArrayBuffer) => ReturnType<typeof createHash>,
  ) {
    // Each hybrid object has its own digest. It is undefined until one of the create methods has
    // run, so `update` and `digest` must follow them.
    let digest: ReturnType<typeof createHash>;
    const create = (algorithm: string, key?: ArrayBuffer): void => {
      // Turns "SHA-256" into Node's "sha256"; a name without "SHA-" stays as it is.
      digest = make(algorithm.replace("SHA-", "sha"), key);
    };
    return {
      createHash: create,
      createHmac: create,
      update: (data: Data) => void digest.update(bytes(data)),
      // Node finishes a hash only once and throws on a second call, so the object needs another
      // create before it can be reused.
      digest: () => buffer(digest.digest()),
      getSupportedHashAlgorithms: () => [],
    };
  }

  return {
    Utils: () => ({
      timingSafeEqual: (a: ArrayBuffer, b: ArrayBuffer) =>
        timingSafeEqual(new Uint8Array(a), new Uint8Array(b)),
    }),
    Hash: () => digesting((algorithm) => createHash(algorithm)),
    // Without a key, the HMAC is made with an empty one. The cast serves only the types:
    // `digesting` uses just `update` and `digest`, which an HMAC has too.
    Hmac: () =>
      digesting(
        (algorithm, key = new ArrayBuffer()) =>
          createHmac(algorithm, new Uint8Array(key)) as unknown as ReturnType<typeof createHash>,
      ),
    KeyObjectHandle() {
      let key = new Uint8Array();
      return {
        init(_type: string, data: ArrayBuffer) {
          // A typed array over an ArrayBuffer shares its memory, so `slice` makes the handle's own
          // copy. Later changes to the caller's buffer then leave the key alone.
          key = new Uint8Array(data).slice();
          return true;
        },
        exportKey: () => buffer(key),
        // The size is in bytes: 32 for a 256-bit key.
        getSymmetricKeySize: () => key.length,
      };
    },
    Cipher: () => ({ getSupportedCiphers: getCiphers, getCipherInfo }),
    CipherFactory: () => ({
      createCipher({ isCipher, cipherType, cipherKey, iv }: CipherArguments) {
        // The direction decides which tag method exists: only a cipher can give a tag, and only a
        // decipher can take one. The `in` checks below therefore return false for the wrong
        // direction instead of throwing.
        const make = isCipher ? createCipheriv : createDecipheriv;
        const cipher = make(
          cipherType as "aes-256-gcm",
          new Uint8Array(cipherKey),
          new Uint8Array(iv),
        );
        return {
          update: (data: ArrayBuffer) => buffer(cipher.update(new Uint8Array(data))),
          // With GCM the order matters: a decipher needs its tag before this call, which throws if
          // the tag does not match, and a cipher has its tag only after it.
          final: () => buffer(cipher.final()),
          getAuthTag: () => "getAuthTag" in cipher && buffer(cipher.getAuthTag()),
          setAuthTag: (tag: ArrayBuffer) =>
            "setAuthTag" in cipher && Boolean(cipher.setAuthTag(new Uint8Array(tag))),
        };
      },
    }),
    Argon2: () => ({
      async hash(
        _algorithm: string,
        message: ArrayBuffer,
        nonce: ArrayBuffer,
        _parallelism: number,
        tagLength: number,
        memory: number,
        passes: number,
      ) {
        const hash = sodium.crypto_pwhash(
          tagLength,
          new Uint8Array(message),
          new Uint8Array(nonce),
          passes,
          memory * 1024,
          sodium.crypto_pwhash_ALG_ARGON2ID13,
        );
        return buffer(hash);
      },
    }),
  };
}

interface CipherArguments {
  readonly isCipher: boolean;
  readonly cipherType: string;
  readonly cipherKey: ArrayBuffer;
  readonly iv: ArrayBuffer;
}
