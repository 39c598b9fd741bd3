/** Sorts integration accounts by the list of providers that they belong to. */
type ProviderList = readonly { readonly id: string }[];

export interface ProviderAccount {
  readonly provider: string;
  readonly connectionKind?: string | null;
}

export function isLlmProvider(id: string, providers: ProviderList): boolean {
  return providers.some((provider) => provider.id === id);
}

export const isStorageProvider = isLlmProvider;

/** An account with a connection kind serves another purpose, even when its provider is an LLM's. */
export function filterLlmAccounts<Account extends ProviderAccount>(
  accounts: readonly Account[],
  providers: ProviderList,
): Account[] {
  return accounts.filter(
    ({ provider, connectionKind = null }) =>
      connectionKind === null && isLlmProvider(provider, providers),
  );
}

export function filterStorageAccounts<Account extends ProviderAccount>(
  accounts: readonly Account[],
  providers: ProviderList,
): Account[] {
  return accounts.filter(({ provider }) => isStorageProvider(provider, providers));
}
