/*
 * Creates accounts for tests from fixed placeholder values, so that a test names just what matters
 * to it.
 */
import type { AccountProfileHeader } from "@zanvo/zoda/authV3/vault/profileRecords";
import {
  type NewAccountProfile,
  nativeAccountProfileVault,
} from "@zanvo/zoda/authV3/vault/profileVault";

/** Stores an account in the test vault and leaves it locked. */
export async function storeAccount(
  accountId: string,
  change: Partial<NewAccountProfile> = {},
): Promise<AccountProfileHeader> {
  const secret = "secret";
  // The changes are spread last and replace whole fields: a test that passes secrets must pass the
  // complete object.
  const { header } = await nativeAccountProfileVault.createProfile({
    serverId: "server",
    serverUrl: "https://zanvo.example",
    accountId,
    accountName: accountId,
    protection: "device",
    secrets: {
      signingSeed: secret,
      dpopSigningSeed: secret,
      keyExchangePrivateKey: secret,
      refreshToken: secret,
      accountContentKey: secret,
      cacheEncryptionKey: secret,
      transportTickets: {},
    },
    ...change,
  });
  // The code under test then has to unlock the account itself.
  nativeAccountProfileVault.lock();
  return header;
}
