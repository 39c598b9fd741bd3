/** Owner-scope helpers that the background tasks and the live activity queues share. */
import type { ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";

/** Fills the account in only where there is no host to name one. */
export function readOwnerScopeForAccount(
  scope: ReadOwnerScope,
  accountId: string | null,
): ReadOwnerScope {
  return scope.hostScopeId !== null || scope.accountId !== null ? scope : { ...scope, accountId };
}

export function readScopeOwnsAccount(scope: ReadOwnerScope, accountId: string | null): boolean {
  return accountId !== null && readOwnerScopeForAccount(scope, accountId).accountId === accountId;
}

export function queueSourceKey(kind: string, id?: string): string {
  return JSON.stringify(id === undefined ? [kind] : [kind, id]);
}
