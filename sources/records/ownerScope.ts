/**
 * Who a piece of account-bound work belongs to. The work captures the scope before it starts and
 * compares it after every await; on any difference its result is dropped.
 */
export interface ReadOwnerScope {
  readonly accountId: string | null;
  readonly serverUrl: string | null;
  /** The store's account epoch. */
  readonly runtimeEpoch: number;
  /** Tells one host object from another. */
  readonly hostScopeId: string | null;
}

/** The account and server that a request must still belong to when its response arrives. */
export interface RequestIdentity {
  readonly accountId: string;
  readonly serverUrl: string;
}

/** An account, from the loading of its data until that is cleared. */
export type AccountEpoch = Pick<ReadOwnerScope, "accountId" | "runtimeEpoch">;

type Account = Pick<ReadOwnerScope, "accountId" | "serverUrl">;

/** Compares the server URLs as they are written. */
export function sameAccount(left: Account, right: Account): boolean {
  return left.accountId === right.accountId && left.serverUrl === right.serverUrl;
}

export function sameAccountEpoch(left: AccountEpoch, right: AccountEpoch): boolean {
  return left.accountId === right.accountId && left.runtimeEpoch === right.runtimeEpoch;
}

/** Null unless an account is signed in. */
export function identityOf({ accountId, serverUrl }: Account): RequestIdentity | null {
  return accountId && serverUrl ? { accountId, serverUrl } : null;
}
