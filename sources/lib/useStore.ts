import { useSyncExternalStore } from "react";
import type { Store } from "./store";

/** Returns the store's current value and re-renders the component when it changes. */
export function useStore<Value>(store: Pick<Store<Value>, "getSnapshot" | "subscribe">): Value {
  return useSyncExternalStore(store.subscribe, store.getSnapshot, store.getSnapshot);
}

/** Stands in for the `subscribe` of a store that may be missing. */
export function subscribeToNothing(): () => void {
  return () => undefined;
}
