/** The indexed database of the per-browser vault. Transactions close during a wait, so no crypto runs here. */
import { isFilledText } from "@zanvo/zoda/lib/records";
import { indexedDatabase } from "@zanvo/zoda/platform/browser/indexedDatabase";
import { type BrowserProfileRecord, keyIdsOf } from "./profileRecord";

const STORES = ["profiles", "keys", "meta"] as const;
const ACTIVE_PROFILE = "active-profile";

const database = indexedDatabase("zanvo-auth-v3-vault", 1, STORES);

/** Non-extractable key objects by their ids. Their bytes never leave the browser's cryptography. */
export type VaultKeys = ReadonlyMap<string, CryptoKey>;

export function readStoredProfiles(): Promise<unknown[]> {
  return database.request("profiles", "readonly", (store) => store.getAll());
}

/** Undefined when nothing is stored under the id. */
export function readStoredProfile(profileId: string): Promise<unknown> {
  return database.request("profiles", "readonly", (store) => store.get(profileId));
}

export function readKey(keyId: string): Promise<CryptoKey | undefined> {
  return database.request("keys", "readonly", (store) => store.get(keyId));
}

export function readMeta(name: string): Promise<unknown> {
  return database.request("meta", "readonly", (store) => store.get(name));
}

export async function writeMeta(name: string, value: string | number): Promise<void> {
  await database.request("meta", "readwrite", (store) => store.put(value, name));
}

export async function readActiveProfileId(): Promise<string | null> {
  const profileId = await readMeta(ACTIVE_PROFILE);
  return isFilledText(profileId) ? profileId : null;
}

export function writeActiveProfileId(profileId: string): Promise<void> {
  return writeMeta(ACTIVE_PROFILE, profileId);
}

export async function writeRecord(profileId: string, record: BrowserProfileRecord): Promise<void> {
  await database.request("profiles", "readwrite", (store) => store.put(record, profileId));
}

/** Marks that a server's shared device vault has all of this browser's profiles that can move there. */
export function migrationMark(serverIdentity: string): string {
  return `shared-device-vault-migration:${serverIdentity}`;
}

/** One transaction, so a failure leaves the replaced profile whole and no record without its keys. */
export function storeNewProfile(
  record: BrowserProfileRecord,
  keys: VaultKeys,
  replaced: unknown,
): Promise<void> {
  const { profileId, serverIdentity } = record.header;
  return database.write(STORES, (store) => {
    for (const keyId of keyIdsOf(replaced)) store("keys").delete(keyId);
    for (const [keyId, key] of keys) store("keys").put(key, keyId);
    store("profiles").put(record, profileId);
    store("meta").put(profileId, ACTIVE_PROFILE);
    // A tab that was open before the profiles moved still stores new ones here. They have to move too.
    store("meta").delete(migrationMark(serverIdentity));
  });
}

export async function removeStoredProfile(profileId: string): Promise<void> {
  const stored = await readStoredProfile(profileId);
  await database.write(STORES, (store) => {
    for (const keyId of keyIdsOf(stored)) store("keys").delete(keyId);
    store("profiles").delete(profileId);
    const active = store("meta").get(ACTIVE_PROFILE);
    active.onsuccess = () => {
      if (active.result === profileId) store("meta").delete(ACTIVE_PROFILE);
    };
  });
}
