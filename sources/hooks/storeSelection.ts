/** Subscribes a component to one selection from the default host's store. */
import { getDefaultZanvoZodaHost } from "@zanvo/zoda/host/defaultHost";
import { isRecord } from "@zanvo/zoda/lib/records";
import type { ZanvoZodaStore, ZanvoZodaStoreSnapshot } from "@zanvo/zoda/records/storeSnapshot";
import { createContext, useContext, useRef, useSyncExternalStore } from "react";

const FrozenContext = createContext(false);

/** While its value is true, every store hook below it keeps returning its last value. */
export const StoreSubscriptionsFrozenProvider = FrozenContext.Provider;

export function useStoreSubscriptionsFrozen(): boolean {
  return useContext(FrozenContext);
}

/**
 * Re-renders only when the selection stops being shallowly equal to the previous one. The subscription
 * stays with the host that was the default at mount, so remount screens when the account changes.
 */
export function useZanvoZodaStorage<Selection>(
  selector: (snapshot: ZanvoZodaStoreSnapshot) => Selection,
): Selection {
  const frozen = useStoreSubscriptionsFrozen();
  const memory = useRef<{ selection: Selection } | null>(null);
  // React reads repeatedly and loops forever unless one snapshot always gives one result.
  let selectedFrom: ZanvoZodaStoreSnapshot | undefined;

  function read(): Selection {
    if (frozen && memory.current) return memory.current.selection;
    const snapshot = getState();
    if (snapshot === selectedFrom && memory.current) return memory.current.selection;
    const selection = selector(snapshot);
    selectedFrom = snapshot;
    if (!memory.current || !selectedEqual(memory.current.selection, selection))
      memory.current = { selection };
    return memory.current.selection;
  }

  return useSyncExternalStore(subscribe, read, read);
}

/** The hook, with `getState` and `subscribe` for code that runs outside rendering. */
export const storage = Object.assign(useZanvoZodaStorage, { getState, subscribe });

function getState(): ZanvoZodaStoreSnapshot {
  return defaultStore().getSnapshot();
}

function subscribe(listener: () => void): () => void {
  return defaultStore().subscribe(listener);
}

function defaultStore(): ZanvoZodaStore {
  const { store } = getDefaultZanvoZodaHost();
  if (!store)
    throw new Error("ZanvoZodaHost.store is required before using host-backed store APIs.");
  return store;
}

/** One level deep. Maps and sets have no own keys, so they are compared by their members. */
function selectedEqual(previous: unknown, next: unknown): boolean {
  if (Object.is(previous, next)) return true;
  if (Array.isArray(previous) && Array.isArray(next)) {
    return (
      previous.length === next.length &&
      previous.every((item, index) => Object.is(item, next[index]))
    );
  }
  if (isCollection(previous) || isCollection(next)) {
    return (
      isCollection(previous) &&
      isCollection(next) &&
      selectedEqual([...previous.entries()].flat(), [...next.entries()].flat())
    );
  }
  if (!isRecord(previous) || !isRecord(next)) return false;
  const keys = Object.keys(previous);
  return (
    keys.length === Object.keys(next).length &&
    keys.every((key) => Object.hasOwn(next, key) && Object.is(previous[key], next[key]))
  );
}

function isCollection(value: unknown): value is Map<unknown, unknown> | Set<unknown> {
  return value instanceof Map || value instanceof Set;
}
