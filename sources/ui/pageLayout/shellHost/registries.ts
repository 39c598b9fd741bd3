/** The building blocks of the shell's registries. */

import { createStore, type Store } from "@zanvo/zoda/lib/store";
import { useId, useLayoutEffect, useSyncExternalStore } from "react";

export interface SharedShellRegistryEntry<Value> {
  readonly priority: number;
  readonly value: Value | undefined;
}

/** One entry per owner. The highest priority wins, and among equals the latest publication. */
export interface RankedRegistry<Value> {
  /** Notifies only when the winning value changes. */
  readonly winner: Store<Value | null>;
  publish(owner: string, value: Value | undefined, priority?: number): void;
  withdraw(owner: string): void;
}

export function createRankedRegistry<Value>(): RankedRegistry<Value> {
  // The map's insertion order is the order of publication.
  const entries = new Map<string, SharedShellRegistryEntry<Value>>();
  const winner = createStore<Value | null>(null);

  function resolve(): void {
    let best: SharedShellRegistryEntry<Value> | undefined;
    for (const entry of entries.values()) {
      if (!best || entry.priority >= best.priority) best = entry;
    }
    winner.set(best?.value ?? null);
  }

  return {
    winner,
    publish(owner, value, priority = 0) {
      const current = entries.get(owner);
      if (current && current.value === value && current.priority === priority) return;
      entries.delete(owner);
      entries.set(owner, { value, priority });
      resolve();
    },
    withdraw(owner) {
      if (entries.delete(owner)) resolve();
    },
  };
}

/** Values by key, in the order in which they were stored. */
export type KeyedRegistry<Value> = Store<ReadonlyMap<string, Value>>;

export function createKeyedRegistry<Value>(): KeyedRegistry<Value> {
  return createStore<ReadonlyMap<string, Value>>(new Map(), { throwListenerFailures: true });
}

/** A missing value removes the key. */
export function setRegistryValue<Value>(
  registry: KeyedRegistry<Value>,
  key: string,
  value: Value | null | undefined,
): void {
  const current = registry.getSnapshot();
  if ((current.get(key) ?? null) === (value ?? null)) return;
  const next = new Map(current);
  if (value === null || value === undefined) next.delete(key);
  else next.set(key, value);
  registry.set(next);
}

/** Keeps a value registered while the component is mounted. A changed value moves to the end. */
export function useRegisteredValue<Value>(
  registry: KeyedRegistry<Value> | undefined,
  value: Value | null | undefined,
): void {
  const owner = useId();
  useLayoutEffect(() => {
    if (!registry) return undefined;
    setRegistryValue(registry, owner, value);
    return () => setRegistryValue(registry, owner, null);
  }, [registry, owner, value]);
}

/** Re-renders only when the selected value changes. */
export function useRegistrySelection<Value, Selected>(
  registry: KeyedRegistry<Value>,
  select: (entries: ReadonlyMap<string, Value>) => Selected,
): Selected {
  return useSyncExternalStore(registry.subscribe, () => select(registry.getSnapshot()));
}
