import { useOptionalZanvoZodaHost } from "@zanvo/zoda/hooks/hostProvider";
import { currentReadOwnerScope, type ReadOwnerScope } from "@zanvo/zoda/host/readOwnerScope";
import { subscribeToNothing } from "@zanvo/zoda/lib/useStore";
import { useCallback, useMemo, useSyncExternalStore } from "react";

export { currentReadOwnerScope };

export interface ReadOwnerScopeReader {
  /** As of this render. It keeps its identity until one of its fields changes. */
  readonly ownerScope: ReadOwnerScope;
  readCurrentScope(): ReadOwnerScope;
}

/** The owner scope of the nearest host. The component renders again when the store's epoch changes. */
export function useReadOwnerScope(): ReadOwnerScopeReader {
  const host = useOptionalZanvoZodaHost();
  const readCurrentScope = useCallback(() => currentReadOwnerScope(host), [host]);
  const readEpoch = (): number => host?.store?.getSnapshot().accountEpoch ?? 0;
  const subscribe = host?.store?.subscribe ?? subscribeToNothing;
  const runtimeEpoch = useSyncExternalStore(subscribe, readEpoch, readEpoch);
  const { accountId, serverUrl, hostScopeId } = readCurrentScope();
  const ownerScope = useMemo(
    () => ({ accountId, serverUrl, runtimeEpoch, hostScopeId }),
    [accountId, serverUrl, runtimeEpoch, hostScopeId],
  );
  return { ownerScope, readCurrentScope };
}
