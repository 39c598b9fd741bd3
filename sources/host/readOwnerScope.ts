/** Captures and compares the owner of account-bound work. */
import { type ReadOwnerScope, sameAccount, sameAccountEpoch } from "@zanvo/zoda/records/ownerScope";
import { activeAccountId, getOptionalDefaultZanvoZodaHost } from "./defaultHost";
import type { ZanvoZodaHost } from "./hostTypes";

export type { ReadOwnerScope } from "@zanvo/zoda/records/ownerScope";

interface HostScopeBinding extends Pick<ZanvoZodaHost, "store" | "api" | "auth" | "sessions"> {
  readonly id: string;
  readonly localStateScopeId: string | null;
}

declare global {
  /** Global, so that ids stay unique when this module is loaded into the process more than once. */
  var __zanvoReadHostScopesV1__:
    | { next: number; readonly bindings: WeakMap<ZanvoZodaHost, HostScopeBinding> }
    | undefined;
}

/** The host and account for which work began. Capture them before the first `await`. */
export interface CapturedOwner {
  readonly host: ZanvoZodaHost | null;
  readonly scope: ReadOwnerScope;
  /** False once the default host, its account or the account's data was replaced. */
  isCurrent(): boolean;
  /** Like `isCurrent`, but still true after the account's data was cleared to load it again. */
  isSameAccount(): boolean;
}

export function captureOwner(host = getOptionalDefaultZanvoZodaHost()): CapturedOwner {
  const scope = currentReadOwnerScope(host);
  const isDefault = () => getOptionalDefaultZanvoZodaHost() === host;
  return {
    host,
    scope,
    isCurrent: () => isDefault() && sameReadOwnerScope(scope, currentReadOwnerScope(host)),
    isSameAccount: () => isDefault() && sameAccount(scope, currentReadOwnerScope(host)),
  };
}

export function currentReadOwnerScope(host?: ZanvoZodaHost | null): ReadOwnerScope {
  const session = host?.ui?.accountSession;
  return {
    accountId: host ? (session?.accountId ?? null) : activeAccountId(),
    serverUrl: session?.serverUrl ?? null,
    runtimeEpoch: host?.store?.getSnapshot().accountEpoch ?? 0,
    hostScopeId: readHostScopeId(host),
  };
}

/** Two missing scopes are the same; a missing one differs from every scope. */
export function sameReadOwnerScope(
  left: ReadOwnerScope | null | undefined,
  right: ReadOwnerScope | null | undefined,
): boolean {
  if (!left || !right) return !left && !right;
  return (
    sameAccount(left, right) &&
    sameAccountEpoch(left, right) &&
    left.hostScopeId === right.hostScopeId
  );
}

/** Names the default host's account and its server, as a key for state that belongs to them. */
export function currentAccountKey(): string {
  const session = getOptionalDefaultZanvoZodaHost()?.ui?.accountSession;
  return JSON.stringify([session?.accountId, session?.serverUrl]);
}

export function readOwnerScopeKey(scope: ReadOwnerScope): string {
  return JSON.stringify([scope.accountId, scope.serverUrl, scope.runtimeEpoch, scope.hostScopeId]);
}

/** Stable until one of the host's groups or its local state scope is replaced. Never reused. */
export function readHostScopeId(host?: ZanvoZodaHost | null): string | null {
  if (!host) return null;
  globalThis.__zanvoReadHostScopesV1__ ??= { next: 0, bindings: new WeakMap() };
  const registry = globalThis.__zanvoReadHostScopesV1__;
  const { store, api, auth, sessions } = host;
  const localStateScopeId = host.ui?.localStateScopeId ?? null;

  const known = registry.bindings.get(host);
  if (
    known &&
    known.store === store &&
    known.api === api &&
    known.auth === auth &&
    known.sessions === sessions &&
    known.localStateScopeId === localStateScopeId
  ) {
    return known.id;
  }
  registry.next += 1;
  const id = `read-host-${registry.next}`;
  registry.bindings.set(host, { id, store, api, auth, sessions, localStateScopeId });
  return id;
}
