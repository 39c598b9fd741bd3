/** What the groups of one host share. */
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import { type ReadOwnerScope, sameReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import type { SessionRow } from "@zanvo/zoda/records/session";
import type { ZanvoZodaStore } from "@zanvo/zoda/records/storeSnapshot";
import type { ZanvoZodaHostOptions } from "./hostOptions";
import { nothingSentError } from "./syncClient/readContext";
import type { StandaloneSyncClient } from "./syncClient/syncClientTypes";

export interface HostContext {
  readonly options: ZanvoZodaHostOptions;
  readonly store: ZanvoZodaStore;
  readonly serverPersistence: boolean;
  /** Exists only with server persistence and sync crypto. */
  readonly syncClient: StandaloneSyncClient | null;
  readonly api: StandaloneZanvoZodaHost["api"];
  readCurrentOwnerScope(): ReadOwnerScope;
  /** Reports a failure that has no caller to reject. */
  reportError(message: string, error: unknown): void;
}

/** The scope includes the account epoch, so this is also false after the data was cleared. */
export function isCurrentOwner(context: HostContext, owner: ReadOwnerScope): boolean {
  return sameReadOwnerScope(owner, context.readCurrentOwnerScope());
}

/** Awaits a step that prepares a request. Throws if the request would then go out for another account. */
export function prepareAsOwner<Result>(
  context: HostContext,
  step: () => Promise<Result>,
): Promise<Result> {
  const owner = context.readCurrentOwnerScope();
  return step().finally(() => {
    if (!isCurrentOwner(context, owner)) throw nothingSentError();
  });
}

export function applySessionUpdates(
  context: HostContext,
  rows: readonly SessionRow[],
  owner: ReadOwnerScope = context.readCurrentOwnerScope(),
): void {
  if (isCurrentOwner(context, owner)) context.store.getSnapshot().applyScopedSessions(rows, owner);
}

/**
 * Whether a write may follow a request that began under `owner`. The store fills a partial row up with
 * defaults, so a write after a deletion or an account change would create an active session.
 */
export function stillHoldsSession(
  context: HostContext,
  sessionId: string,
  owner: ReadOwnerScope,
): boolean {
  return isCurrentOwner(context, owner) && context.store.getSnapshot().sessions.has(sessionId);
}
