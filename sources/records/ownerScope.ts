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
