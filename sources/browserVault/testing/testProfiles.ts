/*
 * Fixtures for the browser vault tests: direct access to the IndexedDB stores, a way to empty
 * them, and a builder of new profiles. Importing it installs an in-memory IndexedDB where the
 * environment has none. Tests empty the stores first, save built profiles through a vault, and can
 * then alter the stored records behind that vault's back.
 */
import { createHash } from "node:crypto";
import { indexedDatabase } from "@zanvo/zoda/platform/browser/indexedDatabase";
import { IDBFactory } from "fake-indexeddb";
import type { NewBrowserProfile } from "../profileTypes";

globalThis.indexedDB ??= new IDBFactory();

const STORES = ["profiles", "keys", "meta"] as const;

/** The per-browser vault's database as another window, or an attacker, reaches it. */
export const vaultDatabase = indexedDatabase("zanvo-auth-v3-vault", 1, STORES);

export function clearVaultDatabase(): Promise<void> {
  return vaultDatabase.write(STORES, (store) => {
    for (const name of STORES) store(name).clear();
  });
}

/**
 * The hash in `newProfile` covers the same characters without the hyphen, so the two match only
 * once the separator is dropped.
 */
export const RECOVERY_KEY = "ABCDEF01-23456789";

/**
 * `fields` is spread last and replaces whole defaults: passing `secrets` swaps the entire object.
 */
export function newProfile(
  accountId: string,
  fields: Partial<NewBrowserProfile> = {},
): NewBrowserProfile {
  return {
    serverIdentity: "server",
    serverUrl: "http://127.0.0.1:13040/",
    accountId,
    accountName: ` Account ${accountId} `,
    protection: "device",
    recoveryConfirmationHash: createHash("sha256").update("ABCDEF0123456789").digest("base64"),
    secrets: {
      signingSeed: `secret seed of ${accountId}`,
      signingPublicKey: "public",
      keyExchangePrivateKey: "secret exchange",
      accountContentKey: "secret content",
      cacheEncryptionKey: "secret cache",
    },
    ...fields,
  };
}
