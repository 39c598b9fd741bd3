/** Display names and "last used" labels for accounts. */
import { formatDate } from "@zanvo/zoda/lib/time";
import { identityFingerprint } from "@zanvo/zoda/pairing/pairingIdentity";

/** Do not reorder: the hash of an account id is an index into this list. */
export const ACCOUNT_NAME_SUFFIXES = [
  "naut",
  "star",
  "saurus",
  "nator",
  "tron",
  "byte",
  "verse",
  "smith",
  "wright",
  "pilot",
  "oid",
  "ster",
  "bot",
  "punk",
  "core",
  "jet",
] as const;

/** The account's name, or one derived from its id if the name is empty or the server's default. */
export function accountDisplayName(accountName: string, accountId: string): string {
  const name = accountName.trim();
  const isDefault = name === `Account ${identityFingerprint(accountId)}`;
  return name && !isDefault ? name : generatedName(hashAccountId(accountId));
}

export function randomAccountName(): string {
  return generatedName(Math.floor(Math.random() * ACCOUNT_NAME_SUFFIXES.length));
}

/** Times are in milliseconds since the epoch. */
export function accountLastUsedLabel(
  lastUsedAt: number | null | undefined,
  now: number = Date.now(),
): string {
  if (!lastUsedAt) return "Not used yet";
  const minutes = Math.round(Math.max(0, now - lastUsedAt) / 60_000);
  if (minutes < 1) return "Last used just now";
  if (minutes < 60) return `Last used ${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 36) return `Last used ${hours} h ago`;
  const days = Math.round(hours / 24);
  if (days < 60) return `Last used ${days} days ago`;
  return `Last used ${formatDate(lastUsedAt, {})}`;
}

function generatedName(index: number): string {
  return `Zanvo${ACCOUNT_NAME_SUFFIXES[index % ACCOUNT_NAME_SUFFIXES.length]}`;
}

function hashAccountId(accountId: string): number {
  let hash = 0;
  for (const character of accountId) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  return hash;
}
