import type { SyncCrypto } from "./syncClientTypes";

/** Defers loading the encryption module until an account first needs it. */
export function createStandaloneSyncCryptoFactory(
  load: () => Promise<{ readonly Encryption: SyncCrypto }>,
): SyncCrypto {
  return { create: async (key) => (await load()).Encryption.create(key) };
}
