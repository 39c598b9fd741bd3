import { useSyncExternalStore } from "react";
import type { Store } from "./store";

/** The store's current value; the component draws again when it changes. */
export function useStore<Value>(store: Pick<Store<Value>, "getSnapshot" | "subscribe">): Value {
  return useSyncExternalStore(store.subscribe, store.getSnapshot, store.getSnapshot);
}
