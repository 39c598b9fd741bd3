import { activeAccountId } from "@zanvo/zoda/host/defaultHost";

const ACCOUNT_KEY_PREFIX = "zanvo-zoda.account";

/**
 * Returns the local storage key for one account's value; null when there is no account. Only a call
 * without the second argument means the active account: a missing id must not lead to its values.
 */
export function accountScopedStorageKey(
  key: string,
  ...account: [accountId?: string | null]
): string | null {
  const accountId = account.length > 0 ? account[0] : activeAccountId();
  const name = key.trim();
  const owner = accountId?.trim();
  if (!name || !owner) return null;
  // Dots separate the parts of a key, so escape those in the account id.
  const encodedOwner = encodeURIComponent(owner).replaceAll(".", "%2E");
  return `${ACCOUNT_KEY_PREFIX}.${encodedOwner}.${name}`;
}
