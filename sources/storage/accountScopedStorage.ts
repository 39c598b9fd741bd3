import { activeAccountId } from "@zanvo/zoda/host/defaultHost";

const ACCOUNT_KEY_PREFIX = "zanvo-zoda.account";

/** Returns the local storage key for one account's value; null when there is no account. */
export function accountScopedStorageKey(
  key: string,
  accountId: string | null = activeAccountId(),
): string | null {
  const name = key.trim();
  const owner = accountId?.trim();
  if (!name || !owner) return null;
  // Dots separate the parts of a key, so escape those in the account id.
  const encodedOwner = encodeURIComponent(owner).replaceAll(".", "%2E");
  return `${ACCOUNT_KEY_PREFIX}.${encodedOwner}.${name}`;
}
