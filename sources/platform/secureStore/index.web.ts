import { concatBytes, decodeUtf8, encodeUtf8 } from "@zanvo/zoda/lib/bytes";
import { indexedDatabase } from "../browser/indexedDatabase";

/**
 * Device storage for small secrets. `get` returns null when the item, or the key that encrypted it,
 * is gone.
 */
export interface SecureStore {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
}

const { request } = indexedDatabase("zanvo-device-store", 1, ["items", "keys"]);
const NONCE_BYTES = 12;

/**
 * The browser build running as the phone keeps its items in IndexedDB, encrypted with a
 * non-extractable key.
 */
export function openSecureStore(service = ""): SecureStore {
  const itemKey = (key: string): string => `${service}\n${key}`;
  return {
    async get(key) {
      const sealed = await request<Uint8Array<ArrayBuffer> | undefined>(
        "items",
        "readonly",
        (store) => store.get(itemKey(key)),
      );
      if (!sealed) return null;
      const bytes = await crypto.subtle.decrypt(
        { name: "AES-GCM", iv: sealed.subarray(0, NONCE_BYTES) },
        await sealingKey(),
        sealed.subarray(NONCE_BYTES),
      );
      return decodeUtf8(new Uint8Array(bytes));
    },
    async set(key, value) {
      const iv = crypto.getRandomValues(new Uint8Array(NONCE_BYTES));
      const ciphertext = await crypto.subtle.encrypt(
        { name: "AES-GCM", iv },
        await sealingKey(),
        encodeUtf8(value),
      );
      const sealed = concatBytes(iv, new Uint8Array(ciphertext));
      await request("items", "readwrite", (store) => store.put(sealed, itemKey(key)));
    },
    async remove(key) {
      await request("items", "readwrite", (store) => store.delete(itemKey(key)));
    },
  };
}

export function openBiometricStore(_service: string, _prompt: string): SecureStore {
  const refuse = async (): Promise<never> => {
    throw new Error("Biometric unlock is unavailable on this device.");
  };
  return { get: refuse, set: refuse, remove: async () => undefined };
}

async function sealingKey(): Promise<CryptoKey> {
  const stored = await request<CryptoKey | undefined>("keys", "readonly", (store) =>
    store.get("sealing"),
  );
  if (stored) return stored;
  const created = await crypto.subtle.generateKey({ name: "AES-GCM", length: 256 }, false, [
    "encrypt",
    "decrypt",
  ]);
  // `add` fails if a concurrent call stored a key first; that key wins.
  await request("keys", "readwrite", (store) => store.add(created, "sealing")).catch(
    () => undefined,
  );
  return sealingKey();
}
